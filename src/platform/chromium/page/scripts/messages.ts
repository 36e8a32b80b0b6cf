import type { KeyCombination } from '../../../contract/pages.ts';

/** The sides of a window that a pointer pulls at; none of them to move the whole window. */
export interface Grip {
  x: -1 | 0 | 1;
  y: -1 | 0 | 1;
}

/** Messages to the main process, as lists that begin with their kind. */
export type PageMessage =
  | ['hello']
  | ['request', id: number, channel: string, args: unknown[]]
  | ['send', channel: string, args: unknown[]]
  | PageNews;

/** The fate of a notification, as browsers call it. */
export type NoticeOutcome = 'show' | 'click' | 'close' | 'error';

/** Messages of a page about itself. */
export type PageNews =
  | ['notice', id: number, outcome: NoticeOutcome]
  | ['dark', prefersDark: boolean]
  | ['title', title: string]
  /** The screen of the page's window has changed, or is another one. */
  | ['screen']
  /** The user has pressed one of the reserved keys. */
  | ['key', key: KeyCombination]
  /** The document may not load something from this address. */
  | ['refused', address: string]
  /** The user has pressed something: what the page does next may be their wish. */
  | ['press']
  /** The user has asked for pictures of this host with this mark: "example.com#mark". */
  | ['pictures', host: string]
  /** Another window is wanted for the address. */
  | ['open', address: string]
  | WindowMessage;

/** Messages of a page about its window. */
export type WindowMessage =
  | ['focus', focused: boolean]
  | ['resize']
  /** The user can see the page again. */
  | ['appear']
  /** The pointer took hold of the window, at a point of the screen. */
  | ['grip', grip: Grip, x: number, y: number]
  | ['pull', x: number, y: number]
  | ['zoom']
  /** The user has pressed somewhere on the page. */
  | ['touch'];

/** Messages to the page. */
export type MessageToPage =
  | ['answer', id: number, value: unknown]
  | ['failure', id: number, message: string]
  | ['push', channel: string, payload: unknown]
  /** Shows a notification of the system. */
  | ['notify', id: number, title: string, body: string]
  | ['unnotify', id: number]
  /** Whether keys are asked about. */
  | ['keys', asked: boolean]
  /** Keys that the page never gets, as `keyName` writes them. */
  | ['reserved', names: string[]]
  /** Whether the window fills its screen. */
  | ['stretched', stretched: boolean];

/** The address at which a page asks about a key, and waits. Refused with the second status. */
export const KEY_PATH = '/.shell/key';
/**
 * The header whose secret proves that the question comes from out of reach of the page's own
 * scripts.
 */
export const SECRET_HEADER = 'x-shell-secret';
export const KEY_PASSES = 204;
export const KEY_IS_KEPT = 205;
