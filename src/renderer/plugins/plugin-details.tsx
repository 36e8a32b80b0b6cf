/*
 * Lays out the details under an installed plugin as a list of titles and contents. Each part is
 * built only if the record has something for it, and a row without content is left out together
 * with its title. Texts that come from plugins or their services pass through the legible helpers
 * before they are shown, while fixed words come from translations. Whether there is anything to
 * unfold is answered by a separate check, so that the row can ask before it draws these details.
 */
import type { ReactNode } from 'react';
import { useTranslator } from '#renderer/foundation';
import { type Status, StatusMark } from '#renderer/kit';
import type { PluginCapability } from '#shared/host';
import type { ExtensionPluginStatus, PluginRecord, PluginServiceState } from '#shared/ipc';
import { legible, legibleName } from '#shared/legible';
import { isLegacyFsPermission, PLUGIN_FS_MODES, permissionRisk } from '#shared/plugins';
import { PermissionChips, useFileReach } from './permissions.tsx';

/**
 * Chips appear in this order, whatever the order in the record. A capability that is missing here
 * would not be shown at all.
 */
const CAPABILITY_ORDER = [
  'panel',
  'views',
  'commands',
  'tools',
  'agentExtension',
  'skills',
  'themes',
  'mcp',
  'services',
  'bus',
] as const satisfies PluginCapability[];

/**
 * The mark describes progress and not the name of the state: a service that runs has completed its
 * start, and only one that is starting is drawn as running.
 */
const MARKS: Record<PluginServiceState['state'], Status> = {
  starting: 'running',
  running: 'completed',
  stopped: 'stopped',
  failed: 'failed',
};

/** The kinds of diagnostics that only say that something was left out. */
const HARMLESS = ['unsupported_api', 'stub_symbol', 'rejected_registration'];

/**
 * Filtering the fixed list, and not the given one, also means that a capability listed twice gives
 * one chip.
 */
function CapabilityChips({ capabilities }: { capabilities: readonly PluginCapability[] }) {
  const { t } = useTranslator();
  return (
    <p className="permission-chips">
      {CAPABILITY_ORDER.filter((kind) => capabilities.includes(kind)).map((kind) => (
        <span key={kind}>{t(`plugins.capabilities.${kind}`)}</span>
      ))}
    </p>
  );
}

/**
 * The restarts are mentioned only from the first one on. The message is in the tooltip in any
 * state, but is written out only after a failure.
 */
function ServiceChips({ services }: { services: readonly PluginServiceState[] }) {
  const { t } = useTranslator();
  return services.map(({ serviceId, label, state, restarts, message }) => (
    <span key={serviceId} className="plugin-service" title={message && legible(message)}>
      <StatusMark
        status={MARKS[state]}
        showsLabel
        label={[
          legibleName(label),
          t(`plugins.serviceState.${state}`),
          restarts > 0 && t('plugins.serviceRestarts', { count: restarts }),
        ]
          .filter(Boolean)
          .join(' · ')}
      />
      {state === 'failed' && message && <em>{legible(message)}</em>}
    </span>
  ));
}

function ExtensionStatusView({ status }: { status: ExtensionPluginStatus }) {
  const { t } = useTranslator();
  const { state, toolNames, commandNames, agentNames, diagnostics } = status;
  // Commands get a slash to tell them from the tools before them and the agents after them: a tool
  // "scan" and a command "plan" read "scan · /plan".
  const names = [...toolNames, ...commandNames.map((name) => `/${name}`), ...agentNames];
  return (
    <>
      <span className={state === 'error' ? 'plugin-fault' : undefined}>
        {t(`plugins.agentExtension.state.${state}`)}
      </span>
      {names.length > 0 && <code>{legibleName(names.join(' · '))}</code>}
      {diagnostics.length > 0 && (
        <ul aria-label={t('plugins.agentExtension.diagnostics')}>
          {diagnostics.map(({ kind, member, message, stack, count }) => (
            <li key={`${kind} ${member} ${message}`}>
              <span className={HARMLESS.includes(kind) ? undefined : 'plugin-fault'}>
                {t(`plugins.agentExtension.kinds.${kind}`)}
              </span>
              {member && <code>{legibleName(member)}</code>}
              <span title={stack && legible(stack)}>{legible(message)}</span>
              {count > 1 && <span className="plugin-count">×{count}</span>}
            </li>
          ))}
        </ul>
      )}
    </>
  );
}

/**
 * One chip for each mode that has a rule, in the order of the modes. Its colour comes from the
 * risk of the matching "fs." permission.
 */
function FileAccessChips({ fs = {} }: Pick<PluginRecord, 'fs'>) {
  const { t } = useTranslator();
  const reachOf = useFileReach();
  return (
    <p className="permission-chips">
      {PLUGIN_FS_MODES.map((mode) => {
        const rule = fs[mode];
        return (
          rule && (
            <span key={mode} className={`risk-${permissionRisk(`fs.${mode}`)}`}>
              {`${t(`plugins.fsMode.${mode}`)} · ${reachOf(rule)}`}
            </span>
          )
        );
      })}
    </p>
  );
}

/**
 * Missing and empty lists count the same. The services must already be those of this plugin, since
 * their number alone is enough to make the answer true.
 */
export const hasDetails = (
  { capabilities, permissions, agentExtension }: PluginRecord,
  services: readonly PluginServiceState[],
) => Boolean(capabilities?.length || permissions?.length || services.length || agentExtension);

/** Shows what a plugin brings, what it may do, and how its parts are doing. */
export function PluginRowDetails(props: {
  plugin: PluginRecord;
  services: readonly PluginServiceState[];
}) {
  const { plugin, services } = props;
  // Missing lists become empty ones, so the length checks below give a real false and not
  // undefined or 0, which would be drawn as text in other places of JSX.
  const { capabilities = [], permissions = [], agentExtension, fs } = plugin;
  const { t } = useTranslator();
  // The title doubles as the key of its row, and a falsy second entry removes the row. The last
  // entry looks for an actual rule, because a file policy can be there without one for any mode.
  const rows: [string, ReactNode][] = [
    [
      t('plugins.capabilitiesTitle'),
      capabilities.length > 0 && <CapabilityChips capabilities={capabilities} />,
    ],
    [t('plugins.servicesTitle'), services.length > 0 && <ServiceChips services={services} />],
    [
      t('plugins.agentExtension.title'),
      agentExtension && <ExtensionStatusView status={agentExtension} />,
    ],
    [
      t('plugins.permissionsTitle'),
      permissions.length > 0 && <PermissionChips permissions={permissions} />,
    ],
    [
      t('plugins.fileAccessTitle'),
      fs && PLUGIN_FS_MODES.some((mode) => fs[mode]) && <FileAccessChips fs={fs} />,
    ],
  ];
  return (
    <dl className="plugin-details">
      {rows.map(
        ([label, content]) =>
          content && (
            <div key={label}>
              <dt>{label}</dt>
              <dd>{content}</dd>
            </div>
          ),
      )}
      {permissions.some(isLegacyFsPermission) && (
        <p className="plugin-note">{t('plugins.legacyFsDowngraded')}</p>
      )}
    </dl>
  );
}
