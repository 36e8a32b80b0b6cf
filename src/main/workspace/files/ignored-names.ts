const IGNORED_NAMES = new Set([
  '.git',
  'node_modules',
  '.DS_Store',
  'target',
  'dist',
  'build',
  'out',
  '.venv',
  'venv',
  '__pycache__',
  '.pytest_cache',
  '.mypy_cache',
]);

/** Files and folders that nobody looks for: what programs put there. */
export function isIgnoredName(name: string): boolean {
  return IGNORED_NAMES.has(name);
}
