// `node tools/imports.mjs` refuses every import that points to a folder further down in the house.
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** What each folder may import from: these and all that they may import from themselves. */
const MAY_IMPORT = {
  'packages/shared': [],
  'packages/accounting-core': ['packages/shared'],
  'packages/database': ['packages/accounting-core'],
  'packages/sync': ['packages/database'],
  'public/shared': ['packages/sync'],
  'public/platform': [],
  'public/local': ['public/shared', 'public/platform'],
  'public/core': ['public/local'],
  'public/services': ['public/core'],
  'public/components': ['public/services'],
  'public/modules': ['public/components'],
  server: ['public/shared'],
};

/** How a page reads an answer is a type to whoever tells it on the server, and gone when it runs. */
const TYPES = /^import type [^;]+;$/gm;

const SPECIFIER = /\b(?:from|import)\s*\(?\s*'(\.{1,2}\/[^']+\.ts)'/g;

const folderOf = (path) =>
  Object.keys(MAY_IMPORT).find((folder) => path === `${folder}.ts` || path.startsWith(`${folder}/`));
const reach = (folder) => [folder, ...MAY_IMPORT[folder].flatMap(reach)];

const filesOf = (folder) =>
  readdirSync(folder, { recursive: true })
    .filter((name) => name.endsWith('.ts'))
    .map((name) => join(folder, name));

const refused = ['packages', 'public', 'server'].flatMap(filesOf).flatMap((file) => {
  const folder = folderOf(file);
  // What stands beside the folders, such as the start, ties them together.
  if (!folder) return [];
  const allowed = new Set(reach(folder));
  const source = readFileSync(file, 'utf8');
  const imports = folder === 'server' ? source.replace(TYPES, '') : source;
  const targets = [...imports.matchAll(SPECIFIER)].map(([, path]) => join(dirname(file), path));
  return targets.filter((target) => !allowed.has(folderOf(target))).map((target) => `${file} imports ${target}`);
});

if (refused.length > 0) {
  console.error(`${refused.join('\n')}\nWhat each folder may import from stands in tools/imports.mjs.`);
  process.exit(1);
}
