import type { ConfigSyncApproval, ConfigSyncCategory, ConfigSyncHindrance } from '#shared/host';
import { cutText } from '#shared/values';
import type { Members } from '../record.ts';

/**
 * All that a category may say about one of its things on this device. The ledger alone decides what
 * that means for others.
 */
export type Standing =
  /**
   * It can be compared with its record. Members that are `withheld` are here, too, but can't be: each
   * side keeps its own. `from` names the folder, if that is its place.
   */
  | {
      is: 'here';
      members: Members;
      withheld?: Readonly<Record<string, ConfigSyncHindrance>>;
      from?: string | undefined;
    }
  /**
   * Its place can be read, and is empty. Or it `isTaken` by another thing, as this system takes both
   * names for one: the thing can't be here before the other one is gone.
   */
  | { is: 'missing'; from?: string; isTaken?: true }
  /** The program itself had to take it away, and nobody has deleted it: it comes again. */
  | { is: 'dropped' }
  /** Its place can't be read now, or it has been taken elsewhere on this device. */
  | { is: 'away' }
  /** Something is in its place that can't be compared with the record. */
  | { is: 'closed'; why: Hindrance };

/** Why a thing does not travel. The device's "own" ones are not meant to. */
export type Hindrance = ConfigSyncHindrance | 'own';

export const MISSING: Standing = { is: 'missing' };
export const DROPPED: Standing = { is: 'dropped' };
export const AWAY: Standing = { is: 'away' };
export const OWN: Standing = { is: 'closed', why: 'own' };
export const UNREADABLE: Standing = { is: 'closed', why: 'unreadable' };

/** The standing of something that is either found whole or not there. */
export const found = (members: Members | undefined, from?: string): Standing =>
  members ? { is: 'here', members, ...(from && { from }) } : MISSING;

/** The members of a thing as its record has them in force here. Some of them only it can tell. */
export type Known = (key: string) => Members | undefined;

interface CommonThings {
  /**
   * Says what a thing belongs to that is not here: a project without a folder, or something else that
   * is still to come. Without it, the thing can't be here either.
   */
  lacks(key: string, members: Members): { project?: string } | undefined;
  /** The thing lies in its place again, whoever has put it there. */
  returned?(key: string): void;
  /** Names the record of what a thing belongs to and goes with, once nobody wants it back. */
  owner?(key: string): string;
  /** The members of its owner that say that there is such a thing. */
  namedBy?(key: string): readonly string[];
  /**
   * Names the folder where the things lie, so that another one in its place has another name. Nothing
   * while it can't be read.
   */
  place?(): string | undefined;
  /** Whether the newest of simultaneous changes to a member counts. Else the user is asked. */
  mayYield?(member: string): boolean;
  /**
   * The members that could do harm with what they would become. They wait until the user allows
   * them. `now` is absent for something that is new here.
   */
  guarded?(wanted: Members, now: Members | undefined, key: string): readonly string[];
  /** Whether it is of little use without secrets, which go by themselves. */
  needsSecrets?(values: Members): boolean;
  /** Names a thing together with all that would come into force, whatever the user's language. */
  label(key: string, values: Members): string;
  /** What pages tell of a thing in the user's language, beside its label. */
  facts?(key: string, values: Members): Pick<ConfigSyncApproval, 'setting' | 'task'>;
  /**
   * Puts the projects of a thing's scope in force that have their folder only now. The store keeps
   * them, so that this can be done together with other changes there.
   */
  rescope?(key: string, members: Members): void;
}

/** Things in the store. All that is done with them is done at once, within a transaction. */
export interface StoredThings extends CommonThings {
  isStored: true;
  /** All that is here, by its key. Asked for one after the other. */
  read(known: Known): Iterable<[key: string, standing: Standing]>;
  look(key: string, known: Known): Standing;
  /**
   * Puts all members in force, or takes the thing away. Checks them as if the user had typed them.
   * Leaves alone what `now` does not name.
   */
  write(key: string, wanted: Members | undefined, now: Standing): void;
}

/** Things that lie elsewhere, such as in files. */
export interface FiledThings extends CommonThings {
  isStored?: false;
  read(known: Known): Promise<Iterable<[key: string, standing: Standing]>>;
  look(key: string, known: Known): Promise<Standing>;
  write(key: string, wanted: Members | undefined, now: Standing): Promise<void>;
}

/** The things that one category shares. */
export type Things = StoredThings | FiledThings;

export type AllThings = Record<ConfigSyncCategory, Things>;

/** Names a thing that has no name by the beginning of what it says. */
export const beginningOf = (text: string): string =>
  cutText(text.trim().split('\n', 1)[0] ?? '', 80);
