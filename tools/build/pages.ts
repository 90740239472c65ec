import { readFile } from 'node:fs/promises';
import { type Files, list } from './files.ts';

/** Web path → markup, still without the release. */
export type Pages = Map<string, string>;

/** What the two start pages, both made from `public/start-page.html`, don't share. */
const startPages = {
  'app.html': { delivery: 'web', apiBase: '', connectSrc: "'self'" },
  'index.html': { delivery: 'apk', ...phoneServer(process.env.ZARLEN_PHONE_SERVER) },
};

/** The phone's page comes with the application, so it names the server that it talks to; without one, its own. */
function phoneServer(address: string | undefined) {
  if (!address) return { apiBase: '', connectSrc: "'self'" };
  const { origin } = new URL(address);
  return { apiBase: origin, connectSrc: `'self' ${origin}` };
}

export async function readPages(): Promise<Pages> {
  const pages: Pages = new Map();
  for (const path of await list('public', /\.html$/)) {
    const html = await readFile(`public/${path}`, 'utf8');
    if (path !== 'start-page.html') pages.set(path, html);
    else for (const [page, values] of Object.entries(startPages)) pages.set(page, fill(html, values));
  }
  return pages;
}

function fill(template: string, values: Record<string, string>) {
  return template.replace(/\{\{(\w+)\}\}/g, (placeholder, name) => {
    const value = values[name];
    if (value === undefined) throw new Error(`The start page asks for ${placeholder}, which the build doesn't know`);
    return value;
  });
}

/** Scripts without a source: the server writes the first from the operator's settings, the build joins the second. */
const MADE = new Set(['site-config', 'units']);

/** The sources below `public` of the scripts that pages load. */
export function scriptsOf(pages: Pages) {
  const modules = new Set<string>();
  const classics = new Set<string>();
  for (const [tag, path] of [...pages.values()].join('').matchAll(/<script\b[^>]*\bsrc="\/([^"]+)\.js"[^>]*>/g)) {
    if (path && !MADE.has(path)) (tag.includes('type="module"') ? modules : classics).add(`${path}.ts`);
  }
  return { modules: [...modules], classics: [...classics] };
}

/** Leaves out what turned out empty in the build: a page would wait for it all the same. */
export function withoutEmpty(html: string, files: Files) {
  const tags = /^ *<(?:script|link)\b[^>]*\b(?:src|href)="\/([^"?]+\.(?:js|css))"[^>]*>(?:<\/script>)?\n/gm;
  return html.replace(tags, (tag, path) => {
    const file = files.get(path);
    const code =
      file &&
      Buffer.from(file)
        .toString()
        .replace(/\/\*[\s\S]*?\*\/|\/\/.*|\s/g, '');
    // What esbuild makes of a script without code.
    return code === '' || code === '"usestrict";(()=>{})();' ? '' : tag;
  });
}

/** Puts the release on every address of a script or style sheet of ours, so that a page never mixes two releases. */
export function stamp(html: string, release: string) {
  return html.replace(/(<(?:script|link)\b[^>]*\b(?:src|href)="\/[^"?]+\.(?:js|css))"/g, `$1?v=${release}"`);
}
