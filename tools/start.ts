import { resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { stop } from 'esbuild';
import { build } from './build.ts';

/** Builds, which takes less time than finding out whether it must, and becomes the book server. */
export default async function main() {
  await build();
  await stop();
  await import(pathToFileURL(resolve('dist/server/main.js')).href);
}
