/*
 * Turns the named members of a page's message into the ordered argument list of the host call
 * behind its channel. `createPageCalls` picks the reader by channel, once `isPageApi` has accepted
 * it, and hands the list on as `args` of the dispatched call. The table's type demands an entry
 * for each API open to pages, so a new one without a reader does not compile. Readers hold no
 * state and check no permission; they only shape values.
 */
import type { HostApiWith } from '#shared/plugins';
import { type JsonRecord, optionalText, stringOf } from '#shared/values';

/** Pages name what they send; the calls behind their channels take it in order. */
type ReadArguments = (payload: JsonRecord) => unknown[];

/**
 * The fallback must be a text that is no number: "none" becomes NaN, while an empty text would
 * become 0 and pass for a real offset.
 */
const numberOf = (value: unknown) => Number(stringOf(value, 'none'));
const nothing: ReadArguments = () => [];
/**
 * Hands the payload on as a single argument. No member is read or converted here, so a wrong type
 * reaches the call unchanged.
 */
const whole: ReadArguments = (payload) => [payload];
/** Reads members of the payload as texts, by their names. */
const texts =
  (...names: string[]): ReadArguments =>
  (payload) =>
    names.map((name) => stringOf(payload[name]));

/** The named members that are no blank texts. */
const filled = (payload: JsonRecord, ...names: string[]) =>
  Object.fromEntries(
    names.map((name) => [name, stringOf(payload[name])]).filter(([, value]) => value !== ''),
  );

/**
 * The title stays outside `filled`, so that key is there for every payload, while `body` is a key
 * only if its text is not empty.
 */
const notification: ReadArguments = (payload) => [
  { title: stringOf(payload.title, 'Plugin'), ...filled(payload, 'body') },
];
/**
 * Goes last in the lists of `fs.stat` and `fs.readRange`, so a new argument must not slip in
 * before it.
 */
const grantOf = ({ grantId }: JsonRecord) => optionalText(grantId);

/** Turns the payload of each page channel into the arguments of its call. */
export const PAGE_ARGUMENTS: Readonly<Record<HostApiWith<'pages'>, ReadArguments>> = {
  'ui.showToast': ({ message, level }) => [stringOf(message), level],
  'ui.notify': notification,
  'ui.getNotificationPermission': nothing,
  'ui.requestNotificationPermission': nothing,
  'ui.showNativeNotification': notification,
  'ui.closePanel': nothing,

  'fs.readText': texts('path'),
  'fs.stat': (payload) => [stringOf(payload.path), grantOf(payload)],
  'fs.readRange': (payload) => [
    stringOf(payload.path),
    numberOf(payload.byteOffset),
    numberOf(payload.length),
    grantOf(payload),
  ],
  'fs.readPreview': texts('path'),
  'fs.openDefault': texts('path'),
  'fs.reveal': texts('path'),
  'fs.writeText': texts('path', 'content'),
  'fs.glob': ({ pattern }) => [stringOf(pattern, '*')],
  'fs.list': texts('path'),
  'fs.requestDirectory': nothing,

  'clipboard.readText': nothing,
  'clipboard.writeText': texts('text'),
  'clipboard.getHistory': nothing,
  'shell.openExternal': texts('url'),
  'net.fetch': (payload) => {
    // `headers` are passed on as they came, without conversion.
    const { url, headers, timeoutMs } = payload;
    // This is either `false` or an object, and spreading `false` adds nothing. So 500 gives `{
    // timeoutMs: 500 }`, while the text "500" leaves the key out.
    const limit = typeof timeoutMs === 'number' && { timeoutMs };
    return [{ url: stringOf(url), headers, ...filled(payload, 'method', 'body'), ...limit }];
  },

  'plugin.getSettings': nothing,
  'app.getAppearance': nothing,
  'app.setTheme': texts('themeId'),
  'themes.upsert': ({ id, label, base, css }) => [
    {
      id: stringOf(id),
      label: stringOf(label),
      base: base === 'light' ? base : 'dark',
      css: stringOf(css),
    },
  ],
  'themes.remove': ({ themeId, id }) => [stringOf(themeId, stringOf(id))],
  'themes.list': nothing,
  'themes.setVariables': ({ themeId, values = {} }) => [stringOf(themeId), values],
  'workspace.get': nothing,
  'models.list': nothing,

  'browser.navigate': whole,
  'browser.action': whole,
  'browser.setBounds': whole,
  'browser.setVisible': whole,
  'browser.getState': whole,
  'browser.openExternal': whole,
  'browser.snapshot': whole,
  'browser.screenshot': whole,
  'browser.click': whole,
  'browser.fill': whole,
  'browser.evaluate': whole,
  'browser.console': whole,
  'browser.cdp': whole,
};
