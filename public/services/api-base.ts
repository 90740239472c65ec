import { runsOnPhone } from '../platform/phone-bridge.ts';
import { publish } from '../shared/publish.ts';

declare global {
  /** The book server's address without a path; empty where it serves the pages itself. */
  var __ZARLEN_API_BASE_URL__: string | undefined;
  /** The page runs inside the phone application. */
  var __ZARLEN_API_NATIVE__: boolean | undefined;
  /** Why this build can't reach any server; null when it can. */
  var __ZARLEN_API_CONFIG_ERROR__: string | null | undefined;
  /** Gives the address of an application file in the release of this page. */
  var __zarlenUiUrl: ((path: string) => string) | undefined;
}

/** How this page reaches the book server and its own files. */
export interface ApiBase {
  readonly base: string;
  readonly error: string | null;
  /** Puts the server's address in front of a path. Absolute addresses stay as they are. */
  apiUrl(path: string): string;
  /** Adds the page's release to the address of an application file. */
  uiUrl(path: string): string;
  /** The page's `fetch`, which sends server calls to the server and takes files from the page's release. */
  routed(fetch: Fetch): Fetch;
}

type Fetch = typeof globalThis.fetch;

export interface PageFacts {
  /** The address of the page. */
  page: string;
  /** The address of its start script, where the server puts the release. */
  script: string;
  /** What the page setting says about the server. */
  setting: string;
  onPhone: boolean;
}

const RELEASED_FILES = /^\/(boot|services|modules|local|shared|vendor|styles|scripts|assets)\//;

const NO_SERVER =
  'Mobile API server is not configured for this build. Rebuild the APK with ZARLEN_API_BASE_URL set to the HTTPS origin that runs the Dodevav server.';

export function createApiBase({ page, script, setting, onPhone }: PageFacts): ApiBase {
  const base = setting.trim().replace(/\/+$/, '');
  const release = (!onPhone && parse(script, page)?.searchParams.get('v')) || '';
  const home = parse(page);
  const server = parse(base);

  function apiUrl(path: string): string {
    if (!path || !base || /^https?:\/\//i.test(path)) return path;
    return `${base}${path.startsWith('/') ? '' : '/'}${path}`;
  }

  function uiUrl(path: string): string {
    const file = release ? parse(path, page) : null;
    if (!file || !sameOrigin(file, home) || !RELEASED_FILES.test(file.pathname) || file.searchParams.has('v')) {
      return path;
    }
    file.searchParams.set('v', release);
    return file.href;
  }

  /** Files of two releases never meet on one page. */
  function fromRelease(fetch: Fetch): Fetch {
    return (input, init) => {
      const method = init?.method ?? (input instanceof Request ? input.method : 'GET');
      const address = addressOf(input);
      const file = /^(get|head)$/i.test(method) ? uiUrl(address) : address;
      if (file === address) return fetch(input, init);
      return fetch(input instanceof Request ? new Request(file, input) : file, init);
    };
  }

  /** Only calls meant for the page's or the server's own address: the headers of others are none of the server's business. */
  function toServer(fetch: Fetch): Fetch {
    return async (input, init) => {
      const call = parse(addressOf(input), page);
      const ours = call?.pathname.startsWith('/api/') && (sameOrigin(call, home) || sameOrigin(call, server));
      if (!call || !ours) return fetch(input, init);
      const target = apiUrl(call.pathname + call.search);
      // Across origins the bearer signs the person in; the server refuses such calls when they bring cookies.
      const settings: RequestInit | undefined = sameOrigin(parse(target), home)
        ? init
        : { ...init, credentials: 'omit' };
      return fetch(input instanceof Request ? await readdressed(input, target) : target, settings);
    };
  }

  return {
    base,
    error: onPhone && !base ? NO_SERVER : null,
    apiUrl,
    uiUrl,
    routed(fetch) {
      const released = release ? fromRelease(fetch) : fetch;
      return base ? toServer(released) : released;
    },
  };
}

/** `script` is the address of the page's own start script. */
export function installApiBase(script: string): void {
  console.info('[api-base] Starting');
  const onPhone = runsOnPhone();
  const setting = document.querySelector<HTMLMetaElement>('meta[name=zarlen-api-base-url]')?.content ?? '';
  const { base, error, apiUrl, uiUrl, routed } = createApiBase({ page: location.href, script, setting, onPhone });
  publish('__zarlenApiUrl', apiUrl);
  publish('__zarlenUiUrl', uiUrl);
  publish('__ZARLEN_API_BASE_URL__', base);
  publish('__ZARLEN_API_NATIVE__', onPhone);
  globalThis.__ZARLEN_API_CONFIG_ERROR__ = error;
  globalThis.fetch = routed(globalThis.fetch.bind(globalThis));
  if (error) console.error('[api-base]', error);
  console.info(`[api-base] Installed; server: ${base || 'same origin'} (${onPhone ? 'native' : 'web'})`);
}

const addressOf = (input: RequestInfo | URL) => (input instanceof Request ? input.url : String(input));

function parse(address: string, from?: string): URL | null {
  try {
    return new URL(address, from);
  } catch {
    return null;
  }
}

/** Compares the parts, because `origin` is "null" for every address of the phone's own scheme. */
function sameOrigin(one: URL | null, other: URL | null): boolean {
  return one !== null && other !== null && one.protocol === other.protocol && one.host === other.host;
}

/** The body is read first: browsers send a stream only over some connections. */
async function readdressed(request: Request, target: string): Promise<Request> {
  const { method, headers, signal, credentials, cache, redirect, keepalive } = request;
  const body = /^(get|head)$/i.test(method) ? null : await request.arrayBuffer();
  return new Request(target, { method, headers, signal, credentials, cache, redirect, keepalive, body });
}
