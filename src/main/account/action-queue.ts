import type { AccountSessionClient } from './contract.ts';
import type { HostAccountVault } from './vault/vault.ts';

/**
 * Runs an action when all earlier ones have ended. One that was asked for under an earlier session
 * fails with "session_changed". What an action has changed is stored when its result comes.
 */
export type RunAction = <Result>(action: () => Result | Promise<Result>) => Promise<Result>;

export function createActionQueue(http: AccountSessionClient, vault: HostAccountVault): RunAction {
  let last: Promise<unknown> = Promise.resolve();
  return (action) => {
    const { epoch } = http;
    const run = async () => {
      http.assertEpoch(epoch);
      await vault.flush();
      try {
        return await action();
      } finally {
        await vault.flush();
      }
    };
    const result = last.then(run);
    last = result.catch(() => {});
    return result;
  };
}
