/*
 * Puts the permissions of plugins into words, either as a short line of chips or as a full list
 * grouped by risk. Both views rank by permissionRisk and take their labels from the same helper,
 * so a permission is called the same in both. The order of the keys in the risk table sets the
 * order everywhere, from high to low. File rules get their own wording, which other views can use
 * as well.
 */
import './permissions.css';
import { useTranslator } from '#renderer/foundation';
import { ShieldIcon, WarningIcon } from '#renderer/kit';
import { legibleName } from '#shared/legible';
import {
  type PermissionRisk,
  PLUGIN_FS_MODES,
  type PluginFsPolicy,
  type PluginFsRule,
  permissionRisk,
  permissionTexts,
} from '#shared/plugins';
import type { TextKey } from '#shared/texts';

export const RISK_LABELS = {
  high: 'plugins.riskHigh',
  medium: 'plugins.riskMedium',
  low: 'plugins.riskLow',
} as const satisfies Record<PermissionRisk, TextKey>;
/**
 * The position in this list is the rank: high is 0, medium 1 and low 2. Another order of the keys
 * above would change the sorting and the groups.
 */
const RISK_LEVELS = Object.keys(RISK_LABELS) as PermissionRisk[];

/** Each once, the riskiest first. */
export const sortPermissions = (permissions: readonly string[] = []) =>
  [...new Set(permissions)].sort(
    (left, right) =>
      RISK_LEVELS.indexOf(permissionRisk(left)) - RISK_LEVELS.indexOf(permissionRisk(right)) ||
      left.localeCompare(right),
  );

/** Puts a permission into words. One that this version does not know is called by its name. */
export function usePermissionWords() {
  const { t } = useTranslator();
  return (permission: string) => {
    // Without known texts, the name serves as both label and help, so an unknown permission is
    // still shown and not dropped.
    const texts = permissionTexts(permission);
    const name = legibleName(permission);
    return { label: texts ? t(texts.label) : name, help: texts ? t(texts.help) : name };
  };
}

/** Puts the files into words that a plugin may use. */
export function useFileReach() {
  const { t } = useTranslator();
  // Up to three parts are joined: the picked root, the scope, and the plugin's own files. With a
  // scope of "docs" and "src" and neither of the others, the text is "docs · src". If no part is
  // left, it says that the plugin asks each time.
  return ({ root, scope, own }: PluginFsRule): string =>
    [
      root === 'userSelected' && t('plugins.fsRootPicked'),
      legibleName(scope.join(' · ')),
      own && t('plugins.fsOwnFiles'),
    ]
      .filter(Boolean)
      .join(' · ') || t('plugins.fsAsksEachTime');
}

/** The riskiest permissions in plain words, on one line. */
export function PermissionChips({ permissions = [] }: { permissions?: readonly string[] }) {
  const { t } = useTranslator();
  const wordsOf = usePermissionWords();
  const sorted = sortPermissions(permissions);
  // Three chips are shown and the rest is only counted: of five permissions, the two least risky
  // end up here, and their labels are in the tooltip of the counter.
  const others = sorted.slice(3);
  return (
    <p className="permission-chips">
      {sorted.length === 0 && t('plugins.noPermissions')}
      {sorted.slice(0, 3).map((permission) => {
        const { label, help } = wordsOf(permission);
        return (
          <span key={permission} className={`risk-${permissionRisk(permission)}`} title={help}>
            {label}
          </span>
        );
      })}
      {others.length > 0 && (
        <span
          className="permission-more"
          title={others.map((permission) => wordsOf(permission).label).join(' · ')}
        >
          {t('plugins.permsMore', { count: others.length })}
        </span>
      )}
    </p>
  );
}

/** All permissions with their explanations, grouped by what can come of them, in the given order. */
export function PermissionRiskGroups(props: {
  permissions: readonly string[];
  /** Marked as new. Those for files may say what is, as in "fs.read.scope=*.md". */
  added?: readonly string[];
  /** The files that are meant, where the plugin names them. */
  fs?: PluginFsPolicy;
  /** The hosts that are meant by those for the network. */
  hosts?: readonly string[];
}) {
  const { permissions, added = [], fs = {}, hosts = [] } = props;
  const { t } = useTranslator();
  const wordsOf = usePermissionWords();
  const reachOf = useFileReach();
  if (permissions.length === 0) return <p>{t('plugins.noPermissions')}</p>;
  // Duplicates are dropped because the permission is also the key of its list item. Within a group
  // the given order stays, unlike in sortPermissions, which also sorts by name.
  const groups = RISK_LEVELS.map((risk) => ({
    risk,
    members: [...new Set(permissions)].filter((permission) => permissionRisk(permission) === risk),
  }));
  return (
    <div className="permission-groups">
      {groups.map(
        ({ risk, members }) =>
          members.length > 0 && (
            <section key={risk} className={`permission-group risk-${risk}`}>
              <h3>
                {risk === 'high' ? <WarningIcon size={15} /> : <ShieldIcon size={15} />}
                {t(RISK_LABELS[risk])} <span>{members.length}</span>
              </h3>
              <ul>
                {members.map((permission) => {
                  const { label, help } = wordsOf(permission);
                  // Found only if the permission is exactly "fs." and a known mode; for all others
                  // it stays undefined, and no file rule is looked up.
                  const mode = PLUGIN_FS_MODES.find((name) => permission === `fs.${name}`);
                  const files = mode && fs[mode];
                  // A file permission is also new when only its details are: "fs.read.scope=*.md"
                  // marks "fs.read" if read is one of the modes. The dot after the permission
                  // keeps a longer name such as "fs.reader" from matching. Permissions that are
                  // not for files need an exact match.
                  const isNew = added.some(
                    (entry) => entry === permission || (mode && entry.startsWith(`${permission}.`)),
                  );
                  return (
                    <li key={permission}>
                      <b>{label}</b>
                      {isNew && (
                        <span className="permission-new">{t('plugins.newPermission')}</span>
                      )}
                      <p>{help}</p>
                      {files && <code>{reachOf(files)}</code>}
                      {permission.startsWith('net.') && hosts.length > 0 && (
                        <code>{hosts.join(' · ')}</code>
                      )}
                    </li>
                  );
                })}
              </ul>
            </section>
          ),
      )}
    </div>
  );
}
