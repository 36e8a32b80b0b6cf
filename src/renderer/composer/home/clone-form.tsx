/*
 * Asks for the address of a repository and passes it to the caller once it can be parsed. The
 * typed text is the only state of its own: the parsed target follows from it on each render and
 * decides the hint, the button and whether Enter does anything. The cloning itself and the busy
 * flag belong to the caller.
 */
import { type KeyboardEvent, useId, useState } from 'react';
import { useTranslator } from '#renderer/foundation';
import { Button, ChevronLeftIcon, Input, MenuItem, MenuSeparator } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { isRelaxedNetworkPolicy } from '#shared/network';
import { parseGitCloneUrl } from '#shared/projects';

export interface CloneFormProps {
  isBusy: boolean;
  onClone(url: string): void;
  onBack(): void;
}

/** Makes a project of a repository. The folder for it is asked for then. */
export function CloneForm({ isBusy, onClone, onBack }: CloneFormProps) {
  const { t } = useTranslator();
  const hintId = useId();
  const [text, setText] = useState('');
  // The network settings decide whether a plain http address is accepted, so a change there can
  // turn the same text valid or invalid.
  const allowInsecureHttp = useAppStore(({ settings }) => isRelaxedNetworkPolicy(settings));
  const target = parseGitCloneUrl(text, { allowInsecureHttp });
  // Enter does not pass through the button, so its disabled state is no guard here; both
  // conditions are checked again. The caller gets the parsed address, not the raw text.
  const clone = () => target && !isBusy && onClone(target.url);
  const handleKey = (event: KeyboardEvent) => {
    // An Enter that confirms a word in an input method must not start the clone.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    event.preventDefault();
    if (!event.repeat) clone();
  };
  return (
    <>
      <MenuItem icon={ChevronLeftIcon} disabled={isBusy} onClick={onBack}>
        {t('project.clone')}
      </MenuItem>
      <MenuSeparator />
      <div className="clone-form">
        <Input
          autoFocus
          autoComplete="off"
          spellCheck={false}
          placeholder={t('project.cloneUrlPlaceholder')}
          aria-label={t('project.cloneUrlPlaceholder')}
          aria-describedby={hintId}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={handleKey}
        />
        <p id={hintId}>
          {target ? t('project.cloneDestHint', { name: target.name }) : t('project.cloneUrlHint')}
        </p>
        <Button variant="primary" size="sm" busy={isBusy} disabled={!target} onClick={clone}>
          {t(isBusy ? 'project.cloning' : 'project.cloneAction')}
        </Button>
      </div>
    </>
  );
}
