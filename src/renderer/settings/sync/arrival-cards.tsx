/*
 * Draws the cards of the sync settings that tell what came from other devices: changes awaiting an
 * answer, the numbers of a preview, what was left out, and the folders of shared projects. The
 * cards hold no sync state of their own; they render what they are given, and the buttons call
 * methods of the sync object. Approvals, left-out items and mappings render nothing when their
 * list is empty. Names and values from synced data mostly pass through legible or legibleName on
 * their way to the screen.
 */
import { useTranslator } from '#renderer/foundation';
import { Button, SettingsCard, SettingsRow, usePressGuard } from '#renderer/kit';
import { fileReferenceName } from '#shared/composer';
import type {
  ConfigSyncApproval,
  ConfigSyncHindrance,
  ConfigSyncLeftOut,
  ConfigSyncMapping,
  ConfigSyncPreview,
  ConfigSyncSides,
} from '#shared/host';
import { legible, legibleName } from '#shared/legible';
import type { TextKey } from '#shared/texts';
import { approvalName } from './asked-setting.ts';
import { SYNC_CATEGORY_ROWS } from './categories.ts';
import type { Sync } from './use-sync.ts';

/**
 * The Record type demands a text for each reason known to the compiler. The row still checks for
 * an entry, so a reason without one leaves the line out.
 */
const REASONS: Readonly<Record<ConfigSyncApproval['reason'], TextKey>> = {
  newDevice: 'settings.configSync.approvalReason.newDevice',
  securityChange: 'settings.configSync.approvalReason.securityChange',
  dependency: 'settings.configSync.approvalReason.dependency',
  mapping: 'settings.configSync.approvalReason.mapping',
  conflict: 'settings.configSync.approvalReason.conflict',
};

/** What each of two devices has, and which of the buttons lets it stand. */
function Sides({ here, there }: ConfigSyncSides) {
  const { t } = useTranslator();
  // Pairs each side with the button that keeps it: rejecting keeps what is here, approving takes
  // what is there. Swapping the action keys would make the titles promise the opposite of what the
  // buttons do.
  const sides = [
    ['settings.configSync.conflictHere', 'settings.configSync.reject', here],
    ['settings.configSync.conflictThere', 'settings.configSync.approve', there],
  ] as const;
  // Only null means that a side was deleted. An empty string is still a value and doesn't get the
  // text for a deletion.
  return (
    <dl className="sync-sides">
      {sides.map(([titleKey, actionKey, text]) => (
        <div key={titleKey}>
          <dt>{t(titleKey, { action: t(actionKey) })}</dt>
          <dd>{text === null ? t('settings.configSync.conflictDeleted') : legible(text)}</dd>
        </div>
      ))}
    </dl>
  );
}

/**
 * One waiting change with its answers. The mapping button appears only if the approval carries a
 * mapping key, beside the other two and not in place of them.
 */
function Approval({ sync, approval }: { sync: Sync; approval: ConfigSyncApproval }) {
  const translation = useTranslator();
  const { t } = translation;
  const { reason, mappingKey, sides } = approval;
  const name = approvalName(approval, translation);
  // Properties that the buttons of a row share. The same labels recur in each row, so the
  // accessible name adds what the button is about. They are disabled while any sync work runs, not
  // just work on this row.
  const action = (key: TextKey) => ({
    size: 'sm' as const,
    disabled: sync.busy !== undefined,
    'aria-label': t('common.labelled', { label: t(key), value: name }),
    children: t(key),
  });
  return (
    <SettingsRow
      title={name}
      detail={
        <>
          {REASONS[reason] && t(REASONS[reason])}
          {sides && <Sides {...sides} />}
        </>
      }
    >
      {mappingKey && (
        <Button
          {...action('settings.configSync.mapFolder')}
          onClick={() => void sync.mapFolder(mappingKey)}
        />
      )}
      <Button
        {...action('settings.configSync.reject')}
        variant="ghost"
        onClick={() => void sync.reject(approval)}
      />
      <Button
        {...action('settings.configSync.approve')}
        onClick={() => void sync.approve(approval)}
      />
    </SettingsRow>
  );
}

/** What was deleted on another device, answered at once: going back there may have deleted dozens. */
function DeletedThere({ sync, deleted }: { sync: Sync; deleted: readonly ConfigSyncApproval[] }) {
  const { t } = useTranslator();
  // The same condition as in the single rows, so the collective answers can't be pressed while one
  // of those is being carried out.
  const isBusy = sync.busy !== undefined;
  return (
    <SettingsRow title={t('settings.configSync.deletedThere', { count: deleted.length })}>
      <Button size="sm" variant="ghost" disabled={isBusy} onClick={() => sync.keepAll(deleted)}>
        {t('settings.configSync.keepAll')}
      </Button>
      <Button size="sm" disabled={isBusy} onClick={() => sync.deleteAll(deleted)}>
        {t('settings.configSync.deleteAll')}
      </Button>
    </SettingsRow>
  );
}

