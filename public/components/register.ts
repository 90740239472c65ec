import { debounce } from '../core/debounce.ts';
import { element } from '../core/element.ts';
import type { IconName } from '../core/icons.ts';
import { focusAgain } from '../core/keep-focus.ts';
import { inMarkup, type Phrase, say } from '../core/phrases.ts';
import { html, icons, safeHtml, ui } from '../core.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { useOf } from '../platform/page-use.ts';
import { keepFresh } from '../services/sync/keep-fresh.ts';
import { definiteRefusal } from '../shared/api-error.ts';
import { isUploaderNotice, listen } from '../shared/events.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { type Actions, actionButton, serveActions } from './actions.ts';
import type { Identified } from './draw-rows.ts';
import type { Place } from './page.ts';

/** Records as the server lists them: all that there are, or one page of them. */
export interface Listed<Row> {
  readonly rows: readonly Row[];
  /** How many there are on all pages. */
  readonly total?: number;
  readonly pageSize?: number;
  /** Where nobody counts them: another page may follow, as after every full one. */
  readonly hasMore?: boolean;
  /** Something of it couldn't be read: it is asked for again soon. */
  readonly isPartial?: boolean;
}

/** Says in the place of a list why it isn't there. */
export type ShowFailure = (place: HTMLElement, error: unknown, retry: () => void) => void;

export interface RegisterParts<List extends Listed<Identified>> {
  /** Asks for one page, counted from 1, by the filters as they stand now. */
  read(page: number): Promise<List>;
  draw(place: HTMLElement, list: List): void;
  /** What stands in the place of an empty list. */
  empty(): { readonly icon: IconName; readonly title: Phrase; readonly hint?: Phrase; readonly elsewhere?: Elsewhere };
  failure: ShowFailure;
  /** Writes what the page says about the list elsewhere, such as its count. Without a list while there is none. */
  about?(list?: List): void;
  /** What the buttons of a record do. */
  actions?: Actions<List['rows'][number]>;
  /** How long it rests after news before it is read again for others. One that is large may rest longer. */
  restMs?: number;
}

/** The page on which people find what they may miss in an empty list. */
interface Elsewhere {
  readonly href: `#/${string}`;
  readonly text: string;
}

const PAGE_SIZE = 20;

/**
 * Reads one page of a list that the server gives by `limit` and `offset` and doesn't count:
 *
 *   read: (number) => readListPage(page, `/rentals?status=${filters().status}`, number, readAssets),
 */
export async function readListPage<Row>(
  place: Pick<Place, 'get'>,
  path: string,
  page: number,
  readRows: (answer: unknown) => readonly Row[],
): Promise<Listed<Row>> {
  const asked = `${path.includes('?') ? '&' : '?'}limit=${PAGE_SIZE}&offset=${(page - 1) * PAGE_SIZE}`;
  const rows = readRows(await place.get(path + asked));
  return { rows, hasMore: rows.length === PAGE_SIZE };
}

/** Fills the list. Both functions end when it has been drawn. */
export interface Register {
  /** Asks for the first page: the question has changed. */
  load(): Promise<void>;
  /** Asks for the same page again, and leaves the old rows until it comes: a record has changed. */
  reload(): Promise<void>;
}

/** Most answers come sooner, and then nothing flickers. */
const SKELETON_AFTER_MS = 150;
/** A line that keeps one answer back must not take away what others have brought. */
const HOLDS_BACK_MS = 10_000;
/** In a kitchen and at the desk people wait for what others enter. */
const RESTS_MS = 5_000;

/**
 * A list of records that the book server keeps. It shows what others change. The newest question wins, however late an older
 * answer comes, and the focus stays on its record:
 *
 *   const bills: Register = openRegister(page, card, {
 *     read: async () => ({ rows: readBillList(await page.get(`/bills?status=${filters().status}`)) }),
 *     draw: billTable.draw,
 *     empty: () => ({ icon: 'file', title: 'No bills in this view', hint: 'Change the filters or create a bill' }),
 *     failure: unavailable('file', 'Bills unavailable'),
 *     actions: { open: ({ id }) => openBill(page, id, bills.reload) },
 *   });
 *   const filters = watchFilters(toolbar, bills.load);
 *   await bills.load();
 *
 * It ends when its host leaves the document, so the list of another tab gets a host of its own.
 */
