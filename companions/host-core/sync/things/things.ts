import type { ConfigSyncCategory } from '#shared/host';
import { cutText } from '#shared/values';
import type { Members } from '../record.ts';

interface CommonThings {
  /** Whether the newest of simultaneous changes to a member counts. Else the user is asked. */
  mayYield?(member: string): boolean;
  /**
   * The members that could do harm with what they would become. They wait until the user allows
   * them. `now` is absent for something that is new here.
   */
  guarded?(wanted: Members, now: Members | undefined, key: string): readonly string[];
  /**
   * Says that the thing can't be here yet: since a project has no folder here, or since something
   * else is still to come.
   */
  missing?(key: string, wanted: Members): { project?: string } | undefined;
  /** Whether it is of little use without secrets, which go by themselves. */
  needsSecrets?(values: Members): boolean;
  /** Names a thing together with all that would come into force, whatever the user's language. */
  label(key: string, values: Members): string;
  /**
   * Whether a thing that was not found is there all the same, but can't be read: a file that
   * somebody is writing, or a damaged row. Nobody has deleted it then.
   */
  isHidden?(key: string): boolean;
  /** The meaning of a thing that is no longer here: "deleted" everywhere, or just not here. */
  whenGone?: 'deleted' | 'emptied' | 'released';
}

/** Things in the store. All that is done with them is done at once, within a transaction. */
export interface StoredThings extends CommonThings {
  isStored: true;
  /** All that is here and may be shared, by its key. Asked for one after the other. */
  read(): Iterable<[key: string, members: Members]>;
  find(key: string): Members | undefined;
  /** Puts all members in force, or takes the thing away. Checks them as if the user had typed them. */
  write(key: string, wanted: Members | undefined, now: Members | undefined): void;
}

/** Things that lie elsewhere, such as in files. */
export interface FiledThings extends CommonThings {
  isStored?: false;
  read(): Promise<Map<string, Members>>;
  find(key: string): Promise<Members | undefined>;
  write(key: string, wanted: Members | undefined, now: Members | undefined): Promise<void>;
}

/** The things that one category shares. */
export type Things = StoredThings | FiledThings;

export type AllThings = Record<ConfigSyncCategory, Things>;

/** Names a thing that has no name by the beginning of what it says. */
export const beginningOf = (text: string): string =>
  cutText(text.trim().split('\n', 1)[0] ?? '', 80);
