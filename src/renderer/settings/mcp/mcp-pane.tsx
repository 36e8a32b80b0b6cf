/*
 * Lists the MCP servers of each level and lets the user add, edit, switch, test, move, remove and
 * sign in to them. `load` joins servers with their statuses per level, and the resulting entries
 * feed the rows, the menus, the editor sheet and the agreement dialog. Switching on a server that
 * still needs agreement goes through the dialog, while other switches call the API directly. Tests
 * and sign-ins each live in one hook shared by the rows, so a row can tell whether it is the one
 * under way.
 */
import './mcp-pane.css';
import { Activity, KeyRound } from 'lucide-react';
import { useCallback, useState } from 'react';
import { showErrorToast } from '#renderer/commands';
import { api, translator, useTranslator } from '#renderer/foundation';
import { Button, FetchIcon, MenuItem, StatusMark, scaledIcon } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { isBuiltinMarvaneMcp, type McpMisfit, type McpServerRecord } from '#shared/host';
import type { McpServerStatus } from '#shared/ipc';
import { legibleName } from '#shared/legible';
import type { Place } from '#shared/projects';
import type { CapabilityLook } from '../capabilities/capability-list.tsx';
import { useSheet } from '../capabilities/draft-sheet.tsx';
import { LevelPane } from '../capabilities/level-pane.tsx';
import { loadLevels, useLevels } from '../capabilities/levels.ts';
import { type Entry, saySuccess, useCapabilityData } from '../capabilities/use-capability-data.ts';
import { AgreementDialog } from './agreement-dialog.tsx';
import { PasteServersSheet, usePastedServers } from './paste-sheet.tsx';
import { McpMarket } from './server-market.tsx';
import { McpServerEditorSheet } from './server-sheet.tsx';
import {
  type ListedServer,
  notesOn,
  ProgramIcon,
  ServerStatus,
  signInOf,
  statusForServer,
} from './server-status.tsx';
import { useSignIn } from './use-sign-in.ts';

const TestIcon = scaledIcon(Activity);
const SignInIcon = scaledIcon(KeyRound);

const TEXTS = {
  search: 'extensions.mcp.searchPlaceholder',
  add: 'settings.addMcp',
  addFirst: 'settings.addMcp',
  market: 'settings.mcpMarket.browse',
  empty: 'settings.mcpEmpty',
  remove: 'extensions.mcp.remove',
  globalPath: 'settings.mcpGlobalPath',
  projectPath: 'settings.mcpProjectPath',
} as const;

/**
 * Kept per level because each level's answer arrives by itself and must replace no other level's
 * misfits.
 */
type Misfits = Partial<Record<NonNullable<Place['level']>, readonly McpMisfit[] | undefined>>;
type ServerEntry = Entry<ListedServer>;

/**
 * An empty label falls back to the id, so a row is not left without a name.
 */
const nameOf = ({ label, id }: McpServerRecord) => label || id;
/**
 * For a program this is the command alone, without its arguments.
 */
const targetOf = (server: McpServerRecord) =>
  server.transport === 'http' ? server.url : server.command;
const textsOf = (server: McpServerRecord) => [
  server.label,
  server.id,
  server.description,
  targetOf(server),
];

/** Tests one server at a time, and remembers what came of it. */
function useTest() {
  // The key of the entry under test, or undefined at rest. It serves as the lock against a second
  // test as well as the mark of the busy row.
  const [key, setKey] = useState<string>();
  // Results are stored by entry key and not by server id, and last as long as the pane stays
  // mounted.
  const [results, setResults] = useState<Readonly<Record<string, McpServerStatus>>>({});
  return {
    /** The server that is being tested. */
    key,
    results,
    /** A test's result says nothing of a server that has changed since. */
    forget: (changed = '') => setResults(({ [changed]: _, ...others }) => others),
    // Runs the test in the entry's own place, stores the status under the entry's key and tells
    // the user the outcome in a toast.
    async testMcpServerRow({ key: wanted, item, place }: ServerEntry) {
      // A request made during another test is dropped, not queued.
      if (key) return;
      setKey(wanted);
      try {
        const { status } = await api.testMcpServer(item.id, place);
        // The update starts from the newest results, so a `forget` that happened during the test
        // is not undone.
        setResults((others) => ({ ...others, [wanted]: status }));
        const { state, toolCount, authRequired, message } = status;
        // A state that is neither ready nor failed, and asks for no sign-in, is stored without a
        // toast.
        if (state === 'ready') {
          saySuccess('extensions.mcp.testReady', { count: toolCount });
        } else if (authRequired || state === 'failed') {
          // The need to sign in takes precedence over the server's own message, and an empty
          // message falls back to the general text.
          const text = authRequired
            ? translator.t('extensions.mcp.authRequired')
            : message || translator.t('extensions.mcp.testFailed');
          useAppStore.getState().showToast(text, { variant: 'error' });
        }
      } catch (error) {
        // A call that throws is only reported. No status is stored, so an earlier result for this
        // entry remains.
        showErrorToast(error);
      }
      // Runs after a caught error too, since the catch does not rethrow. Without it no further
      // test could start.
      setKey(undefined);
    },
  };
}

