// `node tools/map.mjs` refuses a file or folder that ARCHITECTURE.md names and that isn't there.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

const MAP = 'ARCHITECTURE.md';

/**
 * Each path begins with a slash, so that a name is compared from the start of a folder or file
 * name. The folders are read from the current directory, which has to be the root of the project.
 */
const there = ['packages', 'public', 'server', 'tests', 'texts', 'tools'].flatMap((folder) => [
  `/${folder}`,
  ...readdirSync(folder, { recursive: true }).map((name) => `/${join(folder, name)}`),
]);

/**
 * A quoted word counts as a path if it holds a slash or ends in one of these extensions:
 * `names.ts` is checked, `PlainError` is not.
 */
const isPath = (name) => /^\w[\w./-]*$/.test(name) && /\/|\.(ts|css|mjs|sh|service)$/.test(name);

/**
 * The pattern leaves one slash at the end out of the name, so `tools/site/` is looked up as
 * `tools/site`.
 */
const named = [...readFileSync(MAP, 'utf8').matchAll(/`([^`]+?)\/?`/g)].map(([, name]) => name).filter(isPath);
/**
 * The end of a path is enough: `guides.ts` is found through `/tools/site/guides.ts`, but
 * `uides.ts` is not, because of the slash before the name.
 */
const missing = [...new Set(named)].filter((name) => !there.some((path) => path.endsWith(`/${name}`)));

if (missing.length > 0) {
  console.error(`${MAP} names what isn't there: ${missing.join(', ')}`);
  process.exit(1);
}
