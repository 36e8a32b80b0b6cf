/*
 * Lets plugins take key combinations that work in the whole system and run one of their commands.
 * Wishes come from the manifest or from a plugin's call and meet in `registerShortcut`, which has
 * `hold` check and take the keys, then records the outcome in the contributions and the audit.
 * `held` knows what each run has registered with the system; it serves to find conflicts, to count
 * towards the limit and to give everything back when the run ends. A plugin's commands must be
 * there before its shortcuts.
 */
import type { Contributions, PluginShortcut } from '#main/contributions';
import type { GlobalShortcuts } from '#platform';
import { stableCode } from '#shared/errors';
import {
  defaultKeybinding,
  HOST_GLOBAL_SHORTCUT_IDS,
  isAllowedKeybinding,
  isReservedKeybinding,
  KEYBOARD_SHORTCUTS,
  keybindingToAccelerator,
  normalizeKeybinding,
} from '#shared/keys';
import { CONTRIBUTION_KINDS } from '#shared/plugins';
import { record, textOf } from '#shared/values';
import type { LoadedPlugin } from '../process/loaded-plugin.ts';
import { apiError, invalid } from './api-error.ts';
import type { Audit } from './audit.ts';
import type { Handlers } from './handler.ts';

export interface PluginShortcutsOptions {
  contributions: Contributions;
  shortcuts: Pick<GlobalShortcuts, 'register' | 'unregister'>;
  /** The application's own, as they are set now. */
  hostBindings(): readonly string[];
  audit: Audit;
  /** A plugin did not get the keys that it wanted. */
  onRefused(refused: { pluginId: string; accelerator: string; code: string }): void;
  platform?: string;
}

/** Key combinations with which plugins are called from anywhere in the system. */
export interface PluginShortcuts {
  handlers: Handlers<'keyboard'>;
  /** Registers what the manifest declares, once the plugin's commands are there. */
  registerDeclaredShortcuts(run: LoadedPlugin): void;
}

/**
 * The accelerator is still as the plugin wrote it; `hold` turns it into the normalized binding.
 */
type Wish = Pick<PluginShortcut, 'id' | 'accelerator' | 'command'>;

/** A shortcut of a run that the system has registered. */
interface PluginShortcutEntry extends PluginShortcut {
  /** As the system writes it. */
  serviceAccelerator: string;
}

const { most: MAX_PLUGIN_GLOBAL_SHORTCUTS, permission: PERMISSION } =
  CONTRIBUTION_KINDS.globalShortcuts;
const API = 'keyboard.globalShortcut';

const defaultHostBindings = (platform: string) =>
  KEYBOARD_SHORTCUTS.filter(({ id }) => HOST_GLOBAL_SHORTCUT_IDS.includes(id)).map((shortcut) =>
    defaultKeybinding(shortcut, platform),
  );

