import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import { extname, join, relative, sep } from 'node:path';
import type { FastifyInstance } from 'fastify';
import { compress, shrinks, takesGzip } from './compression.ts';
import { type SiteFacts, withFacts } from './site-facts.ts';

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.webmanifest': 'application/manifest+json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.md': 'text/plain; charset=utf-8',
  '.xml': 'application/xml; charset=utf-8',
  '.svg': 'image/svg+xml; charset=utf-8',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.apk': 'application/vnd.android.package-archive',
};

/**
 * Pages that open books. Safari keeps a page that somebody leaves, for the Back button, unless it may not be stored. What it was
 * reading or saving would stay locked for the next page, and once back it would write its old book over what was sold since.
 */
const WITH_BOOKS = new Set(['/app.html', '/index.html']);

interface Release {
  readonly name: string;
  /** Changes when a build has ended. */
  readonly builtAt: number;
  readonly files: ReadonlyMap<string, SiteFile>;
}

interface SiteFile {
  readonly type: string;
  /** What a page loads, as a header. */
  link?: string;
  readonly plain: Content;
  /** Made when first asked for. */
  gzip?: Promise<Content>;
}

interface Content {
  readonly bytes: Buffer;
  /** Names exactly these bytes, so a device can ask whether its copy is still good. */
  readonly tag: string;
}

/**
 * Serves the built pages and names their release on every answer. A release is read whole: a build that runs meanwhile
 * mixes nothing, and what lies outside the web root has no address. Says which addresses are pages.
 */
export function registerStatic(app: FastifyInstance, webRoot: string, facts: SiteFacts): (path: string) => boolean {
  const read = () => readRelease(webRoot, facts);
  let current = read();
  let previous = current;

  app.get<{ Params: { '*': string }; Querystring: { v?: string } }>(
    '/*',
    async ({ params, query, headers }, answer) => {
      const newer = newest(current, read);
      if (newer.name !== current.name) previous = current;
      current = newer;
      const path = `/${params['*']}`;
      const release = releaseFor(path, query.v, current, previous);
      answer.headers({ 'x-zarlen-asset-version': release.name, 'x-content-type-options': 'nosniff' });
      const found = release.files.get(path);
      const file = found ?? release.files.get('/404.html');
      if (!file) return answer.code(404).send();
      if (!found) answer.code(404);

      const { bytes, tag, encoding } = await contentFor(file, headers['accept-encoding']);
      const fixed = found && (isChunk(path) || (query.v === release.name && !isPage(file)));
      answer.headers({
        etag: tag,
        // A stamped address means one content for ever; a page has the same address in every release.
        'cache-control': fixed ? 'public, max-age=31536000, immutable' : WITH_BOOKS.has(path) ? 'no-store' : 'no-cache',
        ...(shrinks(file.type) && { vary: 'Accept-Encoding' }),
        // The rest of the policy stands in the pages; the first of these rules works in a header only.
        ...(isPage(file) && {
          'content-security-policy': "frame-ancestors 'self'; form-action 'self'",
          'referrer-policy': 'same-origin',
        }),
        ...(file.link && { link: file.link }),
      });
      if (found && holds(headers['if-none-match'], tag)) return answer.code(304).send();
      if (encoding) answer.header('content-encoding', encoding);
      return answer.header('content-type', file.type).send(bytes);
    },
  );
  return (path) => {
    const file = current.files.get(path);
    return file !== undefined && isPage(file);
  };
}

/** A page that was loaded before an update goes on with the files of its own release. */
function releaseFor(path: string, stamp: string | undefined, current: Release, previous: Release): Release {
  const older = previous.files.get(path);
  const asked = stamp === previous.name || (isChunk(path) && !current.files.has(path));
  return older && asked && !isPage(older) ? previous : current;
}

const isPage = ({ type }: SiteFile) => type === TYPES['.html'];

/** Whether a file has a digest of its content in its name. */
const isChunk = (path: string) => path.startsWith('/chunks/');

