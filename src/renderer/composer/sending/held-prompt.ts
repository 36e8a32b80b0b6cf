import { useEffect } from 'react';
import { create } from 'zustand';
import { ACCOUNT_CHAT_REQUIRED_EVENT, getDraft } from '#renderer/store';

/**
 * The time within which a held prompt may still go off by itself once its user has done what was
 * missing.
 */
const RELEASED_MS = 10_000;

/** A prompt that could not be sent yet. It stands in its draft as before. */
interface HeldPrompt {
  text: string;
  steer: boolean;
  /** The draft that it stands in, where no other may take its place. */
  key?: string;
  /** When it was clear that it may go off. */
  releasedAt?: number;
}

const useHeldPrompt = create<{ held?: HeldPrompt | undefined }>()(() => ({}));

/** Sends a draft, and remembers it when the account stands in the way. */
export async function holdIfRefused(
  { text, steer }: HeldPrompt,
  send: () => Promise<void>,
): Promise<void> {
  const hold = () => useHeldPrompt.setState({ held: { text, steer } });
  useHeldPrompt.setState({ held: undefined });
  window.addEventListener(ACCOUNT_CHAT_REQUIRED_EVENT, hold);
  try {
    await send();
  } finally {
    window.removeEventListener(ACCOUNT_CHAT_REQUIRED_EVENT, hold);
  }
}

/** Has a prompt go off by itself as soon as its session is there. */
export function sendWhenReady(prompt: HeldPrompt): void {
  useHeldPrompt.setState({ held: { ...prompt, releasedAt: Date.now() } });
}

/** The account is in order now: what waited for that is sent. */
export function releaseHeldPrompt(): void {
  useHeldPrompt.setState(({ held }) => ({ held: held && { ...held, releasedAt: Date.now() } }));
}

/** The account stays as it is: what waits for it is left to its writer. */
export function forgetHeldPrompt(): void {
  useHeldPrompt.setState({ held: undefined });
}

/** Sends the held prompt from the draft on screen, unless somebody has written on there. */
export function useReleasedPrompt(
  key: string,
  canSend: boolean,
  submit: (options: { steer: boolean }) => void,
): void {
  const held = useHeldPrompt((state) => state.held);
  useEffect(() => {
    if (!held?.releasedAt || !canSend) return;
    useHeldPrompt.setState({ held: undefined });
    const isRecent = Date.now() - held.releasedAt < RELEASED_MS;
    const isThere = held.key === undefined || held.key === key;
    if (isRecent && isThere && getDraft(key).text === held.text) submit({ steer: held.steer });
  }, [held, canSend, key, submit]);
}
