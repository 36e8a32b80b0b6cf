import { useCallback, useEffect, useRef, useState } from 'react';
import { api } from '#renderer/foundation';
import type { PhoneConnectionStatus, PhoneSnapshot } from '#shared/ipc';

const READ_EVERY_MS = 1200;

/** The state of the phone connection, read again and again while it is shown. */
export function usePhoneConnection() {
  const [snapshot, setSnapshot] = useState<PhoneSnapshot>();
  const [hasFailed, setFailed] = useState(false);
  /** Changes with every action: what was read before it no longer counts. */
  const generation = useRef(0);
  const isReading = useRef(false);
  const isActing = useRef(false);

  const read = useCallback(async () => {
    if (isReading.current) return;
    isReading.current = true;
    const begun = generation.current;
    const answer = await api.phoneStatus().catch(() => undefined);
    isReading.current = false;
    if (generation.current !== begun) return;
    if (answer) setSnapshot(answer);
    setFailed(!answer);
  }, []);

  useEffect(() => {
    void read();
    const timer = setInterval(read, READ_EVERY_MS);
    return () => {
      clearInterval(timer);
      generation.current += 1;
    };
  }, [read]);

  /**
   * Carries out one action at a time. The buttons stay enabled, so that the keyboard keeps its
   * place.
   */
  async function act(action: () => Promise<PhoneConnectionStatus>): Promise<void> {
    if (isActing.current) return;
    isActing.current = true;
    generation.current += 1;
    setFailed(false);
    const status = await action().catch(() => undefined);
    if (status) setSnapshot((known) => ({ projects: [], ...known, status }));
    setFailed(!status);
    isActing.current = false;
    generation.current += 1;
  }

  return { snapshot, hasFailed, read, act };
}
