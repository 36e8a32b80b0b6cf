// Apart, since only the search for a new version needs it.
export { parse } from 'yaml';
