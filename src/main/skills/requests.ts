/*
 * Passes the page's requests about skills and subagents on to the host and hands back its answers.
 * Reading goes straight through, while a change also emits a plugins event once the host has
 * accepted it, so listeners can read the new state. Importing asks the user for a path first, and
 * revealing asks the host where the document lies. The subagent catalog is put together here from
 * the user's documents and the built-in definitions.
 */
import type { ApplicationAppearanceState, MainWindowState } from '#main/core';
import { type Backends, type IpcRegistrar, type MainEvents, showInFolder } from '#main/core';
import { loadSubagentDefinitions, type SubagentDocument } from '#main/prompts';
import type { Dialogs, SystemShell } from '#platform';
import { CodedError } from '#shared/errors';
import { resolveLocale } from '#shared/locales';
import { textsIn } from '#shared/translations';

export interface SkillsIpcOptions {
  registrar: IpcRegistrar;
  backends: Pick<Backends, 'host'>;
  events: Pick<MainEvents, 'plugins'>;
  state: Pick<MainWindowState, 'mainWindow'> & Pick<ApplicationAppearanceState, 'updaterLocale'>;
  dialogs: Pick<Dialogs, 'open'>;
  system: Pick<SystemShell, 'showItemInFolder'>;
  extensions: {
    activeUserSubagentDocuments(projectPath?: string): Promise<SubagentDocument[]>;
    disabledBuiltinSubagents(): Promise<string[]>;
  };
  currentWorkspacePath(): string | null;
}

/** An id alone stands for what is kept for all projects. */
const itemAt = <Request extends { id: string }>(request: string | Request) =>
  typeof request === 'string' ? { id: request } : request;

/** Registers the requests about the user's own skills and subagents, which host-core keeps. */
export function registerSkillsIpc(options: SkillsIpcOptions): void {
  const { registrar, events, state, dialogs, system, extensions } = options;
  // Kept as a function and called for each request, so a handler works with the host of that
  // moment.
  const { host } = options.backends;

  /** Tells that something is different, once it is. */
  async function changed<Answer>(reason: 'skill' | 'subagent', work: Promise<Answer>) {
    // When the host refuses, this throws and the event is not sent: nothing has changed then.
    const answer = await work;
    events.plugins.emit({ reason });
    return answer;
  }

  async function reveal(kind: string, item: { path: string } | undefined) {
    // The host answers an unknown id without an item, which becomes an error here, before a path
    // is needed.
    if (!item) throw new CodedError('NOT_FOUND', `${kind} not found`);
    await showInFolder(system, item.path);
    return { ok: true };
  }

  // A request without input lists with an empty place.
  registrar.handle('skillList', (place = {}) => host().call('skills.list', place));
  registrar.handle('skillRead', (request) => host().call('skills.read', itemAt(request)));
  registrar.handle('skillCreate', (skill) =>
    changed('skill', host().call('skills.create', { skill })),
  );
  // The host wants the id apart from the content: { id: 'a', name: 'b' } is sent as { id: 'a',
  // skill: { name: 'b' } }.
  registrar.handle('skillUpdate', ({ id, ...skill }) =>
    changed('skill', host().call('skills.update', { id, skill })),
  );
  registrar.handle('skillImport', async ({ sourceKind, mode, level, projectPath } = {}) => {
    // Fetched before the dialog opens, so a failure to get the host shows before the user has
    // picked anything.
    const client = host();
    const isFolder = sourceKind === 'dir';
    // The locale is looked up on each import, so the dialog's title follows a change of language.
    const { text } = textsIn(resolveLocale(state.updaterLocale));
    const { paths } = await dialogs.open(
      isFolder
        ? { title: text('settings.importSkillDir'), choose: 'folder' }
        : {
            title: text('settings.importSkillFile'),
            choose: 'file',
            filters: [{ name: 'Markdown', extensions: ['md', 'markdown'] }],
          },
      state.mainWindow ?? undefined,
    );
    // Only the first path counts. An empty list means that the user closed the dialog, which is an
    // answer and no error, and neither calls the host nor sends an event.
    const [path] = paths;
    if (!path) return { canceled: true } as const;
    const shape = isFolder ? 'dir' : 'file';
    // The path comes from the dialog alone; one that the page sends along is not read. The shape
    // follows the kind of dialog: 'dir' for a folder, 'file' for anything else.
    const picked = { path, shape, mode, level, projectPath } as const;
    return changed('skill', client.call('skills.import', picked));
  });
  registrar.handle('skillRemove', (request) =>
    changed('skill', host().call('skills.remove', itemAt(request))),
  );
  registrar.handle('skillSetEnabled', (change) =>
    changed('skill', host().call('skills.setEnabled', change)),
  );
  registrar.handle('skillSetScope', (change) =>
    changed('skill', host().call('skills.setScope', change)),
  );
  registrar.handle('skillTransfer', (move) =>
    changed('skill', host().call('skills.transfer', move)),
  );
  registrar.handle('skillReveal', async (request) => {
    // The path is asked from the host by id, so the page cannot name a place to open.
    const { skill } = await host().call('skills.read', itemAt(request));
    return reveal('skill', skill);
  });

  registrar.handle('subagentList', () => host().call('agents.list'));
  // Built anew for each request from the current workspace, so it needs no event to stay up to
  // date.
  registrar.handle('subagentCatalog', async () => {
    const projectPath = options.currentWorkspacePath();
    // Used twice: to load the definitions, and to mark the built-in ones below. With ['a']
    // disabled, a built-in 'a' is listed with enabled false and a built-in 'b' with true.
    const disabledBuiltins = await extensions.disabledBuiltinSubagents();
    // No open workspace is null in the answer, but has to be undefined for this call.
    const userDocuments = await extensions.activeUserSubagentDocuments(projectPath ?? undefined);
    const catalog = loadSubagentDefinitions({ userDocuments, disabledBuiltins });
    return {
      subagents: catalog.definitions,
      builtins: catalog.builtins.map((definition) => ({
        ...definition,
        enabled: !disabledBuiltins.includes(definition.name),
      })),
      diagnostics: catalog.diagnostics,
      projectPath,
    };
  });
  // Reading and removing a subagent take the bare id, unlike revealing one, which takes an object
  // that holds it.
  registrar.handle('subagentRead', (id) => host().call('agents.read', { id }));
  registrar.handle('subagentCreate', (subagent) =>
    changed('subagent', host().call('agents.create', { subagent })),
  );
  // Split as for skills: the id names the subagent, and the remaining fields are its new content.
  registrar.handle('subagentUpdate', ({ id, ...subagent }) =>
    changed('subagent', host().call('agents.update', { id, subagent })),
  );
  registrar.handle('subagentRemove', (id) =>
    changed('subagent', host().call('agents.remove', { id })),
  );
  registrar.handle('subagentSetEnabled', (change) =>
    changed('subagent', host().call('agents.setEnabled', change)),
  );
  // Built-in subagents have a call of their own on the host, but send the same event as the
  // user's.
  registrar.handle('subagentSetBuiltinEnabled', (change) =>
    changed('subagent', host().call('agents.setBuiltinEnabled', change)),
  );
  registrar.handle('subagentSetScope', (change) =>
    changed('subagent', host().call('agents.setScope', change)),
  );
  // Fails with NOT_FOUND when the host knows no subagent with this id.
  registrar.handle('subagentReveal', async ({ id }) => {
    const { subagent } = await host().call('agents.read', { id });
    return reveal('subagent', subagent);
  });
}
