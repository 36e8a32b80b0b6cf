import { useRef, useState } from 'react';
import { showErrorToast } from './commands.ts';

/** Does one thing at a time for controls that rest meanwhile, and shows what goes wrong. */
export function useTask() {
  const [isBusy, setBusy] = useState(false);
  // A second press may come before the control has been drawn at rest.
  const isUnderWay = useRef(false);
  /** Answers whether it has been done. */
  const run = async (task: () => Promise<unknown>): Promise<boolean> => {
    if (isUnderWay.current) return false;
    isUnderWay.current = true;
    setBusy(true);
    try {
      await task();
      return true;
    } catch (error) {
      showErrorToast(error);
      return false;
    } finally {
      isUnderWay.current = false;
      setBusy(false);
    }
  };
  return { isBusy, run };
}
