import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { keepRunning } from './keeper.ts';
import { startServer } from './start.ts';
import { StartError } from './store/data-folder.ts';

/** The built server as a program: settings in, one address out. */
const SERVE = 'serve';

// What is said may go to a file on a full disk; the books can still be read then.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});

if (process.argv[2] === SERVE) await serve();
else keepRunning(fileURLToPath(import.meta.url), SERVE);

async function serve() {
  const { ZARLEN_PORT, ZARLEN_DATA, ZARLEN_PHONE_ORIGINS = '' } = process.env;
  try {
    const server = await startServer({
      dataDir: resolve(ZARLEN_DATA || 'data'),
      webRoot: fileURLToPath(new URL('../public/', import.meta.url)),
      port: Number(ZARLEN_PORT || 4180),
      phoneOrigins: ZARLEN_PHONE_ORIGINS.split(',').filter(Boolean),
    });
    const stop = () => void server.close().then(() => process.exit(0));
    // Asked to stop, or left alone, while it was starting.
    if (!process.connected) return stop();
    process.send?.(new URL(server.url).port);
    console.log(`Zarlen runs at ${server.url}/app.html`);
    // The first when the process that watches over this one is asked to stop, or is gone.
    for (const end of ['disconnect', 'SIGINT', 'SIGTERM'] as const) process.once(end, stop);
  } catch (error) {
    if (!(error instanceof StartError)) throw error;
    console.error(error.message);
    process.exit(1);
  }
}
