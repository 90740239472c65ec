import { readFile } from 'node:fs/promises';
import type { Plugin } from 'esbuild';
import { writeOutChoices } from './selectors.ts';
import { writeOutSides } from './sides.ts';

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
        return { contents: writeOutSides(writeOutChoices(writeOutWidths(sheet, await widths))), loader: 'css' };
      } catch (error) {
        return { errors: [{ text: String(error), location: { file: path } }] };
      }
    });
  },
};

export const widthsIn = (sheet: string): ReadonlyMap<string, string> =>
  new Map(Array.from(sheet.matchAll(NAMES), ([, name = '', condition = '']) => [name, condition]));

/** Widths without a name are refused by the lint, before a build sees them. */
export const writeOutWidths = (sheet: string, widths: ReadonlyMap<string, string>): string =>
  sheet.replace(NAMES, '').replace(/@media[^{]+/g, (query) =>
    query.replace(/\((--[\w-]+)\)/g, (_, name) => {
      const condition = widths.get(name);
      if (!condition) throw new Error(`${NAMED_IN} names no width ${name}`);
      return condition;
    }),
  );
