/*
 * Plays browser events into `PageNavigation` through a fake session, to check which documents the
 * main frame may load while a new window's blank page and a first `load` overlap.
 */
import { expect, it } from 'vitest';
import type { ProtocolSession } from '../browser/connection.ts';
import { BLANK_PAGE } from './files.ts';
import { PageNavigation } from './navigation.ts';

it('lets the first page of a window load that opened empty', async () => {
  const listeners = new Map<string, (params: unknown) => void>();
  const arrive = (url: string) =>
    listeners.get('Page.frameNavigated')?.({ frame: { id: 'main', url, loaderId: url } });
  const navigation = new PageNavigation();
  const refused: string[] = [];
  navigation.willNavigate.event((event) => {
    refused.push(event.url);
    event.refuse();
  });
  const protocol = {
    on: (method: string, listener: never) => listeners.set(method, listener),
    post() {},
    send: async () => ({ loaderId: 'https://first.example/' }),
  } as unknown as ProtocolSession;
  navigation.listen(protocol, 'main', BLANK_PAGE);
  navigation.begin(protocol);
  void navigation.load('https://first.example/');
  // These two turns let `load` get past its wait for the protocol and send `Page.navigate`, before
  // the blank page arrives.
  await Promise.resolve();
  await Promise.resolve();
  arrive(BLANK_PAGE);
  expect(navigation.allowsDocument('https://first.example/', 'main')).toBe(true);
  // The wanted document uses up the exemption from `willNavigate`, so the next address is put to
  // the listener, which refuses it.
  arrive('https://first.example/');
  expect(navigation.allowsDocument('https://other.example/', 'main')).toBe(false);
  expect(refused).toEqual(['https://other.example/']);
});

it('leaves out the empty page of a new window where another is wanted', () => {
  const navigation = new PageNavigation();
  const protocol = { on() {}, post() {} } as unknown as ProtocolSession;
  navigation.listen(protocol, 'main', BLANK_PAGE);
  expect(navigation.allowsDocument(BLANK_PAGE, 'main')).toBe(true);
  // `begin` is never called, so this load stays pending; setting it synchronously is enough to
  // turn the blank page away.
  void navigation.load('https://first.example/');
  expect(navigation.allowsDocument(BLANK_PAGE, 'main')).toBe(false);
  expect(navigation.allowsDocument('https://first.example/', 'main')).toBe(true);
});
