/*
 * Joins the list of machines with the forms that add to it. `useHosts` owns the list, and its
 * `reload` goes both to the list, for removals, and to `useAdding`, for additions. Both forms stay
 * mounted and share one `add`; `adding` tells which of them is busy and locks the switch
 * meanwhile.
 */
import './remote-hosts.css';
import { useCallback, useEffect, useState } from 'react';
import { api, useTranslator } from '#renderer/foundation';
import { SegmentedControl, SettingsCard } from '#renderer/kit';
import { messageOf } from '#shared/errors';
import type { RemoteHostSummary } from '#shared/ipc';
import { HostList } from './host-list.tsx';
import { PairForm } from './pair-form.tsx';
import { SshForm } from './ssh-form.tsx';
import { type AddWay, useAdding } from './use-adding.ts';

/**
 * The tabs and the panels are both drawn from this table, in the order of its keys.
 */
const WAYS = {
  ssh: { labelKey: 'settings.remoteHosts.addSsh', Form: SshForm },
  pair: { labelKey: 'settings.remoteHosts.addPair', Form: PairForm },
} as const;
const WAY_NAMES = Object.keys(WAYS) as AddWay[];

/**
 * Tab and panel name each other by these ids, through `controls` and `aria-labelledby`, so both
 * sides have to build them here.
 */
const tabId = (way: AddWay) => `remote-host-add-${way}`;
const panelId = (way: AddWay) => `remote-host-add-panel-${way}`;

function useHosts() {
  const [hosts, setHosts] = useState<readonly RemoteHostSummary[]>();
  const [problem, setProblem] = useState<string>();
  // Has to stay the same function between draws: the effect below depends on it and would
  // otherwise read the list again after each draw.
  const reload = useCallback(async () => {
    try {
      setHosts((await api.listRemoteHosts()).hosts);
      setProblem(undefined);
    } catch (error) {
      // The earlier `hosts` are kept, and the next successful read clears the problem.
      setProblem(messageOf(error));
    }
  }, []);
  // `void` drops the promise, since React takes what an effect returns for its cleanup.
  useEffect(() => void reload(), [reload]);
  return { hosts, problem, reload };
}

/** The user's other machines, and two ways to add one. What is typed in one stays for the other. */
export function RemoteHostsPane() {
  const { t } = useTranslator();
  const { hosts, problem, reload } = useHosts();
  const { adding, add } = useAdding(reload);
  const [way, setWay] = useState<AddWay>('ssh');
  return (
    <>
      <HostList hosts={hosts} problem={problem} reload={reload} />
      <SettingsCard
        titleKey="settings.remoteHosts.addTitle"
        action={
          <SegmentedControl
            role="tablist"
            label={t('settings.remoteHosts.addTitle')}
            value={way}
            disabled={adding !== undefined}
            options={WAY_NAMES.map((value) => ({
              value,
              label: t(WAYS[value].labelKey),
              id: tabId(value),
              controls: panelId(value),
            }))}
            onChange={setWay}
          />
        }
      >
        {WAY_NAMES.map((name) => {
          // Needs the capital letter, or JSX would take it for an HTML tag.
          const { Form } = WAYS[name];
          return (
            <div
              key={name}
              role="tabpanel"
              id={panelId(name)}
              aria-labelledby={tabId(name)}
              hidden={name !== way}
            >
              <Form isBusy={adding === name} add={add} />
            </div>
          );
        })}
      </SettingsCard>
    </>
  );
}
