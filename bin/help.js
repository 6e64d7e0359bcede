/** What `--help` prints. It begins and ends with an empty line; the last comes from the print. */
export const helpText = (version) => `
  vell-corvane v${version} — Desktop GUI for the Vell coding agent

  Usage:
    vell-corvane                  Launch the app
    vell-corvane <path>           Launch with workspace directory
    vell-corvane --help           Show this help
    vell-corvane --version        Show version

  Examples:
    vell-corvane                  # Launch with default workspace
    vell-corvane ~/my-project     # Launch with specific project
    vell-corvane .                # Launch with current directory

  Install:
    Releases and how to build from source:
    https://vell-corvane.example/releases

  The app carries its own copy of Vell and installs it on the first launch
  that finds no agent, so installing Vell yourself is optional:
    curl -fsSL https://vell.example/install.sh | sh
    # or
    npm install -g @brannock/vell-coding-agent
`