export function openRegister<List extends Listed<Identified>>(
  page: Place,
  host: HTMLElement,
  { read, draw, empty, failure, about, actions = {}, restMs = RESTS_MS }: RegisterParts<List>,
): Register {
  host.classList.add('is-paged');
  const { untilTapped } = useOf(browserPlatform());
  let shown: List | undefined;
  let number = 1;
  let newest = 0;
  /** The server hasn't said what is shown: it is an offline copy, or the reason why there is nothing. */
  let awaits: 'newer' | 'any' | undefined;
  /** Where the focus was when its control was drawn over. */
  let left: { readonly control: Element; readonly before: Element } | undefined;

  async function ask(asked: number, keepsRows = false, answer = read): Promise<void> {
    newest += 1;
    const own = newest;
    const isWanted = () => own === newest && host.isConnected && page.active();
    if (!isWanted()) return;
    number = asked;

    const wait = () => {
      if (!isWanted()) return;
      replace((next) => {
        next.innerHTML = ui.skeleton();
      });
    };
    const { after } = browserPlatform().timers;
    let stopWaiting: (() => void) | undefined;
    if (!host.hasChildNodes()) {
      markComing(true);
      wait();
      stopWaiting = after(HOLDS_BACK_MS, () => markComing(false));
    } else if (!keepsRows) {
      stopWaiting = after(SKELETON_AFTER_MS, wait);
    }
    if (!keepsRows) about?.();
    let isCopy = false;
    const stopHearing = listen(window, 'zarlen:offline-copy', () => {
      isCopy = true;
    });
    try {
      const list = await answer(asked).finally(untilTapped);
      if (!isWanted()) return;
      awaits = isCopy ? 'newer' : undefined;
      shown = list;
      // The last record of the last page has gone.
      const last = lastPage(list, asked);
      if (asked > last) return await ask(last, keepsRows);
      show((next) => (list.rows.length > 0 ? draw(next, list) : drawEmpty(next)));
      about?.(list);
    } catch (error) {
      // An old list is better than none.
      if (!isWanted() || (keepsRows && awaits === 'newer')) return;
      awaits = 'any';
      about?.();
      show((next) => failure(next, error, () => void ask(asked)));
      // The next visit reads again.
      host.dataset.readingFailed = '';
    } finally {
      stopHearing();
      stopWaiting?.();
    }
  }

  /** What is shown may be outdated, and stays until the server answers. */
  function askForNewer(): Promise<void> {
    if (shown) awaits ??= 'newer';
    return ask(number, true);
  }

  /** Whoever reads or taps there isn't disturbed before somebody else has changed something. False: it may still be an old list. */
  async function refresh(): Promise<boolean> {
    const [own, before] = [newest, shown];
    if (!before || awaits) return false;
    try {
      const list = await read(number);
      if (own !== newest || written(list) === written(before)) return !list.isPartial;
      // A menu that somebody has opened in a row would close under their finger. The next look finds the same news.
      if (host.querySelector('details[open]')) return false;
      await ask(number, true, async () => list);
      return !list.isPartial;
    } catch (error) {
      // Who may no longer see it would be refused each time.
      return definiteRefusal(error);
    }
  }

  // A page stays open all day, and each change of its tab leaves a list.
  const gone = new AbortController();
  page.signal.addEventListener('abort', () => gone.abort(), { signal: gone.signal });
  const active = () => {
    if (!host.isConnected) gone.abort();
    return host.isConnected && page.active();
  };
  keepFresh({ signal: gone.signal, active }, refresh, restMs);

  // This device has sent what was entered without a connection, or in a form of the shell over the page, such as that for a payment.
  const afterUpload = debounce(askForNewer);

  // The rows say which of them has a request that can only be sent again. The focus goes back to its button first.
  const drawAgain = () => {
    const list = shown;
    if (list && list.rows.length > 0 && awaits !== 'any' && page.active()) show((next) => draw(next, list));
  };
  const askMissing = () => awaits && ask(number, true);
  hear(host, {
    'zarlen:server-reached': askMissing,
    'zarlen:online-session-ready': askMissing,
    'zarlen:server-write': (event) => newest > 0 && isUploaderNotice(event) && afterUpload(),
    'zarlen:request-left': () => queueMicrotask(drawAgain),
  });

  /** The list and its card push down what stands below them. Only the buttons of a dialog have their own place. */
  function markComing(isComing: boolean): void {
    if (host.closest('[role="dialog"]')) return;
    for (const part of [host, host.closest('section')]) part?.toggleAttribute('data-coming', isComing);
  }

  function drawEmpty(next: HTMLElement): void {
    const { icon, title, hint = '', elsewhere } = empty();
    next.innerHTML = ui.empty({
      icon,
      title: say(title),
      hint: say(hint),
      elsewhere: elsewhere && { href: elsewhere.href, text: say(elsewhere.text) },
    });
  }

  /** The new comes before the old goes: a page that shrinks meanwhile would jump. */
  function replace(work: (next: HTMLElement) => void): void {
    const next = element('div', {});
    work(next);
    const before = element('div', {});
    const old = [...host.childNodes];
    const control = document.activeElement;
    if (control && host.contains(control)) left = { control, before };
    host.append(...next.childNodes);
    before.append(...old);
  }

  function show(work: (next: HTMLElement) => void): void {
    replace((next) => {
      work(next);
      next.insertAdjacentHTML('beforeend', pagerMarkup(number, shown));
    });
    delete host.dataset.readingFailed;
    markComing(false);
    // The focus is only put back if it was lost. Somebody may have moved it on meanwhile.
    const isLost = () => document.activeElement === document.body;
    if (left && isLost()) focusAgain(left.control, left.before, host);
    // Still lost: nothing of the old list is left, such as after a failure.
    if (left && isLost()) host.querySelector<HTMLElement>('[tabindex="0"], button')?.focus({ preventScroll: true });
    left = undefined;
  }

  async function turn(to: number): Promise<void> {
    await ask(to);
    host.scrollIntoView();
  }

  const forRow = (act: (row: List['rows'][number]) => unknown) => async (id: string) => {
    const row = shown?.rows.find((one) => one.id === id);
    try {
      if (row) await act(row);
    } catch (error) {
      // It may have been done without an answer, or somebody else has changed the record. Nobody waits for the list to try again.
      void askForNewer();
      throw error;
    }
  };
  serveActions(page, host, {
    ...Object.fromEntries(Object.entries(actions).map(([name, act]) => [name, forRow(act)])),
    'page-before': () => turn(number - 1),
    'page-after': () => turn(number + 1),
  });

  return { load: () => ask(1), reload: () => ask(number, true) };
}

