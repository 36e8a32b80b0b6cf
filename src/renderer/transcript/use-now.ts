import { useEffect, useState } from 'react';

/** The time in milliseconds, told anew every second while `isRunning`. */
export function useNow(isRunning = true): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!isRunning) return;
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isRunning]);
  return now;
}

export const secondsSince = (since: number, now: number) =>
  Math.max(0, Math.floor((now - since) / 1000));