/** What the list shows of a server. Ours goes by what it is for, and not by its address. */
function serverLook(
  { item }: ServerEntry,
  status: McpServerStatus | undefined,
  isSigningIn: boolean,
): CapabilityLook {
  // This is a plain function called for each row and not a component, so it takes the shared
  // translator instead of the hook.
  const { t } = translator;
  const isManaged = isBuiltinMarvaneMcp(item);
  const isRemote = item.transport === 'http';
  return {
    name: nameOf(item),
    mark: isRemote ? <FetchIcon size={15} /> : <ProgramIcon size={15} />,
    hiddenFacts: [t(isRemote ? 'settings.transportHttp' : 'settings.transportStdio')],
    object: isManaged ? undefined : targetOf(item),
    facts: (
      <>
        {isManaged && <span>{t('extensions.mcp.marvaneBuiltin')}</span>}
        <ServerStatus server={item} status={status} isSigningIn={isSigningIn} />
      </>
    ),
    description: isManaged ? t('extensions.mcp.marvaneDescription') : item.description,
    notes: status && notesOn(status),
  };
}

interface ServerActionsProps {
  entry: ServerEntry;
  status: McpServerStatus | undefined;
  signIn: ReturnType<typeof useSignIn>;
}

/** Signs the user in where the server answers nobody else, and ends a sign-in under way. */
function SignInControl(props: ServerActionsProps & { isBusy: boolean }) {
  const { entry, status, signIn, isBusy } = props;
  const { t } = useTranslator();
  // The row whose sign-in is running offers to cancel it, whatever its status says by then.
  if (signIn.key === entry.key) {
    return (
      <Button size="sm" onClick={signIn.cancel}>
        {t('common.cancel')}
      </Button>
    );
  }
  // Nothing is shown unless signing in is required. The button is disabled while another server's
  // sign-in runs, because `signIn` tracks a single key.
  return (
    signInOf(entry.item, status).isRequired && (
      <Button
        size="sm"
        disabled={signIn.key !== undefined || isBusy}
        onClick={() => void signIn.authorizeMcpServer(entry)}
      >
        {t('extensions.mcp.authorize')}
      </Button>
    )
  );
}

function ServerMenuItems(
  props: ServerActionsProps & { testing: ReturnType<typeof useTest>; closeMenu(): void },
) {
  const { entry, status, signIn, testing, closeMenu } = props;
  const { t } = useTranslator();
  // The menu offers signing in wherever it is possible, even if not required, so a finished
  // sign-in can be repeated here.
  const { isPossible, isDone } = signInOf(entry.item, status);
  // True if this very entry is being tested or signed in to. An idle hook has an undefined key,
  // which matches no entry.
  const rests = [testing.key, signIn.key].includes(entry.key);
  // Builds a click handler that closes the menu first and leaves the action running by itself, so
  // the menu does not stay open during a long test.
  const choose = (action: (entry: ServerEntry) => unknown) => () => {
    closeMenu();
    void action(entry);
  };
  return (
    <>
      <MenuItem
        icon={TestIcon}
        disabled={rests || entry.item.toAgreeTo !== undefined}
        onClick={choose(testing.testMcpServerRow)}
      >
        {t('extensions.mcp.test')}
      </MenuItem>
      {isPossible && (
        <MenuItem icon={SignInIcon} disabled={rests} onClick={choose(signIn.authorizeMcpServer)}>
          {t(isDone ? 'extensions.mcp.reauthorize' : 'extensions.mcp.authorize')}
        </MenuItem>
      )}
    </>
  );
}

