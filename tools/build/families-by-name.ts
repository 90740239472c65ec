import type { Plugin } from 'esbuild';
import { list } from './files.ts';

/** Writes the names of the files in `server/routes` into `server/families.ts`, which otherwise looks for them at each start. */
export const familiesByName: Plugin = {
  name: 'families-by-name',
  setup(build) {
    build.onLoad({ filter: /\bserver.families\.ts$/ }, async () => {
      const files = await list('server', /^routes\/.+\.ts$/);
      const imports = files.map((path, at) => `import * as family${at} from './${path}';`);
      const names = files.map((_, at) => `family${at}`);
      return { contents: `${imports.join('\n')}\nexport const readFamilies = async () => [${names}];` };
    });
  },
};
