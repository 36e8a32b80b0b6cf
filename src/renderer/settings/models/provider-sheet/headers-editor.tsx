/*
 * Edits the headers of a provider as a list of name and value pairs that the caller owns. Typing
 * in the rows, picking a common header and importing a JSON file all end in onChange with a
 * complete new list. Copying goes the other way and writes the pairs out as a JSON object. Kept
 * here is only whether the last import failed; the notes on folded or faulty values are worked out
 * from the pairs at each render.
 */
import { useRef, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import {
  Button,
  CheckIcon,
  type KeyValuePair,
  KeyValueRows,
  pairsToRecord,
  SettingsMenuSelect,
  useCopyFeedback,
} from '#renderer/kit';
import {
  COMMON_HEADERS,
  headerNotes,
  mergeImportedHeaders,
  parseHeadersJson,
} from '../rules/headers.ts';

export interface HeadersEditorProps {
  pairs: readonly KeyValuePair[];
  onChange(pairs: KeyValuePair[]): void;
}

/** Headers that go along with every request to a provider. */
export function HeadersEditor({ pairs, onChange }: HeadersEditorProps) {
  const { t } = useTranslator();
  const file = useRef<HTMLInputElement>(null);
  const [hasImportFailed, setImportFailed] = useState(false);
  const { copied, copy } = useCopyFeedback();
  const { isFolded, hasFault } = headerNotes(pairs);

  const importFile = async (chosen: File) => {
    // Reading, parsing and merging come before onChange, so if one of them throws, the pairs stay
    // as they were and only the error note appears.
    try {
      const imported = parseHeadersJson(JSON.parse(await chosen.text()));
      onChange(mergeImportedHeaders(pairs, imported));
      setImportFailed(false);
    } catch {
      setImportFailed(true);
    }
  };
  const addCommon = (name: string) => {
    // Header names don't depend on case, so " user-agent" typed by hand counts as the User-Agent
    // of the menu and is not added twice.
    const isThere = pairs.some(({ key }) => key.trim().toLowerCase() === name.toLowerCase());
    // A choice without an entry in COMMON_HEADERS finds nothing here and leaves the pairs alone.
    const header = COMMON_HEADERS.find(({ key }) => key === name);
    if (header && !isThere) onChange([...pairs, header]);
  };
  const copyLabel = t(copied ? 'settings.headersJsonCopied' : 'settings.copyHeadersJson');
  return (
    <div className="headers-editor">
      <p className="field-label">{t('settings.headers')}</p>
      <div className="headers-editor-ways">
        <SettingsMenuSelect
          align="start"
          label={t('settings.addCommonHeader')}
          value=""
          options={[
            { value: '', label: t('settings.addCommonHeader') },
            ...COMMON_HEADERS.map(({ key }) => ({ value: key, label: key })),
          ]}
          onChange={addCommon}
        />
        <Button variant="ghost" onClick={() => file.current?.click()}>
          {t('settings.importHeadersJson')}
        </Button>
        <Button
          variant="ghost"
          className={copied ? 'is-copied' : undefined}
          title={copyLabel}
          onClick={() => void copy(JSON.stringify(pairsToRecord(pairs), null, 2))}
        >
          {copied && <CheckIcon size={14} />}
          {copyLabel}
        </Button>
        <input
          ref={file}
          type="file"
          hidden
          accept="application/json,.json"
          onChange={({ target }) => {
            // The file has to be taken out before the field is emptied, because emptying it drops
            // the file list too. If the user chose nothing, chosen is undefined and no import
            // starts.
            const [chosen] = target.files ?? [];
            // An emptied field lets the user choose the same file again.
            target.value = '';
            if (chosen) void importFile(chosen);
          }}
        />
      </div>
      {hasImportFailed && (
        <p role="alert" className="settings-note is-error">
          {t('settings.headersImportError')}
        </p>
      )}
      {isFolded && (
        <p role="status" className="settings-note">
          {t('settings.headersFullwidthFolded')}
        </p>
      )}
      {hasFault && (
        <p role="alert" className="settings-note is-error">
          {t('settings.headersValueNotLatin1')}
        </p>
      )}
      <KeyValueRows
        pairs={pairs}
        onChange={onChange}
        keyPlaceholder={t('settings.headerName')}
        valuePlaceholder={t('settings.headerValue')}
        addLabel={t('settings.addHeader')}
      />
    </div>
  );
}
