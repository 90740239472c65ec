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
  const [executablePath, { outDir }] = await Promise.all([chromiumPath(), build({ outDir: 'dist/tests' })]);
  const args = ['--disable-quic', '--disable-background-networking', '--disable-component-update', '--disable-sync'];
  const browser = await chromium.launchServer({ executablePath, args });
  project.provide('chromium', browser.wsEndpoint());
  project.provide('webRoot', `${outDir}/public`);
  return () => browser.close();
}
