import type { Choices } from '../../items/choices.ts';
import type { ProjectIds } from './projects.ts';
import type { FiledThings } from './things.ts';

/** Keeps what this device has chosen for a thing, beside its file, in step with where it lies. */
export const chosenHere = (
  choices: Choices,
  ids: ProjectIds,
  idOf: (key: string) => string,
): Pick<FiledThings, 'returned' | 'rescope'> => ({
  returned: (key) => choices.change(idOf(key), {}, { isElsewhere: false }),
  rescope(key, { scope }) {
    const now = choices.of(idOf(key), {}).scope;
    choices.change(idOf(key), {}, { scope: ids.scopeIn(scope, now) });
  },
});
