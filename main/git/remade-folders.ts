/** What packages, builds and tools make again, some of it only right inside another folder. */
export const REMADE_FOLDERS = new Set([
  ...['node_modules', 'bower_components', '.yarn/cache', '.yarn/unplugged', '.pnpm-store'],
  ...['.venv', 'venv', '.eggs', 'Pods', '.terraform', '.husky/_'],
  ...['dist', 'build', 'build/bin', 'out', 'target', '_build', '.build', '.gradle', '.kotlin'],
  ...['.next', '.nuxt', '.output', '.svelte-kit', '.astro', '.react-router', '.angular'],
  ...['.docusaurus', '.expo', '.dart_tool', 'dist-newstyle', 'storybook-static'],
  ...['.cache', '.parcel-cache', '.sass-cache', '.turbo', '.nx/cache', '.nx/workspace-data'],
  ...['__pycache__', '.tox', '.nox', '.pytest_cache', '.mypy_cache', '.ruff_cache'],
  ...['coverage', '.nyc_output', 'htmlcov', '.hypothesis'],
])