function newest(known: Release, read: () => Release): Release {
  try {
    return read();
  } catch {
    // A build is being written; the next request looks again.
    return known;
  }
}

/** All servers of a process share what was read and packed of a folder, if they tell the same of their operator. */
const releases = new Map<string, Release>();

function readRelease(webRoot: string, facts: SiteFacts): Release {
  const built = builtAt(webRoot);
  const told = Object.keys(facts).length > 0 ? `-${digestOf(JSON.stringify(facts)).slice(0, 8)}` : '';
  const known = releases.get(webRoot + told);
  if (known?.builtAt === built) return known;
  const { release } = JSON.parse(readFileSync(releaseFile(webRoot), 'utf8'));
  // Devices keep the pages of a release, so one whose pages say something else has another name.
  const name = release + told;
  const files = new Map<string, SiteFile>();
  for (const entry of readdirSync(webRoot, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const path = join(entry.parentPath, entry.name);
    const bytes = readFileSync(path);
    const content = WRITTEN.test(path)
      ? Buffer.from(withFacts(bytes.toString(), facts).replaceAll(release, name))
      : bytes;
    files.set(`/${relative(webRoot, path).replaceAll(sep, '/')}`, siteFile(extname(path), content));
  }
  // `index.html` is where the phone application begins.
  const home = files.get('/home.html');
  if (home) files.set('/', home);
  for (const file of files.values()) if (isPage(file)) file.link = preloads(file.plain.bytes.toString(), files);
  const read = { name, builtAt: built, files };
  releases.set(webRoot + told, read);
  return read;
}

/** What names the operator's facts or the release. */
const WRITTEN = /\.(?:html|txt|xml)$|sw\.js$/;

/** The build writes it last. */
const releaseFile = (webRoot: string) => join(webRoot, '..', 'release.json');

const builtAt = (webRoot: string) => statSync(releaseFile(webRoot)).mtimeMs;

const siteFile = (ending: string, bytes: Buffer): SiteFile => ({
  type: TYPES[ending] ?? 'application/octet-stream',
  plain: contentOf(bytes),
});

/**
 * Lets the browser ask for all scripts and styles of a page at once. The policy inside our pages keeps it from looking
 * ahead by itself, and on a slow line it would wait for them one after another.
 */
function preloads(page: string, files: Release['files']) {
  const links = new Set<string>();
  const tags = page.matchAll(/<(?:script|link)\b[^>]*\b(?:src|href)="(\/[^"?]+\.(js|css))(\?[^"]*)"[^>]*>/g);
  for (const [tag, path = '', ending, stamp] of tags) {
    if (!tag.includes('type="module"')) {
      links.add(`<${path}${stamp}>; rel=preload; as=${ending === 'css' ? 'style' : 'script'}`);
      continue;
    }
    links.add(`<${path}${stamp}>; rel=modulepreload`);
    const code = files.get(path)?.plain.bytes.toString() ?? '';
    for (const [, chunk] of code.matchAll(/\b(?:from|import)\s*"\.(\/chunks\/[^"]+)"/g)) {
      links.add(`<${chunk}>; rel=modulepreload`);
    }
  }
  return [...links].join(', ');
}

const contentOf = (bytes: Buffer): Content => ({
  bytes,
  tag: `"${digestOf(bytes)}"`,
});

const digestOf = (content: string | Buffer) => createHash('sha256').update(content).digest('base64url');

async function contentFor(file: SiteFile, accepted?: string | string[]): Promise<Content & { encoding?: 'gzip' }> {
  if (!takesGzip(accepted) || !shrinks(file.type)) return file.plain;
  file.gzip ??= compress(file.plain.bytes).then(contentOf);
  return { ...(await file.gzip), encoding: 'gzip' };
}

const holds = (condition: string | undefined, tag: string) =>
  condition === '*' || !!condition?.split(',').some((known) => known.trim().replace(/^W\//, '') === tag);
