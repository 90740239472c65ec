import { element } from '../core/element.ts';
import type { IconName } from '../core/icons.ts';
import { focusAgain } from '../core/keep-focus.ts';
import { inMarkup, type Phrase, say } from '../core/phrases.ts';
import { html, icons, safeHtml, ui } from '../core.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { type Actions, serveActions } from './actions.ts';
import type { Identified } from './draw-rows.ts';
import type { Place } from './page.ts';

/** Records as the server lists them. Without a total they are all that there are. */
export interface Listed<Row> {
  readonly rows: readonly Row[];
  readonly total?: number;
  readonly pageSize?: number;
}

/** Says in the place of a list why it isn't there. */
export type ShowFailure = (host: HTMLElement, error: unknown, retry: () => void) => void;

export interface RegisterParts<List extends Listed<Identified>> {
  /** Asks for one page, counted from 1, by the filters as they stand now. */
  read(page: number): Promise<List>;
  draw(host: HTMLElement, list: List): void;
  /** What stands in the place of an empty list. */
  empty(): { readonly icon: IconName; readonly title: Phrase; readonly hint?: Phrase };
  failure: ShowFailure;
  /** Writes what the page says about the list elsewhere, such as its count. Without a list while there is none. */
  about?(list?: List): void;
  /** What the buttons of a record do. */
  actions?: Actions<List['rows'][number]>;
}

/** Both end when the list has been drawn. */
export interface Register {
  /** Asks for the first page: the question has changed. */
  load(): Promise<void>;
  /** Asks for the same page again, and leaves the old rows until it comes: a record has changed. */
  reload(): Promise<void>;
}

/** Most answers come sooner, and then nothing flickers. */
const SKELETON_AFTER_MS = 150;

/**
 * A list of records that the book server keeps. The newest question wins, however late an older answer comes, and the
 * focus stays on its record:
 *
 *   const bills = openRegister(page, card, {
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
  { read, draw, empty, failure, about, actions = {} }: RegisterParts<List>,
): Register {
  let shown: List['rows'] = [];
  let number = 1;
  let pages = 1;
  let newest = 0;
  /** Where the focus was when its control was drawn over. */
  let left: { readonly control: Element; readonly before: Element } | undefined;

  async function ask(asked: number, keepsRows = false): Promise<void> {
    newest += 1;
    const own = newest;
    const isWanted = () => own === newest && host.isConnected && page.active();
    if (!isWanted()) return;

    const wait = () => {
      if (isWanted()) clear().innerHTML = ui.skeleton();
    };
    const isFirst = !host.hasChildNodes();
    if (isFirst) wait();
    const stopWaiting = isFirst || keepsRows ? undefined : browserPlatform().timers.after(SKELETON_AFTER_MS, wait);
    if (!keepsRows) about?.();
    try {
      const list = await read(asked);
      if (!isWanted()) return;
      pages = pagesOf(list);
      // The last record of the last page has gone.
      if (list.rows.length === 0 && asked > 1) return await ask(Math.min(pages, asked - 1), keepsRows);
      number = asked;
      shown = list.rows;
      show(() => (shown.length > 0 ? draw(host, list) : drawEmpty()));
      about?.(list);
    } catch (error) {
      if (!isWanted()) return;
      about?.();
      show(() => failure(host, error, () => void ask(asked)));
      // The next visit reads again.
      host.dataset.readingFailed = '';
    } finally {
      stopWaiting?.();
    }
  }

  function drawEmpty(): void {
    const { icon, title, hint = '' } = empty();
    host.innerHTML = ui.empty({ icon, title: say(title), hint: say(hint) });
  }

  function clear(): HTMLElement {
    const control = document.activeElement;
    const before = element('div', {});
    if (control && host.contains(control)) left = { control, before };
    before.append(...host.childNodes);
    return host;
  }

  function show(work: () => void): void {
    clear();
    delete host.dataset.readingFailed;
    work();
    host.insertAdjacentHTML('beforeend', pagerMarkup(number, pages));
    // Who has gone elsewhere meanwhile stays there.
    if (left && document.activeElement === document.body) focusAgain(left.control, left.before, host);
    left = undefined;
  }

  const forRow = (act: (row: List['rows'][number]) => unknown) => (id: string) => {
    const row = shown.find((one) => one.id === id);
    return row && act(row);
  };
  serveActions(page, host, {
    ...Object.fromEntries(Object.entries(actions).map(([name, act]) => [name, forRow(act)])),
    'page-before': () => ask(number - 1),
    'page-after': () => ask(number + 1),
  });

  return { load: () => ask(1), reload: () => ask(number, true) };
}

/** What most lists say when they can't be read. */
export const unavailable =
  (icon: IconName, title: Phrase): ShowFailure =>
  (host, error, retry) => {
    host.innerHTML = html`<div class="empty" role="alert">
      ${safeHtml(icons[icon])}
      <h2>${inMarkup(title)}</h2>
      <p>${say(reasonOf(error))}</p>
      <button type="button" class="btn" data-retry>${inMarkup('Retry')}</button>
    </div>`;
    host.querySelector('[data-retry]')?.addEventListener('click', retry);
  };

const pagesOf = ({ total = 0, pageSize }: Listed<unknown>) => (pageSize && Math.ceil(total / pageSize)) || 1;

function pagerMarkup(number: number, pages: number): string {
  if (pages === 1) return '';
  const button = (act: string, label: string, isOff: boolean) =>
    html`<button type="button" class="btn" data-act="${act}" ${safeHtml(isOff ? 'disabled' : '')}>${inMarkup(label)}</button>`;
  return html`<nav class="pager" aria-label="Pages">
    ${safeHtml(button('page-before', 'Prev', number <= 1))}
    <span>${inMarkup(['Page {page} of {pages}', { page: number, pages }])}</span>
    ${safeHtml(button('page-after', 'Next', number >= pages))}
  </nav>`;
}
