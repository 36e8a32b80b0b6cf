import { type ReactNode, useContext, useSyncExternalStore } from 'react';
import { useTranslator } from '#renderer/foundation';
import { ImageIcon } from '#renderer/kit';
import { useAppStore } from '#renderer/store';
import { legibleName } from '#shared/legible';
import { TranscriptSession } from '../session.ts';

/*
 * A picture of the web tells its host who reads it, and when, and its address can carry what the
 * agent knows. So none is fetched before the user has pressed a button that names the host, and the
 * leave holds for one session. The desktop holds the page to that as well: it hears of the press by
 * `data-picture-host`, and knows the session's pictures by the end of their addresses.
 */

/** Hosts that the user has allowed, each for one session: "example.com#session". */
const allowedHosts = new Set<string>();
const listeners = new Set<() => void>();

function subscribe(listener: () => void) {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

function allowHost(host: string) {
  allowedHosts.add(host);
  for (const listener of [...listeners]) listener();
}

/**
 * Shows what lies on the web, or until its host is allowed, a button that asks for it. `children` get
 * the address to fetch it from.
 */
export function WebMedia(props: {
  url: string;
  label: string;
  children(address: string): ReactNode;
}) {
  const { url, label, children } = props;
  const { t } = useTranslator();
  const onScreen = useAppStore((state) => state.activeSessionId);
  const mark = `#${useContext(TranscriptSession) ?? onScreen ?? ''}`;
  const { host, href } = URL.canParse(url) ? new URL(url) : { host: '', href: '' };
  const isAllowed = useSyncExternalStore(subscribe, () => allowedHosts.has(host + mark));
  if (isAllowed) return children(href.replace(/#.*$/, '') + mark);
  return (
    <button
      type="button"
      className="chat-image-chip"
      data-picture-host={host + mark}
      disabled={!host}
      onClick={(event) => {
        // The button may stand in a link, which must not open.
        event.preventDefault();
        event.stopPropagation();
        allowHost(host + mark);
      }}
    >
      <ImageIcon size={14} />
      {label && <span>{legibleName(label)}</span>}
      <span className="chat-image-host">{t('chat.loadFromHost', { host })}</span>
    </button>
  );
}
