import { createHash } from 'node:crypto';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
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

/** Makes a folder hold these files and no others but those to keep, and says whether that changed anything. */
export async function writeTree(folder: string, files: Files, keeps: (path: string) => boolean = () => false) {
  let changed = false;
  for (const [path, content] of files) {
    const target = join(folder, path);
    const present = await readFile(target).catch(() => undefined);
    if (present?.equals(content)) continue;
    await mkdir(dirname(target), { recursive: true });
    await writeFile(target, content);
    changed = true;
  }
  for (const path of await list(folder)) {
    if (files.has(path) || keeps(path)) continue;
    await rm(join(folder, path));
    changed = true;
  }
  return changed;
}

/** Twelve letters and digits that change with any name or content. */
export function digest(files: Iterable<[string, Uint8Array | string]>) {
  const hash = createHash('sha256');
  for (const [path, content] of files) hash.update(`${path}\0${content.length}\0`).update(content);
  return hash.digest('hex').slice(0, 12);
}
