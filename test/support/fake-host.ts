import { type Backends, createBackends, type SidecarClient } from '#main/core';
import { CodedError } from '#shared/errors';
import type { HostClient, HostMethods } from '#shared/host';

type Answers = {
  [Name in keyof HostMethods]?:
    | ReturnType<HostMethods[Name]>
    | ((params: Parameters<HostMethods[Name]>[0]) => unknown);
};

export interface FakeHost extends HostClient {
  /** Every call that was made, in order. */
  calls: [method: string, params: unknown][];
  answers: Answers;
}

/** Host-core with an answer, or a function that makes one, for each method that a test needs. */
export function createFakeHost(answers: Answers): FakeHost {
  const calls: FakeHost['calls'] = [];
  const call = async (method: keyof HostMethods, params?: unknown) => {
    calls.push([method, params]);
    const answer = answers[method];
    if (answer === undefined) throw new CodedError('METHOD_NOT_FOUND', `no answer for ${method}`);
    return typeof answer === 'function' ? answer(params as never) : answer;
  };
  return { isAvailable: () => true, call: call as HostClient['call'], calls, answers };
}

/** The back ends with these clients, asked for at each use. */
export function fakeBackends(
  getHost: () => HostClient | null,
  getSidecar: () => unknown = () => null,
): Backends {
  return createBackends({
    get host() {
      return getHost();
    },
    get sidecar() {
      return getSidecar() as SidecarClient | null;
    },
  });
}
