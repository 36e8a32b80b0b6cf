import { useEffect, useState } from 'react';
import { isSessionRunning, useAppStore } from '#renderer/store';

/**
 * Another number each time that files on the disk may have changed: when a turn has ended, and when
 * the user comes back from another program.
 */
export function useDiskMoment(): number {
  const isRunning = useAppStore((state) => isSessionRunning(state));
  const [moment, setMoment] = useState(0);
  useEffect(() => {
    const next = () => setMoment((before) => before + 1);
    window.addEventListener('focus', next);
    return () => window.removeEventListener('focus', next);
  }, []);
  useEffect(() => {
    if (!isRunning) return undefined;
    return () => setMoment((before) => before + 1);
  }, [isRunning]);
  return moment;
}