/** Lists the changes of other devices that take effect here only when the user allows them. */
export function ApprovalsCard(props: { sync: Sync; approvals: readonly ConfigSyncApproval[] }) {
  const { sync, approvals } = props;
  const { t } = useTranslator();
  // Another one may take the place of what the user is about to press.
  const guard = usePressGuard(approvals.map(({ id, digest }) => `${id} ${digest}`).join('\n'));
  // Stays below the hooks, since React needs the same hooks in the same order on each render. The
  // guard's text has one line of id and digest per approval, so it changes when an approval comes,
  // goes or moves, and also when the content behind the same id changes: "a 1" becomes "a 2".
  if (approvals.length === 0) return null;
  // An approval without sides gives undefined here, not null, so it isn't taken for a deletion.
  const deleted = approvals.filter(({ sides }) => sides?.there === null);
  // The collective row needs at least two deletions; a single one is answered in its own row.
  // Deletions also stay in the list below, so some can be kept and others accepted one at a time.
  return (
    <SettingsCard
      titleKey="settings.configSync.approvalsTitle"
      description={t('settings.configSync.approvalsDescription')}
    >
      <div className="sync-approvals beyond-themes" {...guard}>
        {deleted.length > 1 && <DeletedThere sync={sync} deleted={deleted} />}
        {approvals.map((approval) => (
          <Approval key={approval.id} sync={sync} approval={approval} />
        ))}
      </div>
    </SettingsCard>
  );
}

/**
 * Typed by the keys of the preview, so a count added there doesn't compile until it has a text
 * here. The order of the entries is the order on the card.
 */
const COUNTS: Readonly<Record<keyof ConfigSyncPreview, TextKey>> = {
  supported: 'settings.configSync.previewSupported',
  excluded: 'settings.configSync.previewExcluded',
  secretBearing: 'settings.configSync.previewSecrets',
  mappingRequired: 'settings.configSync.previewMapping',
  pendingActivation: 'settings.configSync.previewPending',
  conflicts: 'settings.configSync.previewConflicts',
};
/**
 * Object.keys is typed as plain strings, hence the cast. It returns these keys in the order in
 * which they are written above.
 */
const countNames = Object.keys(COUNTS) as (keyof ConfigSyncPreview)[];

/** Tells in numbers what joining the vault comes to. */
export function PreviewCard({ preview }: { preview: ConfigSyncPreview }) {
  const { t } = useTranslator();
  // Zeros are listed too, so the card has the same lines for any preview.
  return (
    <SettingsCard titleKey="settings.configSync.previewTitle">
      <ul className="sync-preview tabular">
        {countNames.map((name) => (
          <li key={name}>{t(COUNTS[name], { count: preview[name] })}</li>
        ))}
      </ul>
    </SettingsCard>
  );
}

/**
 * The fixed explanation for each kind of hindrance. An item may add a reason of its own, which the
 * card puts after it.
 */
const HINDRANCES: Readonly<Record<ConfigSyncHindrance, TextKey>> = {
  tooLong: 'settings.configSync.leftOutTooLong',
  unreadable: 'settings.configSync.leftOutUnreadable',
  unusable: 'settings.configSync.leftOutUnusable',
};

/** Names what can't travel or be used here, and why. */
export function LeftOutCard({ leftOut }: { leftOut: readonly ConfigSyncLeftOut[] }) {
  const { t } = useTranslator();
  if (leftOut.length === 0) return null;
  // Category, label and hindrance together make the key, as a label alone may occur in several
  // categories. In the detail, filter drops a missing reason, so that no separator is left
  // dangling: two parts give "A · B", three give "A · B · C".
  return (
    <SettingsCard
      title={t('settings.configSync.previewExcluded', { count: leftOut.length })}
      description={t('settings.configSync.leftOutDescription')}
    >
      {leftOut.map(({ category, label, why, reason }) => (
        <SettingsRow
          key={`${category} ${label} ${why}`}
          title={legible(label)}
          detail={[t(SYNC_CATEGORY_ROWS[category].labelKey), t(HINDRANCES[why]), reason]
            .filter(Boolean)
            .join(' · ')}
        />
      ))}
    </SettingsCard>
  );
}

/** The folders of the shared projects on this device. */
export function MappingsCard({ mappings }: { mappings: readonly ConfigSyncMapping[] }) {
  const { t } = useTranslator();
  if (mappings.length === 0) return null;
  return (
    <SettingsCard
      titleKey="settings.configSync.mappingsTitle"
      description={t('settings.configSync.mappingsDescription')}
    >
      {mappings.map(({ logicalId, path, paths }) => {
        // A filled list of paths wins over the single path. With paths [/a, /b] both are shown;
        // with an empty list and the path /a the result is [/a]; with neither it is empty.
        const folders = paths?.length ? paths : path ? [path] : [];
        // Devices know a project by letters without a meaning: people know it by its folder.
        const name = folders[0] === undefined ? logicalId : fileReferenceName(folders[0]);
        // A project without a folder here has its logical id as title and a note in place of the
        // paths. The key is the logical id in either case, so a row keeps its identity when a
        // folder is added.
        return (
          <SettingsRow
            key={logicalId}
            title={legibleName(name)}
            detail={
              folders.length > 0 ? (
                <code>{folders.map(legibleName).join(' · ')}</code>
              ) : (
                t('settings.configSync.mappingUnavailable')
              )
            }
          />
        );
      })}
    </SettingsCard>
  );
}
