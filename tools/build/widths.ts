import { readFile } from 'node:fs/promises';
import type { Plugin } from 'esbuild';

const NAMED_IN = 'public/styles/app.css';
const NAMES = /@custom-media (--[\w-]+) (.+);/g;

/** Writes out the widths that app.css names, which browsers don't know by name yet. */
export const namedWidths: Plugin = {
  name: 'named-widths',
  setup(build) {
    const widths = readFile(NAMED_IN, 'utf8').then(widthsIn);
    build.onLoad({ filter: /\.css$/ }, async ({ path }) => {
      const sheet = await readFile(path, 'utf8');
      try {
        return { contents: writeOutWidths(sheet, await widths), loader: 'css' };
      } catch (error) {
        return { errors: [{ text: String(error), location: { file: path } }] };
      }
    });
  },
};

export const widthsIn = (sheet: string): ReadonlyMap<string, string> =>
  new Map(Array.from(sheet.matchAll(NAMES), ([, name = '', condition = '']) => [name, condition]));

/** Refuses a width without a name: there would soon be as many as sheets, and a page would change at each of them. */
export function writeOutWidths(sheet: string, widths: ReadonlyMap<string, string>): string {
  return sheet.replace(NAMES, '').replace(/@media[^{]+/g, (query) => {
    if (/\bwidth\b/.test(query))
      throw new Error(`${query.trim()} has a width of its own; ${NAMED_IN} names those to ask for`);
    return query.replace(/\((--[\w-]+)\)/g, (_, name) => {
      const condition = widths.get(name);
      if (!condition) throw new Error(`${NAMED_IN} names no width ${name}`);
      return condition;
    });
  });
}
