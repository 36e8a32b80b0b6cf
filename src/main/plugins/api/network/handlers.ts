import type { Dispatcher } from 'undici';
import type { Handlers } from '../handler.ts';
import { createPluginFetch } from './fetch.ts';
import { createPluginSockets } from './sockets.ts';

/** Calls that use the network. The dispatcher knows the way, and where none may lead. */
export const createNetworkHandlers = (dispatcher: Dispatcher): Handlers<'net'> => ({
  'net.fetch': createPluginFetch(dispatcher),
  ...createPluginSockets({ dispatcher }),
});
