import { createHash } from 'node:crypto';
import { mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';

/** Path below a folder, with slashes → content. */
export type Files = Map<string, Uint8Array>;

/** The files of a folder that match, as paths below it, in a fixed order. A folder that isn't there holds none. */
export async function list(folder: string, matching = /./): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch((error) => {
    if (error.code === 'ENOENT') return [];
    throw error;
  });
  return entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => relative(folder, join(parentPath, name)).replaceAll(sep, '/'))
    .filter((path) => matching.test(path))
    .sort();
}

export interface Tree {
  readonly folder: string;
  readonly files: Files;
  /** Which other files stay. */
  readonly keeps?: (path: string) => boolean;
}

/**
 * Makes folders hold these files, one after the other, and says of each whether that changed anything. All that is new is written
 * before the first of the old files goes: on a full disk they stay as they are.
 */
export async function writeTrees(...trees: readonly Tree[]): Promise<boolean[]> {
  const written: string[] = [];
  const beside = (target: string) => `${target}.new`;
  try {
    for (const { folder, files } of trees) {
      for (const [path, content] of files) {
        const target = join(folder, path);
        const present = await readFile(target).catch(() => undefined);
        if (present?.equals(content)) continue;
        await mkdir(dirname(target), { recursive: true });
        written.push(target);
        await writeFile(beside(target), content);
      }
    }
  } catch (error) {
    for (const target of written) await rm(beside(target), { force: true });
    throw error;
  }
  const changed: boolean[] = [];
  for (const { folder, files, keeps } of trees) {
    const own = written.filter((target) => files.has(relative(folder, target).replaceAll(sep, '/')));
    for (const target of own) await rename(beside(target), target);
    const others = (await list(folder)).filter((path) => !files.has(path) && !keeps?.(path));
    for (const path of others) await rm(join(folder, path));
    changed.push(own.length + others.length > 0);
  }
  return changed;
}

/** Twelve letters and digits that change with any name or content. */
export function digest(files: Iterable<[string, Uint8Array | string]>) {
  const hash = createHash('sha256');
  for (const [path, content] of files) hash.update(`${path}\0${content.length}\0`).update(content);
  return hash.digest('hex').slice(0, 12);
}
