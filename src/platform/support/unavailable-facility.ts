import { Unavailable } from '../contract/unavailable.ts';

/** Stands for a facility that this system lacks: whatever is called on it throws. */
export function unavailable<Facility extends object>(name: string): Facility {
  const refuse = () => {
    throw new Unavailable(name);
  };
  return new Proxy({} as Facility, { get: () => refuse });
}
