/** The header in which the server names the release of everything it serves. */
export const RELEASE_HEADER = 'X-Zarlen-Asset-Version';

/** Whether a value can name a release; whatever else arrives in its place is no release. */
export const validRelease = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9._-]{1,80}$/.test(value);

/** Pages are asked for without the release: they are what names it. */
export const isPage = (path: string) => path === '/' || path.endsWith('.html');

/** Chunks have a digest of their content in their name, so they are the same in every release that has them. */
export const isChunk = (path: string) => path.startsWith('/chunks/');

export const isScript = (path: string) => /\.m?js$/.test(path);

export const isStyle = (path: string) => path.endsWith('.css');

/** Under which address a file of a release is fetched and kept. */
export function assetUrl(origin: string, path: string, release: string) {
  const address = new URL(path, origin);
  if (!isPage(path)) address.searchParams.set('v', release);
  return address.href;
}

/** The release of a fetched page. A page that names none, or asks for code of another, can't be kept. */
export function documentRelease(answer: Response, text: string, origin: string): string {
  const release = answer.headers.get(RELEASE_HEADER);
  if (!validRelease(release)) throw new Error('The static server did not identify its UI release.');
  for (const reference of references(text)) {
    const { origin: home, pathname, searchParams } = new URL(reference, origin);
    if (home !== origin || !(isScript(pathname) || isStyle(pathname))) continue;
    if (searchParams.get('v') !== release) {
      throw new Error('The UI document contains unstamped or mixed release code.');
    }
  }
  return release;
}

/** What the script and link elements of a page refer to. */
export function* references(text: string) {
  for (const [tag] of text.matchAll(/<(?:script|link)\b(?:"[^"]*"|'[^']*'|[^>"'])*>/gi)) {
    for (const [, , value = ''] of tag.matchAll(/\s(?:src|href)\s*=\s*(["'])(.*?)\1/gis)) yield value;
  }
}
