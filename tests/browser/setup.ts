import { mkdtemp, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { chromium } from 'playwright-core';
import type { TestProject } from 'vitest/node';
import { build } from '../../tools/build.ts';
import { chromiumPath } from '../../tools/chromium.ts';

declare module 'vitest' {
  interface ProvidedContext {
    /** Where the one Chromium of this run listens. */
    chromium: string;
    /** The pages as they are built for everybody. */
    webRoot: string;
  }
}

/** One build and one Chromium for the whole run, however many files and workers take part. */
export default async function setup(project: TestProject) {
  // Another run that starts meanwhile must not take the pages away from this one.
  const outDir = await mkdtemp(join(tmpdir(), 'zarlen-pages-'));
  const [executablePath] = await Promise.all([chromiumPath(), build({ outDir })]);
  // The built server finds its packages there: the bench lets it read in threads of its own.
  await symlink(resolve('node_modules'), join(outDir, 'node_modules'));
  const args = [
    '--disable-quic',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    // The device book's SQLite is compiled fast, not for speed: no test's book lives long enough to win that back.
    ...(project.name === 'bench' ? [] : ['--js-flags=--no-wasm-tier-up --no-wasm-dynamic-tiering']),
  ];
  const browser = await chromium.launchServer({ executablePath, args });
  project.provide('chromium', browser.wsEndpoint());
  project.provide('webRoot', `${outDir}/public`);
  return async () => {
    await browser.close();
    await rm(outDir, { recursive: true });
  };
}