export function createPluginShortcuts({
  platform = process.platform,
  ...options
}: PluginShortcutsOptions): PluginShortcuts {
  const { contributions, shortcuts, audit } = options;
  // By run, then by the plugin's own id for the shortcut. An entry must be here for as long as the
  // system has its keys, or nobody would unregister them.
  const held = new Map<LoadedPlugin, Map<string, PluginShortcutEntry>>();
  const allHeld = () => [...held.values()].flatMap((own) => [...own.values()]);

  /** Only a Mac has a command key beside the control key: elsewhere both names mean the same keys. */
  function normalize(text: string): string | null {
    const binding = normalizeKeybinding(text);
    if (platform === 'darwin' || binding === null) return binding;
    // 'Ctrl+Shift+K' becomes 'Mod+Shift+K', and 'Mod+Ctrl+K' becomes 'Mod+K'. Without this, two
    // plugins could ask for the same keys under different names and no conflict would be seen.
    return normalizeKeybinding(binding.replace(/^(?:Mod\+)?Ctrl\+/, 'Mod+'));
  }

  /** Without a binding in force, the usual ones stay free for the user to take them up again. */
  function hostOwned(binding: string): boolean {
    // Asked anew each time, since the user may have changed the bindings. They are normalized
    // below because `binding` is, and the two are compared as text.
    const inForce = options.hostBindings();
    const bindings = inForce.length > 0 ? inForce : defaultHostBindings(platform);
    return bindings.some((one) => normalize(one) === binding);
  }

  function ownShortcuts(run: LoadedPlugin): Map<string, PluginShortcutEntry> {
    const known = held.get(run);
    if (known) return known;
    const own = new Map<string, PluginShortcutEntry>();
    held.set(run, own);
    // Added only when the map is made, so once for as long as the run holds one. It goes through
    // the map at the end of the run and so covers shortcuts registered later.
    run.ended.addEventListener('abort', () => {
      for (const { serviceAccelerator } of own.values()) shortcuts.unregister(serviceAccelerator);
      held.delete(run);
    });
    return own;
  }

  /** Runs the command of the same plugin. Nobody waits for it. */
  async function triggerPluginShortcut({ pluginId, command: id }: PluginShortcut): Promise<void> {
    const failed = (errorCode: string) =>
      audit({ pluginId, api: `${API}.trigger`, ok: false, errorCode, command: id });
    // Looked up at each press: since the registration the command may have gone, or its id may
    // belong to another plugin.
    const command = contributions.find('commands', id);
    if (command?.pluginId !== pluginId) return failed('NOT_FOUND');
    // The caller doesn't wait for the promise, so a failing command has to be caught here and ends
    // in the audit.
    await command.run().catch((error) => failed(stableCode(error) ?? 'PLUGIN_ERROR'));
  }

  /** Fails with the code that says why the plugin can't have the keys. */
  function hold(run: LoadedPlugin, { id, accelerator, command }: Wish): PluginShortcutEntry {
    const conflict = (message: string) => apiError('SHORTCUT_CONFLICT', message);
    // Everything up to the registration only checks. A throw there leaves the plugin's earlier
    // shortcuts as they are.
    const binding = normalize(accelerator);
    const serviceAccelerator = keybindingToAccelerator(binding, platform);
    if (binding === null || !serviceAccelerator || !isAllowedKeybinding(binding)) {
      const message = `accelerator is not a valid shortcut: ${accelerator}`;
      throw apiError('INVALID_ACCELERATOR', message);
    }
    if (isReservedKeybinding(binding, platform)) {
      throw conflict(`${binding} is reserved by the system`);
    }
    if (hostOwned(binding)) throw conflict(`${binding} is already used by the application`);
    const own = ownShortcuts(run);
    const before = own.get(id);
    // The search covers this plugin's shortcuts as well: the same keys under a second id are
    // refused, and only the entry that is being replaced may have them already.
    const owner = allHeld().find((one) => one.accelerator === binding);
    if (owner && owner !== before) {
      throw conflict(`${binding} is already registered by another plugin`);
    }
    // A known id replaces its entry and adds none, so it is let through even at the limit.
    if (!before && own.size >= MAX_PLUGIN_GLOBAL_SHORTCUTS) {
      throw apiError(
        'LIMIT_EXCEEDED',
        `a plugin may register at most ${MAX_PLUGIN_GLOBAL_SHORTCUTS} global shortcuts`,
      );
    }

    const shortcut: PluginShortcutEntry = {
      pluginId: run.id,
      id,
      accelerator: binding,
      command,
      serviceAccelerator,
    };
    // With the same keys and only another command there is nothing to tell the system. `pressed`
    // looks up the entry by id at each press and so finds the new command.
    if (before?.serviceAccelerator !== serviceAccelerator) {
      const pressed = () => {
        const now = own.get(id);
        if (now) void triggerPluginShortcut(now);
      };
      if (!shortcuts.register(serviceAccelerator, pressed)) {
        const message = `${binding} could not be registered with the operating system`;
        throw apiError('SHORTCUT_UNAVAILABLE', message);
      }
      // The old keys go only now: a refusal would else leave the plugin with none.
      if (before) shortcuts.unregister(before.serviceAccelerator);
    }
    // Setting a known key would keep its old place in the map. Deleting it first moves the
    // shortcut to the end of the plugin's list.
    own.delete(id);
    own.set(id, shortcut);
    return shortcut;
  }

  // A missing field or a command that isn't the plugin's own throws. Keys that can't be had are an
  // ordinary answer instead, with `registered: false` and a code.
  function registerShortcut(run: LoadedPlugin, wish: Wish) {
    const { id, accelerator, command } = wish;
    for (const name of ['id', 'accelerator', 'command'] as const) {
      if (!wish[name]) throw invalid(`shortcut.${name} is required`);
    }
    if (contributions.find('commands', command)?.pluginId !== run.id) {
      throw invalid(`shortcut command is not registered by this plugin: ${command}`);
    }
    const entry = { pluginId: run.id, api: `${API}.register`, command };
    try {
      // The system's spelling stays in `held`, and neither the contributions nor the answer get
      // it.
      const { serviceAccelerator: _, ...shortcut } = hold(run, wish);
      contributions.add('shortcuts', run, shortcut);
      audit({ ...entry, ok: true, accelerator: shortcut.accelerator });
      return { id, accelerator: shortcut.accelerator, command, registered: true };
    } catch (error) {
      const errorCode = stableCode(error) ?? 'SHORTCUT_UNAVAILABLE';
      audit({ ...entry, ok: false, errorCode, accelerator });
      options.onRefused({ pluginId: run.id, accelerator, code: errorCode });
      return { id, accelerator, command, registered: false, error: errorCode };
    }
  }

  return {
    registerDeclaredShortcuts(run) {
      const declared = run.manifest.contributes?.globalShortcuts ?? [];
      if (declared.length === 0) return;
      // What is refused here goes to the audit alone. Refusals by `hold` also reach `onRefused`,
      // by way of `registerShortcut`.
      const refused = (errorCode: string, facts: object = {}) =>
        audit({ pluginId: run.id, api: `${API}.register`, ok: false, errorCode, ...facts });
      if (!run.permissions.has(PERMISSION)) return refused('PERMISSION_DENIED');
      for (const { id, command, default: accelerator } of declared) {
        // A shortcut may be declared without keys, and then there is nothing to register.
        if (!accelerator) continue;
        // Checked before the call, as `registerShortcut` would throw for such a command and the
        // shortcuts after it would not get their turn.
        const owner = contributions.find('commands', command)?.pluginId;
        if (owner === run.id) registerShortcut(run, { id, accelerator, command });
        else refused('NOT_FOUND', { command });
      }
    },

    handlers: {
      'keyboard.registerGlobalShortcut'({ run }, given) {
        const { id, accelerator, command } = record(given) ?? {};
        return registerShortcut(run, {
          id: textOf(id),
          accelerator: textOf(accelerator),
          command: textOf(command),
        });
      },
      'keyboard.unregisterGlobalShortcut'({ run }, given) {
        const id = textOf(given);
        if (!id) throw invalid('shortcut.id is required');
        // Only the run's own map is searched, so a plugin can't give up the keys of another by
        // naming its id.
        const shortcut = held.get(run)?.get(id);
        if (shortcut) {
          shortcuts.unregister(shortcut.serviceAccelerator);
          held.get(run)?.delete(id);
          // The contributions know a shortcut by plugin and id together, since two plugins may
          // both call theirs 'x'.
          contributions.remove('shortcuts', `${run.id}/${id}`);
        }
        const ok = shortcut !== undefined;
        const entry = { pluginId: run.id, api: `${API}.unregister`, ok };
        audit(ok ? entry : { ...entry, errorCode: 'NOT_FOUND' });
        return { ok };
      },
      'keyboard.listGlobalShortcuts': ({ run }) =>
        [...(held.get(run)?.values() ?? [])].map(({ id, accelerator, command }) => ({
          id,
          accelerator,
          command,
          registered: true,
        })),
    },
  };
}
