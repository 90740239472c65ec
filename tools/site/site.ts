import type { Files } from '../build/files.ts';
import type { Pages } from '../build/pages.ts';
import { readApk } from './facts.ts';
import { llmsText, ROBOTS, securityText, sitemap } from './listings.ts';
import { PAGES } from './pages.ts';
import { documentOf } from './template.ts';

/**
 * The public website: what a shopkeeper reads before the first sign-in, and the help. The build writes it.
 *
 * To add a page:
 * 1. Write it in `pages/NAME.ts`: a `Page` with its title, its description and its `body`. Take what `parts.ts` has, such as
 *    `section`, `cards`, `steps` and `questions`; texts are plain markup. A guide is a `Guide` in `guides/SLUG.ts`;
 *    it names buttons as `names.ts` says.
 * 2. Put it into the table in `pages.ts`. Menus, sitemap, alternate links and the lists for search engines follow from there.
 * 3. Look at it: `npm start`, at 360 and 1440 pixels, light and dark. A test follows every link.
 *
 * Pages are whole without scripts and name nothing from elsewhere. Say only what the application does today. What an operator
 * alone knows comes from the settings (`facts.ts`), and a page reads well without it. Pictures: `npm run screens`.
 */
export function writeSite(): { pages: Pages; files: Files } {
  const apk = readApk();
  const pages: Pages = new Map(PAGES.map((page) => [fileOf(page.path), documentOf(page, apk)]));
  const files: Files = new Map(
    Object.entries({
      'sitemap.xml': sitemap(),
      'robots.txt': ROBOTS,
      'llms.txt': llmsText(apk),
      '.well-known/security.txt': securityText(),
    }).map(([path, text]) => [path, Buffer.from(text)]),
  );
  return { pages, files };
}

/** The server gives `home.html` for the root; `index.html` is where the phone application begins. */
const fileOf = (path: string) => (path === '/' ? 'home.html' : path.slice(1));
