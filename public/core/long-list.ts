import { browserPlatform } from '../platform/browser-platform.ts';
import { createBlocks, type RowsSeen } from './list-blocks.ts';
import { keepColumns } from './list-columns.ts';
import { type ListSearch, openListSearch } from './list-search.ts';
import { readRows } from './renew-rows.ts';
import { isNarrow } from './widths.ts';
import { writeList } from './write-list.ts';

export interface RowsOptions<Row> {
  /** The text by which a row is searched, where that is quicker to tell than to read out of its markup. */
  readonly textOf?: (row: Row) => string;
  /**
   * A phone searches the ledger of a shop of many years for a minute, and answers taps meanwhile. All rows stand there until that is
   * over, so it is for lists in which nothing can be changed.
   */
  readonly isSearchedInSteps?: boolean;
  /** The page has a search of its own for this list. */
  readonly isSearched?: boolean;
  /** More rows may follow. So the search field is there from the start, and doesn't push rows down under a finger later. */
  readonly isLong?: boolean;
  /** The other rows are on their way: until then nobody is told that a search has found none. */
  readonly isPart?: boolean;
  /** Give the same one where a list is drawn into a new host each time: it stays as the person left it. */
  readonly view?: ListView;
}

/**
 * Options with which a phone shows a list first as far as it sees it, and the rest once nobody waits for it. It needs no search field:
 * soon it stands there whole.
 */
export const inPieces = (length: number): Pick<RowsOptions<unknown>, 'isLong' | 'isSearched'> =>
  length <= SHORT && isNarrow() ? { isLong: true, isSearched: true } : {};

/** How somebody looks at a list. */
export interface ListView extends RowsSeen {
  typed?: string;
}

/** A list up to this length stands on the page whole. */
const SHORT = 200;
/**
 * How many screens of rows are drawn above and below the one in sight. They come in steps, so that taps are answered in
 * between: while somebody scrolls only the first step, and after a jump none.
 */
const READY = 1;
const READY_STEP = 0.25;
/** How many screens away they are taken off the page. */
const FAR = 1.5;
/** How long nobody has scrolled when the next rows come. A slow phone takes longer than a moment for each step of a scroll. */
const AT_REST_MS = 400;

interface LongList<Row> {
  draw(rows: readonly Row[], markupOf: (row: Row) => string, options: RowsOptions<Row>): void;
  /** Brings the rows that came into sight, and takes away those that are far from it. */
  update(ready: number): void;
  /** Draws all rows. Gives the function that takes the added ones away again. */
  drawAll(): (() => void) | undefined;
  /** False when the row isn't among those of the list. */
  redraw(row: Row): boolean;
  end(): void;
}

const lists = new WeakMap<Element, LongList<unknown>>();

/**
 * Writes a list of any length, each row the markup of one element. Of a long one only what is in sight stands on the page, and
 * the rest keeps its place: it scrolls, prints and takes the focus as if it were whole, and has a search field, to which
 * Ctrl+F leads. What didn't change stays where it is, as with `writeList`:
 *
 *   writeRows(body, items, rowMarkup, { textOf: ({ name, code }) => `${name} ${code}` });
 *
 * So an export is written from the records, never from the page. What copies a part of the page does it `withAllRows`.
 */
export function writeRows<Row>(
  host: Element | null,
  rows: readonly Row[],
  markupOf: (row: Row) => string,
  options: RowsOptions<Row> = {},
): void {
  if (!host) return;
  const known = lists.get(host) as LongList<Row> | undefined;
  if (rows.length > SHORT || options.isLong) {
    const list = known ?? openList<Row>(host, options.view);
    lists.set(host, list);
    list.draw(rows, markupOf, options);
    return;
  }
  known?.end();
  lists.delete(host);
  writeList(host, rows.map(markupOf));
}

/**
 * Writes one row of a long list anew, by the markup of the last `writeRows`: nothing else has changed. False where all rows have to
 * be written.
 */
export const redrawRow = (host: Element | null, row: unknown): boolean =>
  (host && lists.get(host)?.redraw(row)) === true;

/** Whether a change is in the rows of a long list. Code that watches the whole page for dialogs and the like can ignore it. */
export const isOfLongList = ({ target }: MutationRecord | Event): boolean =>
  target instanceof Element && target.closest('[data-long-list]') !== null;

/** Does something with a part of the page while all rows of its long lists stand there. */
export function withAllRows<Result>(root: ParentNode, work: () => Result): Result {
  const hosts = [...root.querySelectorAll('[data-long-list]')];
  const ends = hosts.map((host) => lists.get(host)?.drawAll());
  const result = work();
  for (const end of ends) end?.();
  return result;
}