const written = (list: unknown) =>
  JSON.stringify(list, (_, value) => (typeof value === 'bigint' ? String(value) : value));

const HEARD = [
  'zarlen:server-reached',
  'zarlen:online-session-ready',
  'zarlen:server-write',
  'zarlen:request-left',
] as const;
type Hearing = Readonly<Record<(typeof HEARD)[number], (event: Event) => unknown>>;

/** What each list does then. Nobody holds one that was left: a page stays open all day, and each change of its tab leaves one. */
const hearings = new WeakMap<Element, Hearing>();
let isListening = false;

function hear(host: Element, hearing: Hearing): void {
  hearings.set(host, hearing);
  if (isListening) return;
  isListening = true;
  for (const name of HEARD) {
    listen(window, name, (_, event) => {
      for (const list of document.querySelectorAll('.is-paged')) hearings.get(list)?.[name](event);
    });
  }
}

/** What most lists say when they can't be read. */
export const unavailable =
  (icon: IconName, title: Phrase): ShowFailure =>
  (place, error, retry) => {
    place.innerHTML = html`<div class="empty" role="alert">
      ${safeHtml(icons[icon])}
      <h2>${inMarkup(title)}</h2>
      <p>${say(reasonOf(error))}</p>
      <button type="button" class="btn" data-retry>${inMarkup('Retry')}</button>
    </div>`;
    place.querySelector('[data-retry]')?.addEventListener('click', retry);
  };

/** As far as it is known. */
function lastPage({ total = 0, pageSize, hasMore }: Listed<unknown>, page: number): number {
  if (hasMore !== undefined) return hasMore ? page + 1 : page;
  return (pageSize && Math.ceil(total / pageSize)) || 1;
}

function pagerMarkup(page: number, list: Listed<unknown> = { rows: [] }): string {
  const pages = lastPage(list, page);
  if (pages === 1) return '';
  const isCounted = list.hasMore === undefined;
  return html`<nav class="pager" aria-label="Pages">
    ${safeHtml(actionButton('page-before', isCounted ? 'Prev' : 'Previous', { isOff: page <= 1 }))}
    <span>${isCounted ? inMarkup(['Page {page} of {pages}', { page, pages }]) : page}</span>
    ${safeHtml(actionButton('page-after', 'Next', { isOff: page >= pages }))}
  </nav>`;
}
