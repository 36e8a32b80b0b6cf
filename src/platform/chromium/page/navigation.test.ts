import { expect, it } from 'vitest';
import type { ProtocolSession } from '../browser/connection.ts';
import { BLANK_PAGE } from './files.ts';
import { PageNavigation } from './navigation.ts';

const FIRST = 'https://first.example/';

/** The page of a window that has opened at an address. `tell` is what the browser says of it. */
function openedAt(address: string, navigation = new PageNavigation()) {
  const listeners = new Map<string, (params: unknown) => void>();
  const protocol = {
    on: (method: string, listener: never) => listeners.set(method, listener),
    post() {},
    send: async () => ({ loaderId: FIRST }),
  } as unknown as ProtocolSession;
  navigation.listen(protocol, 'main', address);
  navigation.begin(protocol);
  return {
    navigation,
    tell: (event: string, params: object) => listeners.get(`Page.${event}`)?.(params),
  };
}

it('lets the first page of a window load that opened empty', async () => {
  const { navigation, tell } = openedAt(BLANK_PAGE);
  const arrive = (url: string) =>
    tell('frameNavigated', { frame: { id: 'main', url, loaderId: url } });
  const refused: string[] = [];
  navigation.willNavigate.event((event) => {
    refused.push(event.url);
    event.refuse();
  });
  void navigation.load(FIRST);
  await Promise.resolve();
  await Promise.resolve();
  arrive(BLANK_PAGE);
  expect(navigation.allowsDocument(FIRST, 'main')).toBe(true);
  arrive(FIRST);
  expect(navigation.allowsDocument('https://other.example/', 'main')).toBe(false);
  expect(refused).toEqual(['https://other.example/']);
});

it('knows a document that was there before the browser told of any', async () => {
  const navigation = new PageNavigation();
  const loading = navigation.load(FIRST);
  const { tell } = openedAt(FIRST, navigation);
  tell('lifecycleEvent', { frameId: 'main', name: 'load', loaderId: '1' });
  expect(navigation.url).toBe(FIRST);
  await loading;
});
