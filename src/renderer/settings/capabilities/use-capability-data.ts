import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { api, translator } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';
import { messageOf } from '#shared/errors';
import type { Place } from '#shared/projects';
import type { TextKey } from '#shared/texts';

/** Something that the user gives the agent, in a list of the settings. */
export interface Entry<Item> {
  /** Unique in its list, also where two places have an item of one id. */
  key: string;
  item: Item;
  /** Where it is kept. Changes go there, whatever project is chosen by then. */
  place: Place;
  isOn: boolean;
}

export const entriesOf = <Item extends { id: string; enabled?: unknown }>(
  items: readonly Item[],
  place: Place,
): Entry<Item>[] =>
  items.map((item) => ({
    key: `${place.level ?? 'global'}:${item.id}`,
    item,
    place,
    isOn: item.enabled === true,
  }));

export const saySuccess = (key: TextKey, values?: Record<string, string | number>) =>
  useAppStore.getState().showToast(translator.t(key, values), { variant: 'success' });

export type Entries<Item> = ReturnType<typeof useCapabilityData<Item>>;

/**
 * The entries of a list, which follows every change that it is told of. Keep the same `load`: another
 * one loads anew.
 */
export function useCapabilityData<Item>(load: () => Promise<readonly Entry<Item>[]>) {
  const [loaded, setLoaded] = useState<readonly Entry<Item>[]>();
  const [problem, setProblem] = useState<string>();
  const [isLoading, setLoading] = useState(true);
  const latest = useRef<Promise<void>>(undefined);

  const reload = useCallback(() => {
    const request: Promise<void> = load()
      .then(
        (entries) => ({ entries, failure: undefined }),
        (error) => ({ entries: undefined, failure: messageOf(error) }),
      )
      .then(({ entries, failure }) => {
        if (latest.current !== request) return;
        if (entries) setLoaded(entries);
        setProblem(failure);
        setLoading(false);
      });
    latest.current = request;
    setLoading(true);
    return request;
  }, [load]);
  useEffect(() => {
    const follow = () => void reload();
    follow();
    // The documents may have been edited meanwhile, in another window.
    window.addEventListener('focus', follow);
    const ends = [
      () => window.removeEventListener('focus', follow),
      api.onPluginChanged(follow),
      api.onHostStatus(({ ok }) => ok && follow()),
    ];
    return () => {
      latest.current = undefined;
      for (const end of ends) end();
    };
  }, [reload]);

  /** The entries that are being changed, with the state that those have which are being switched. */
  const [underWay, setUnderWay] = useState<ReadonlyMap<string, boolean>>(new Map());
  const resting = useRef(new Set<string>());

  /** The list is as the latest request for it found it. */
  async function settle() {
    let seen: Promise<void> | undefined;
    while (latest.current !== seen) {
      seen = latest.current;
      await seen;
    }
  }

  /** Changes an entry that is not being changed already. Failures become toasts. */
  async function change(entry: Entry<Item>, task: () => Promise<unknown>, isOn = entry.isOn) {
    const { key } = entry;
    if (resting.current.has(key)) return;
    resting.current.add(key);
    setUnderWay((others) => new Map(others).set(key, isOn));
    try {
      await task();
      // The change was told before it was answered: the list is on its way.
      await settle();
    } catch (error) {
      showErrorToast(error);
    } finally {
      resting.current.delete(key);
      setUnderWay((others) => new Map([...others].filter(([other]) => other !== key)));
    }
  }
  const all = useMemo(
    () => loaded?.map((entry) => ({ ...entry, isOn: underWay.get(entry.key) ?? entry.isOn })),
    [loaded, underWay],
  );
  return {
    /** Absent until the first answer. */
    all,
    /** Why the list can't be had. */
    problem,
    isLoading,
    reload,
    settle,
    isBusy: ({ key }: Entry<Item>) => underWay.has(key),
    change,
    /** Shows the new state at once, and the old one again if it can't be kept. */
    toggle: (entry: Entry<Item>, name: string, write: (isOn: boolean) => Promise<unknown>) =>
      change(
        entry,
        async () => {
          await write(!entry.isOn);
          saySuccess(entry.isOn ? 'settings.capabilityDisabled' : 'settings.capabilityEnabled', {
            name,
          });
        },
        !entry.isOn,
      ),
  };
}
