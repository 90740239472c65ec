import { listen, type PageTargets } from './events.ts';

const SESSION = ['zarlen:tenant-reset', 'zarlen:tenant-active', 'zarlen:session-cleared'] as const;
const RECORD = [...SESSION, 'pagehide'] as const;
const IDENTITY = [...SESSION, 'zarlen:book-lock'] as const;
const DOCUMENT = [...IDENTITY, 'pagehide'] as const;
const DIALOG = [...DOCUMENT, 'zarlen:route-change'] as const;
const SCREEN = [...DIALOG, 'hashchange'] as const;

/**
 * What ends with which events. `session`: what is the signed-in person's and stays when the book is locked. `record`: what
 * a page or form holds of its work. `identity`: caches that belong to the person and business. `document`: leases and
 * exports, which outlive a change of screen. `dialog`: plain dialogs. `screen`: dialogs that belong to a page.
 */
const RELEASED_BY = {
  session: SESSION,
  record: RECORD,
  identity: IDENTITY,
  document: DOCUMENT,
  dialog: DIALOG,
  screen: SCREEN,
};

export type ReleaseEvent = (typeof SCREEN)[number];

/** Calls back on each event that ends `what`, until the returned function is called or the signal aborts. */
export function onRelease(
  page: PageTargets,
  what: keyof typeof RELEASED_BY,
  callback: (event: ReleaseEvent) => void,
  options: { signal?: AbortSignal } = {},
): () => void {
  const stops = RELEASED_BY[what].map((event) => listen(page, event, () => callback(event), options));
  return () => {
    for (const stop of stops) stop();
  };
}

/**
 * Calls back when the browser shows the page again as it was before somebody left it. Things that end with `pagehide` have
 * ended by then, and must be drawn anew.
 */
export const onReturn = (page: PageTargets, callback: () => void): (() => void) =>
  listen(page, 'pageshow', (_detail, event) => {
    if ('persisted' in event && event.persisted) callback();
  });