function openList<Row>(host: Element, view: ListView = {}): LongList<Row> {
  let all: readonly Row[] = [];
  let markupOf: (row: Row) => string = String;
  /** Where the list began when somebody last looked. */
  let lastTop = 0;
  let search: ListSearch<Row> | undefined;
  let stopNext = () => {};
  writeList(host, []);
  const blocks = createBlocks<Row>(host, view, (row) => markupOf(row));
  const columns = keepColumns(host);
  const { timers } = browserPlatform();
  watch(host);

  /** Updates with the next frame. An update that still waits is dropped: two in one frame would lay the page out twice. */
  function updateNext(ready: number): void {
    stopNext();
    stopNext = timers.nextFrame(() => update(ready));
  }

  /** Updates once the rows that were just drawn are on the screen, unless somebody scrolls on. */
  function updateNextButOne(ready: number): void {
    stopNext();
    stopNext = timers.nextFrame(() => updateNext(ready));
  }

  /** Updates after the drawn rows are on the screen. Measured any sooner, they would be laid out twice. */
  function updateOncePainted(): void {
    stopNext();
    stopNext = timers.nextFrame(() => {
      stopNext = timers.after(0, () => update(0));
    });
  }

  /** Updates again once the new rows are drawn: they may be less high than the place that was kept for them. */
  function lookAgain(ready: number): void {
    stopNext();
    // If somebody has scrolled on meanwhile, the update waits for the next frame.
    stopNext = timers.after(0, () => (blocks.top() === lastTop ? update(ready) : updateNext(ready)));
  }

  function update(ready: number): void {
    if (!blocks.areThere() || host.getClientRects().length === 0) return;
    stopNext();
    if (blocks.fitColumns()) {
      updateNext(ready);
      return;
    }
    const screen = window.innerHeight;
    const isJump = Math.abs(blocks.top() - lastTop) > screen / 2;
    // Changing the columns lays out the whole table, so it waits until the jump is over.
    if (!isJump) columns.keep();
    lastTop = blocks.top();
    const wanted = isJump ? 0 : ready;
    const isLast = ready === READY;
    // What could stand on the page whole does so once nobody scrolls: the browser's own search finds it.
    const isShort = all.length <= SHORT;
    const margin = isShort && isLast ? Number.POSITIVE_INFINITY : screen * wanted;
    const far = isShort ? Number.POSITIVE_INFINITY : screen * FAR;
    const moved = blocks.follow({ screen, margin, far, isAtRest, isLast });
    if (moved === 'part') updateNextButOne(wanted);
    else if (moved === 'all') lookAgain(wanted);
  }

  function show(found: readonly Row[]): void {
    blocks.show(found);
    updateOncePainted();
    getReady();
  }

  return {
    draw(rows, markup, { textOf, isSearched, isSearchedInSteps, isPart }) {
      all = rows;
      markupOf = markup;
      const textsOf = (list: readonly Row[]) =>
        textOf ? list.map(textOf) : readRows(host, list.map(markupOf).join('')).map(({ textContent }) => textContent);
      if (!isSearched) search ??= openListSearch<Row>(frameOf(host), view, () => show(search?.find() ?? all));
      search?.of(rows, textsOf, isSearchedInSteps, isPart);
      show(search?.find() ?? rows);
    },
    update,
    drawAll() {
      if (!blocks.areThere()) return undefined;
      const takeBack = blocks.showAll();
      columns.release();
      return () => {
        // Before anything is measured: the browser would lay out thousands of rows that nobody sees.
        takeBack();
        update(READY);
      };
    },
    redraw: blocks.redraw,
    end() {
      search?.end();
      columns.release();
      host.closest('table')?.removeAttribute('aria-rowcount');
      host.replaceChildren();
      delete (host as HTMLElement).dataset.longList;
      sight?.unobserve(host);
      inSight.delete(host);
    },
  };
}

/** The element around the whole list: for a table, the one in which it scrolls sideways. */
const frameOf = (host: Element): Element => host.closest('.scroll, .table-wrap') ?? host.closest('table') ?? host;

// What all long lists listen to, once there is one

const inSight = new Set<Element>();
let sight: IntersectionObserver | undefined;

function watch(host: Element): void {
  (host as HTMLElement).dataset.longList = '';
  sight ??= startWatching();
  sight.observe(host);
}

const updateAll = (ready: number) => {
  for (const host of inSight) lists.get(host)?.update(ready);
};

/** Brings what may be wanted next, once nobody scrolls. */
let stopWaiting = () => {};
let isAtRest = false;
function getReady(ready = READY_STEP, wait = AT_REST_MS, timers = browserPlatform().timers): void {
  stopWaiting();
  stopWaiting = timers.after(wait, () => {
    isAtRest = true;
    updateAll(ready);
    if (ready < READY) getReady(ready + READY_STEP, 0, timers);
  });
}

const isByKeyboard = ({ target }: Event) => target instanceof Element && target.matches(':focus-visible');

function startWatching(): IntersectionObserver {
  const follow = () => {
    isAtRest = false;
    updateAll(READY_STEP);
    getReady();
  };
  document.addEventListener('scroll', follow, { capture: true, passive: true });
  // Somebody goes through the rows by keyboard. A field elsewhere needs none of them, nor does a tap: it finds what is there.
  document.addEventListener('focusin', (event) => isOfLongList(event) && isByKeyboard(event) && follow());
  window.addEventListener('resize', follow);
  window.addEventListener('beforeprint', () => {
    // If there is a print area, only that is printed, and it has all its rows already.
    if (document.querySelector('#print-area > *')) return;
    for (const host of document.querySelectorAll('[data-long-list]')) {
      if (host.getClientRects().length > 0) lists.get(host)?.drawAll();
    }
  });
  window.addEventListener('afterprint', follow);
  return new IntersectionObserver((changes) => {
    for (const { target, isIntersecting } of changes) {
      inSight.delete(target);
      // One that is left costs the page that comes nothing.
      if (!isIntersecting) continue;
      inSight.add(target);
      lists.get(target)?.update(0);
    }
    getReady();
  });
}
