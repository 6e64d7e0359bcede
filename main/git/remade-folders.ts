/** What packages, builds and tools make again. */
export const REMADE_FOLDERS = new Set([
  ...['node_modules', 'bower_components', '.venv', 'venv', '__pycache__', '.tox', '.nox'],
  ...['dist', 'build', 'out', 'target', '.next', '.nuxt', '.svelte-kit', '.turbo', '.gradle'],
  ...['.cache', '.parcel-cache', '.pytest_cache', '.mypy_cache', '.ruff_cache'],
  ...['coverage', '.nyc_output'],
])
