import { useRef, useState } from 'react';
import { messageOf } from '#shared/errors';

/**
 * Whether a choice was kept: `value` is what was chosen while that is being saved, and what is
 * stored otherwise; `problem` says why the last choice was not kept. `change` answers whether it was.
 */
export function useKeptValue<Value>(
  stored: Value,
  save: (value: Value) => Promise<unknown>,
  describe: (error: unknown) => string = messageOf,
) {
  const [chosen, setChosen] = useState<{ value: Value }>();
  const [problem, setProblem] = useState<string>();
  const latest = useRef<object>(undefined);
  const change = async (value: Value): Promise<boolean> => {
    const choice = { value };
    latest.current = choice;
    setChosen(choice);
    setProblem(undefined);
    const failure = await save(value).then(() => undefined, describe);
    // A newer choice tells for itself.
    if (latest.current === choice) {
      setChosen(undefined);
      setProblem(failure);
    }
    return failure === undefined;
  };
  return { value: chosen ? chosen.value : stored, isSaving: chosen !== undefined, problem, change };
}
