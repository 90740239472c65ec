/*
 * Settles on a browser in a fixed order: the program set in the environment, then a match on
 * `PATH`, then, for root on Debian, a fresh install, after which `PATH` is searched again. Each
 * step runs only if those before it gave nothing, and a failure reaches the caller as a
 * `PlainError`.
 */
import { execFile } from 'node:child_process';
import { accessSync, constants, existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';
import { PlainError } from './plain-error.ts';

/** The shell without windows first: a page costs it a fifth of the work. */
const names = ['chromium-headless-shell', 'chromium', 'chromium-browser', 'google-chrome'];

/** The browser for the tests. On Debian, root gets it installed, with fonts that hold the Arabic script. */
export async function chromiumPath(): Promise<string> {
  const chosen = process.env.ZARLEN_CHROMIUM;
  if (chosen) {
    // A setting that can't be run ends the search instead of falling back to `PATH`.
    if (isExecutable(chosen)) return chosen;
    throw new PlainError(`ZARLEN_CHROMIUM names ${chosen}, which is no program.`);
  }
  const found = onPath();
  if (found) return found;
  if (process.getuid?.() === 0 && existsSync('/etc/debian_version')) {
    await installPackages('chromium-headless-shell', 'fonts-noto-core');
  }
  const installed = onPath();
  if (installed) return installed;
  throw new PlainError('The browser tests need Chromium: install it, or name the program in ZARLEN_CHROMIUM.');
}

function onPath() {
  const folders = (process.env.PATH ?? '').split(delimiter);
  // Names vary slowest, so preference beats folder order: with `/a:/b`,
  // `/b/chromium-headless-shell` wins over `/a/chromium`.
  return names.flatMap((name) => folders.map((folder) => join(folder, name))).find(isExecutable);
}

function isExecutable(path: string) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

async function installPackages(...packages: string[]) {
  console.log('Installing Chromium for the browser tests; this happens once.');
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  // Node ends a child whose output outgrows `maxBuffer`; 64 MiB leaves apt-get room beyond the
  // default of 1 MiB.
  const aptGet = (...args: string[]) => promisify(execFile)('apt-get', args, { env, maxBuffer: 2 ** 26 });
  try {
    await aptGet('update');
    await aptGet('install', '--yes', '--no-install-recommends', ...packages);
  } catch (error) {
    throw new PlainError(`Chromium could not be installed. ${error instanceof Error ? error.message : error}`);
  }
}
