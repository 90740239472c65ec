import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { startServer } from './start.ts';
import { StartError } from './store/data-folder.ts';

/** The built server as a program: settings in, one address out. */
const { ZARLEN_PORT, ZARLEN_DATA, ZARLEN_PHONE_ORIGINS = '' } = process.env;

try {
  const server = await startServer({
    dataDir: resolve(ZARLEN_DATA || 'data'),
    webRoot: fileURLToPath(new URL('../public/', import.meta.url)),
    port: Number(ZARLEN_PORT || 4180),
    phoneOrigins: ZARLEN_PHONE_ORIGINS.split(',').filter(Boolean),
  });
  console.log(`Zarlen runs at ${server.url}/app.html`);
  for (const signal of ['SIGINT', 'SIGTERM'] as const) {
    process.once(signal, () => void server.close().then(() => process.exit(0)));
  }
} catch (error) {
  if (!(error instanceof StartError)) throw error;
  console.error(error.message);
  process.exitCode = 1;
}
