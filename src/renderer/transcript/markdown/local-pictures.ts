import { useCallback, useEffect, useSyncExternalStore } from 'react';
import { api } from '#renderer/foundation';
import { useAppStore } from '#renderer/store';

const MAX_PICTURES = 50;
const MAX_CHARACTERS = 40 * 1024 * 1024;

interface Picture {
  dataUrl: string;
  version: string;
  /** The steps that had ended when it was read. */
  steps: number;
}

/** Pictures of the disk that were shown, the latest last. */
const imageDataUrlCache = new Map<string, Picture>();
/** Pictures that are being read, with the number of steps that had ended when the reading began. */
const reading = new Map<string, number>();
/** Who shows a picture or waits for it, with its key. */
const listeners = new Map<() => void, string>();

/*
 * Every step of an agent may have changed any picture, and so may the user in another window. What
 * is shown anew is read anew after that, and what is on screen once a turn has ended or the user is
 * back.
 */
let steps = 0;
let looks = 0;
let isListening = false;

function announce() {
  for (const listener of [...listeners.keys()]) listener();
}

function lookAgain() {
  looks += 1;
  announce();
}

function subscribe(listener: () => void, key: string) {
  if (!isListening) {
    isListening = true;
    api.onAgentEvent(({ event }) => {
      if (event.type === 'tool_end') steps += 1;
      if (event.type === 'agent_end') lookAgain();
    });
    window.addEventListener('focus', () => {
      steps += 1;
      lookAgain();
    });
  }
  listeners.set(listener, key);
  return () => listeners.delete(listener);
}

/** Keeps a picture. Older ones beyond the limits go, but for those on screen. */
function keep(key: string, picture: Picture) {
  imageDataUrlCache.delete(key);
  imageDataUrlCache.set(key, picture);
  const shown = new Set(listeners.values());
  let characters = 0;
  for (const { dataUrl } of imageDataUrlCache.values()) characters += dataUrl.length;
  for (const [oldest, { dataUrl }] of imageDataUrlCache) {
    if (imageDataUrlCache.size <= MAX_PICTURES && characters <= MAX_CHARACTERS) break;
    if (shown.has(oldest)) continue;
    imageDataUrlCache.delete(oldest);
    characters -= dataUrl.length;
  }
}

/** Whether the browser can show it: what is called a picture need not be one. */
const isPicture = (dataUrl: string) =>
  new Promise<boolean>((resolve) => {
    const image = new Image();
    image.onload = () => resolve(true);
    image.onerror = () => resolve(false);
    image.src = dataUrl;
  });

async function read(key: string, path: string, mimeType: string | undefined) {
  const begun = steps;
  const known = imageDataUrlCache.get(key);
  if (known?.steps === begun || reading.get(key) === begun) return;
  reading.set(key, begun);
  const answer = await api
    .fsReadImageDataUrl(path, mimeType, known?.version)
    .catch(() => undefined);
  const isTorn = answer?.kind === 'image' && !(await isPicture(answer.dataUrl));
  // A later reading knows better.
  if (reading.get(key) !== begun) return;
  reading.delete(key);
  if (answer?.kind === 'unchanged' && known) keep(key, { ...known, steps: begun });
  else if (answer?.kind === 'image' && !isTorn) keep(key, { ...answer, steps: begun });
  else imageDataUrlCache.delete(key);
  announce();
}

/** A picture of the disk as an address that can be shown; nothing while, or if, there is none. */
export function useLocalImageDataUrl(reference = '', mimeType?: string): string | undefined {
  const workspaceRoot = useAppStore((state) => state.workspace?.path ?? '');
  const path = /^(?:https?|data|blob):/i.test(reference.trim()) ? '' : reference.trim();
  const key = path && [workspaceRoot, path, mimeType].join('\0');
  const follow = useCallback((listener: () => void) => subscribe(listener, key), [key]);
  const look = useSyncExternalStore(follow, () => looks);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it may have changed since the last look
  useEffect(() => {
    if (key) void read(key, path, mimeType);
  }, [key, path, mimeType, look]);
  return useSyncExternalStore(follow, () => imageDataUrlCache.get(key)?.dataUrl);
}