/** The user's MCP servers, and the market for more. */
export function McpServersPane() {
  const { t } = useTranslator();
  const levels = useLevels();
  const projectPath = levels.project?.path;
  const [misfits, setMisfits] = useState<Misfits>({});
  // Keeps its identity until the project path changes, so that `useCapabilityData` does not get a
  // new loader on every render.
  const load = useCallback(
    () =>
      loadLevels(projectPath, async (place) => {
        const { servers, statuses, misfits: found } = await api.listMcpServers(place);
        // A place without a level is filed under "global", the same default that `groupNote` uses
        // to look it up. The two must stay in step.
        setMisfits((others) => ({ ...others, [place.level ?? 'global']: found }));
        // Each server carries its status from here on. One without a matching `serverId` gets
        // undefined.
        return servers.map(
          (server): ListedServer => ({
            ...server,
            status: statuses.find(({ serverId }) => serverId === server.id),
          }),
        );
      }),
    [projectPath],
  );
  const entries = useCapabilityData<ListedServer>(load);
  const { sheet, open } = useSheet<{ entry?: ServerEntry; place: Place }>();
  const pasted = useSheet<string>();
  // Definitions pasted onto the page open the same sheet as the button, which opens it with no
  // text.
  usePastedServers(pasted.open);
  const [toAllow, setToAllow] = useState<ServerEntry>();
  const [isMarket, setMarket] = useState(false);
  const testing = useTest();
  const signIn = useSignIn();

  const all = entries.all ?? [];
  // The listed status comes first. A test result fills in only where `statusForServer` returns
  // nothing.
  const statusFor = (entry: ServerEntry) =>
    statusForServer(entry, all) ?? testing.results[entry.key];
  const toggleMcpServer = (entry: ServerEntry) => {
    const { id, toAgreeTo } = entry.item;
    // Only switching on asks for agreement. A server that is already on can be switched off at
    // once, even if its agreement is outstanding.
    if (toAgreeTo !== undefined && !entry.isOn) return setToAllow(entry);
    void entries.toggle(entry, nameOf(entry.item), (isOn) =>
      api.setMcpServerEnabled(id, isOn, entry.place),
    );
  };

  // The entry as it was when the sheet was opened, or undefined when a server is being added.
  const opened = sheet?.subject.entry;
  /** The one that is being edited, with what has become known of it since. */
  const edited = all.find(({ key }) => key === opened?.key) ?? opened;

  // This return has to stay below the hooks, which must run in the same order on every render. As
  // the pane stays mounted, test results and a sign-in under way survive a visit to the market.
  if (isMarket) {
    return (
      <McpMarket installedIds={all.map(({ item }) => item.id)} onBack={() => setMarket(false)} />
    );
  }
  return (
    <>
      <LevelPane
        levels={levels}
        entries={entries}
        folder="servers"
        texts={TEXTS}
        nameOf={nameOf}
        textsOf={textsOf}
        lookOf={(entry) => serverLook(entry, statusFor(entry), signIn.key === entry.key)}
        rowOf={(entry) => ({
          ...(isBuiltinMarvaneMcp(entry.item) && { onEdit: undefined }),
          control: (
            <SignInControl
              entry={entry}
              status={statusFor(entry)}
              signIn={signIn}
              isBusy={entries.isBusy(entry)}
            />
          ),
        })}
        menuOf={(entry, closeMenu) => (
          <ServerMenuItems
            entry={entry}
            status={statusFor(entry)}
            signIn={signIn}
            testing={testing}
            closeMenu={closeMenu}
          />
        )}
        canMove={(server) => !isBuiltinMarvaneMcp(server) && server.toAgreeTo === undefined}
        canRemove={(server) => !isBuiltinMarvaneMcp(server)}
        groupNote={({ level = 'global' }) =>
          misfits[level]?.map(({ file, reason }) => (
            <p key={file} className="server-misfit">
              <StatusMark status="failed" label={t('extensions.mcp.state.failed')} />
              {t('settings.mcpMisfit', { file: legibleName(file), reason: legibleName(reason) })}
            </p>
          ))
        }
        otherWay={<Button onClick={() => pasted.open('')}>{t('settings.mcpPaste.button')}</Button>}
        onAdd={(place) => open({ place })}
        onMarket={() => setMarket(true)}
        onEdit={(entry) => open({ entry, place: entry.place })}
        onSwitch={toggleMcpServer}
        move={async (request) => (await api.transferMcpServer(request)).server}
        remove={api.removeMcpServer}
      />
      {sheet && (
        <McpServerEditorSheet
          key={sheet.number}
          open={sheet.isOpen}
          server={opened?.item}
          place={sheet.subject.place}
          projectName={levels.project?.name}
          status={edited && statusFor(edited)}
          isTesting={testing.key !== undefined && testing.key === opened?.key}
          onTest={() => opened && void testing.testMcpServerRow(opened)}
          settle={async () => {
            // The old result is dropped before the list settles, so the changed server is not
            // shown with it in between.
            testing.forget(opened?.key);
            await entries.settle();
          }}
          onClose={sheet.close}
        />
      )}
      {pasted.sheet && (
        <PasteServersSheet
          key={pasted.sheet.number}
          open={pasted.sheet.isOpen}
          text={pasted.sheet.subject}
          settle={entries.settle}
          onClose={pasted.sheet.close}
        />
      )}
      {toAllow && (
        <AgreementDialog
          server={toAllow.item}
          onAgree={async () => {
            // `toAllow` was captured when the switch was pressed. The agreement sent back
            // therefore names what the dialog showed, and not what the list may have loaded since.
            const { id, toAgreeTo } = toAllow.item;
            try {
              await api.setMcpServerEnabled(id, true, { ...toAllow.place, agreedTo: toAgreeTo });
            } finally {
              // A server that has changed meanwhile is shown as it is now.
              await entries.reload();
            }
            // Reached only when enabling succeeded. An error still reloads the list in `finally`,
            // then passes on to the dialog's `run`.
            saySuccess('settings.capabilityEnabled', { name: nameOf(toAllow.item) });
          }}
          onClose={() => setToAllow(undefined)}
        />
      )}
    </>
  );
}
