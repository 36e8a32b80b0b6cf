import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { build } from 'esbuild';
import x11 from 'x11';

/** An X server without a screen, for one test file. Programs find it by `DISPLAY`. */
export async function startXServer() {
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '640x480x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const [number] = await once(server.stdio[3] as NodeJS.ReadableStream, 'data');
  process.env.DISPLAY = `:${String(number).trim()}`;
  const { client } = await new Promise<import('x11').XDisplay>((resolve, reject) => {
    x11.createClient((error, display) => (error ? reject(error) : resolve(display)));
  });
  return { client, stop: () => server.kill() };
}

/** The thread that talks to the server, as the build makes it. */
export async function buildDisplayWorker(outfile: string): Promise<void> {
  await build({
    entryPoints: ['src/platform/chromium/system/x11/worker.ts'],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'esm',
    target: 'node26',
    banner: {
      js: "import { createRequire as $c } from 'node:module'; const require = $c(import.meta.url);",
    },
  });
}
