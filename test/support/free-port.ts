import { createServer } from 'node:net';

const FIRST = 12_000;
const COUNT = 20_000;

/**
 * A port for a program that has to be told one, or that comes back to its own after a while. Systems
 * give none of these to whoever asks for any, so nobody takes it in the meantime.
 */
export async function freePort(): Promise<number> {
  const port = FIRST + Math.floor(Math.random() * COUNT);
  const isFree = await new Promise<boolean>((resolve) => {
    const server = createServer().once('error', () => resolve(false));
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(true)));
  });
  return isFree ? port : freePort();
}
