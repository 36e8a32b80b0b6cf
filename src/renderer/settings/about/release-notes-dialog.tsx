/*
 * Lists the versions of the changelog in the user's language, each with its highlights, and marks
 * the one that runs and the one on offer. The caller's two versions are normalized first, so that
 * plain equality with an entry's version decides on the badges.
 */
import './release-notes-dialog.css';
import { useTranslator } from '#renderer/foundation';
import { Badge, Dialog, DialogBody } from '#renderer/kit';
import { changelogIn, normalizeChangelogVersion } from '#shared/release-notes';

export interface ReleaseNotesDialogProps {
  currentVersion: string | undefined;
  /** The one that an update would bring. */
  availableVersion: string | undefined;
  onClose(): void;
}

/** The release notes of each version, in all languages: load it when it is asked for. */
export function ReleaseNotesDialog(props: ReleaseNotesDialogProps) {
  const { t, language } = useTranslator();
  const current = normalizeChangelogVersion(props.currentVersion);
  const available = normalizeChangelogVersion(props.availableVersion);
  const entries = changelogIn(language);
  // The day of the release is the same everywhere.
  const day = new Intl.DateTimeFormat(language, {
    year: 'numeric',
    month: 'short',
    day: 'numeric',
    timeZone: 'UTC',
  });
  // A date is read as midnight UTC and formatted in UTC, so 2026-03-05 stays the 5th; in a zone
  // west of that it would show the 4th. Entries without a date get no time element. Version and
  // highlight texts serve as React keys, so they must not repeat among their siblings.
  return (
    <Dialog
      size="large"
      title={t('updates.releaseNotes')}
      description={t('updates.releaseCount', { count: entries.length })}
      initialFocus="dialog"
      className="release-notes-dialog"
      closeLabel={t('updates.closeReleaseNotes')}
      onClose={props.onClose}
    >
      <DialogBody>
        {entries.map(({ version, date, highlights }) => (
          <article key={version} className="release-notes-version" data-release-version={version}>
            <h3>
              {t('updates.versionLabel', { version })}
              {date && <time dateTime={date}>{day.format(new Date(`${date}T00:00:00Z`))}</time>}
              {version === available && <Badge tone="success">{t('updates.availableBadge')}</Badge>}
              {version === current && <Badge>{t('updates.currentBadge')}</Badge>}
            </h3>
            <ul>
              {highlights.map((highlight) => (
                <li key={highlight}>{highlight}</li>
              ))}
            </ul>
          </article>
        ))}
      </DialogBody>
    </Dialog>
  );
}
