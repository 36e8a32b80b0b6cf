import { Unavailable } from '../contract/unavailable.ts';

/**
 * Stands for a facility that this system lacks: whatever is called on it throws, but for what it
 * `has` all the same.
 */
export function unavailable<Facility extends object>(
  name: string,
  has: Partial<Facility> = {},
): Facility {
  const refuse = () => {
    throw new Unavailable(name);
  };
  return new Proxy(has as Facility, {
    get: (target, member) =>
      Object.hasOwn(target, member) ? target[member as keyof Facility] : refuse,
  });
}
