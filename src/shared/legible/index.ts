export { legible, legibleName } from './legible.ts';
