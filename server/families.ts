import { readdir } from 'node:fs/promises';
import type { Family } from './http/route.ts';

/**
 * Every file in `routes`, beside this one, and in its rooms is a family. The build writes their names in here, so that they lie in one
 * file with the rest: from hundreds, a clerk would take half as long again to start.
 */
export async function readFamilies(): Promise<Family[]> {
  const folder = new URL('./routes/', import.meta.url);
  const files = (await readdir(folder, { recursive: true })).filter((name) => name.endsWith('.ts')).sort();
  return Promise.all(files.map((name) => import(/* @vite-ignore */ new URL(name, folder).href) as Promise<Family>));
}
