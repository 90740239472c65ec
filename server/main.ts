import { fork } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { openDoor } from './door/door.ts';
import { readSiteFacts } from './http/site-facts.ts';
import { DATA_FOLDER, PHONE_ORIGINS, sayWhatCanBeSaid } from './settings.ts';
import { StartError } from './store/data-folder.ts';

/** The built server as a program: settings in, one address out. */
sayWhatCanBeSaid();
try {
  const server = await openDoor({
    dataDir: DATA_FOLDER,
    phoneOrigins: PHONE_ORIGINS,
    webRoot: fileURLToPath(new URL('../public/', import.meta.url)),
    port: Number(process.env.ZARLEN_PORT || 4180),
    site: readSiteFacts(process.env),
    startClerk: (name) => fork(fileURLToPath(new URL('./clerk.js', import.meta.url)), [name]),
  });
  console.log(`Zarlen runs at ${server.url}/app.html`);
  for (const end of ['SIGINT', 'SIGTERM'] as const) {
    process.on(end, () => server.close().finally(() => process.exit(0)));
  }
  // A fault in one request is no reason to keep all others waiting.
  process.on('uncaughtException', (error) => console.error(error));
} catch (error) {
  if (!(error instanceof StartError)) throw error;
  console.error(error.message);
  process.exit(1);
}
