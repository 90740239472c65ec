/*
 * Calls `writeSite` once, parses each page into a document of its own, and lets the tests query
 * these shared documents. `all` runs a selector over them and keeps the path beside each element,
 * so that a failure names its page. Most checks collect offenders and expect an empty list. The
 * tests just read, so their order doesn't matter.
 */
import { existsSync } from 'node:fs';
import { Window } from 'happy-dom';
import { expect, test } from 'vitest';
import { BUSINESS_FEATURES } from '../../public/shared/business-capabilities.ts';
import { withFacts } from '../../server/http/site-facts.ts';
import { writeSite } from '../../tools/site/site.ts';
import { readTable } from '../../tools/texts/table.ts';

const site = writeSite();
const facts = { site: 'https://zarlen.example' };
const documents = new Map(
  [...site.pages].map(([path, html]) => {
    const { document } = new Window();
    document.write(withFacts(html, facts));
    // Keys are paths as a URL has them, so that `pathname` finds the page of a link.
    return [path === 'home.html' ? '/' : `/${path}`, document];
  }),
);
const all = (selector: string) =>
  [...documents].flatMap(([path, document]) => [...document.querySelectorAll(selector)].map((one) => ({ path, one })));

test('every link of the website leads somewhere', () => {
  const lost = all('a[href], link[href], img[src], source[srcset]').flatMap(({ path, one }) => {
    // The first attribute that is filled counts. A `srcset` is read as one address: with a
    // descriptor such as `2x` behind it, no file would be found.
    const named = ['href', 'src', 'srcset'].map((name) => one.getAttribute(name)).find(Boolean) ?? '';
    const { origin, pathname, hash, protocol } = new URL(named, `https://zarlen.example${path}`);
    if (protocol === 'mailto:') return [];
    const page = documents.get(pathname);
    // On a page of the site, a fragment has to be an id there. `/app.html` is let through by its
    // name, because `writeSite` doesn't make it.
    const isThere =
      page && hash
        ? page.getElementById(hash.slice(1))
        : page || site.files.has(pathname.slice(1)) || pathname === '/app.html' || existsSync(`public${pathname}`);
    // A link to another origin counts as lost too, even if it works.
    return origin === 'https://zarlen.example' && isThere ? [] : [`${path} → ${named}`];
  });
  expect(lost).toEqual([]);
});

test('help and guides call buttons by the names that stand on them', () => {
  const rows = readTable().flatMap((area) => area.rows);
  const shown = { en: new Set(rows.map(({ english }) => english)), ur: new Set(rows.map(({ texts }) => texts.ur)) };
  const named = all('.named');
  const unknown = named.filter(({ path, one }) => !shown[path.includes('/ur/') ? 'ur' : 'en'].has(one.textContent));
  // Without this, the next line would also pass if no element had the class any more.
  expect(named.length).toBeGreaterThan(100);
  expect(unknown.map(({ path, one }) => `${path}: ${one.textContent}`)).toEqual([]);
});

test('pages keep what they promise to browsers and to readers', () => {
  const ids = [...documents].flatMap(([path, document]) => {
    const known = [...document.querySelectorAll('[id]')].map(({ id }) => id);
    // `indexOf` gives the first place, so each later one is reported: a, b, a names a once.
    return known.filter((id, at) => known.indexOf(id) !== at).map((id) => `${path} has ${id} twice`);
  });
  expect(ids).toEqual([]);
  expect(all('[style], style, script:not([src]), [onclick]')).toEqual([]);
  expect(all('img:not([width][height][alt])')).toEqual([]);
  // One path for each heading: a page without `h1` and a page with two both break the equality.
  expect(all('h1').map(({ path }) => path)).toEqual([...documents.keys()]);
  for (const [path, document] of documents) {
    const twin = document.querySelector(`link[hreflang="${document.documentElement.lang === 'ur' ? 'en' : 'ur'}"]`);
    const back = twin && documents.get(new URL(twin.getAttribute('href') ?? '').pathname);
    // The twin must be a page of the site and link back; a page that names no twin passes.
    if (twin) expect(back?.querySelector(`link[rel="alternate"][href$="${path}"]`), path).toBeTruthy();
  }
});

test('search engines get the pages that are for them, and visitors all that the application can do', () => {
  const sitemap = withFacts(Buffer.from(site.files.get('sitemap.xml') ?? '').toString(), facts);
  const listed = Array.from(sitemap.matchAll(/<loc>https:\/\/zarlen\.example(.+?)<\/loc>/g), ([, path = '']) => path);
  expect(listed).toHaveLength(25);
  expect(listed.filter((path) => !documents.has(path))).toEqual(['/app.html']);
  const features = documents.get('/features.html');
  const texts = [...(features?.querySelectorAll('.cap') ?? [])].map(({ textContent = '' }) =>
    textContent.toLowerCase(),
  );
  // Two stand in the catalogue and can't be used yet.
  expect(texts).toHaveLength(BUSINESS_FEATURES.length - 2);
  // The filter of the page searches these texts.
  expect(texts.filter((text) => text.includes('included'))).toHaveLength(33);
  expect(texts.filter((text) => text.includes('stock') && text.includes('transfers'))).toHaveLength(1);
});
