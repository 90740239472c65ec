import { browserPlatform } from '../platform/browser-platform.ts';
import { haveSameNames, keepingFocus } from './keep-focus.ts';
import { type ListSearch, openListSearch } from './list-search.ts';
import { writeList } from './write-list.ts';

export interface RowsOptions<Row> {
  /** By what a row is searched, where that is quicker to tell than to read it out of its markup. */
  readonly textOf?: (row: Row) => string;
  /** The page has a search of its own for this list. */
  readonly isSearched?: boolean;
  /** Where more rows may come: the search stands there from the start, and doesn't move the others under a finger later. */
  readonly isLong?: boolean;
  /** Give the same one where a list is drawn into a new host each time: it stays as the person left it. */
  readonly view?: ListView;
}

/** How somebody looks at a list. */
export interface ListView {
  typed?: string;
  rowHeight?: number;
  drawn?: ReadonlySet<number> | undefined;
}

/** A list up to this length stands on the page whole. */
const SHORT = 200;
/** So many rows come and go together, or a few more where they stand side by side: two or three on a phone, which fits. */
const BLOCK = 6;
/** What fills a screen, before anybody has measured it. */
const FIRST: ReadonlySet<number> = new Set([0, 1, 2]);
/** Until one has been seen. */
const ROW_HEIGHT_PX = 48;
/**
 * So many screens of rows stand ready on either side, brought in steps, so that a tap finds its turn. While somebody scrolls, only
 * what they are about to see; and after a jump nothing but what is in sight.
 */
const READY = 1;
const READY_STEP = 0.25;
/**
 * So long rows are drawn for one frame, so that a tap doesn't wait for all that a fling brings to a slow phone: the rest follows
 * with the next one. The browser takes ten times as long again to lay them out.
 */
const DRAWING_MS = 1;
/** Without scrolling. A slow phone takes longer than a moment for each step of it. */
const AT_REST_MS = 400;

interface Block {
  /** How many rows it has. */
  readonly length: number;
  /** Its rows while they stand on the page, and their markup. */
  drawn?: { readonly rows: readonly HTMLElement[]; readonly written: readonly string[] } | undefined;
  /** Its rows are still those of the last drawing: nobody sees them, and they follow in steps. */
  isOld?: boolean;
  /** When somebody last looked. */
  isInSight?: boolean;
  /** Keeps the place of the blocks before it that don't. */
  gap?: HTMLElement | undefined;
  /** As it was when it stood there, with the space to the next one. */
  height?: number | undefined;
}

interface LongList<Row> {
  draw(rows: readonly Row[], markupOf: (row: Row) => string, options: RowsOptions<Row>): void;
  /** Brings the rows that came into sight, and takes away those that are far from it. */
  update(ready: number): void;
  /** Gives what takes away again those that weren't there. */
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

/** Rows came or went while somebody scrolls: whoever watches the whole page for dialogs and the like needn't look again. */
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
  let shown: readonly Row[] = [];
  let markupOf: (row: Row) => string = String;
  let blocks: Block[] = [];
  let size = BLOCK;
  /** Between two rows. */
  let space = 0;
  let rowHeight = view.rowHeight ?? ROW_HEIGHT_PX;
  /** Where the list began when somebody last looked. */
  let lastTop = 0;
  let search: ListSearch<Row> | undefined;
  let stopNext = () => {};
  const columns = columnKeeper(host);
  const { timers } = browserPlatform();
  writeList(host, []);
  watch(host);

  const isOurs = () => blocks[0]?.drawn?.rows[0]?.parentNode === host;
  /** Asked while somebody scrolls: a list of all numbers would only be garbage. */
  function drawnBlocks(): Set<number> {
    const drawn = new Set<number>();
    for (let at = 0; at < blocks.length; at += 1) if (blocks[at]?.drawn) drawn.add(at);
    return drawn;
  }
  const heightOf = ({ height, length }: Block) => height ?? rowHeight * length;
  /** The first and the last row are always there, for who comes to the list by keyboard from either side. */
  const isEnd = (at: number) => at === 0 || at === blocks.length - 1;

  /** Markup is read by where it stands: a row is one only in a table. */
  function read(markup: string): HTMLElement[] {
    const reader = host.cloneNode() as Element;
    reader.innerHTML = markup;
    return [...reader.children] as HTMLElement[];
  }

  /** With `only`, the others of its rows are as they were. */
  function drawBlock(at: number, only?: Row): void {
    const block = blocks[at];
    if (!block) return;
    const { rows: old = [], written = [] } = block.drawn ?? {};
    const markup = (row: Row, index: number) => (only && row !== only && written[index]) || markupOf(row);
    const entries = shown.slice(at * size, at * size + block.length).map(markup);
    let rows = old;
    if (old.length === entries.length) {
      const isOther = (at: number) => entries[at] !== written[at];
      const others = read(entries.filter((_, index) => isOther(index)).join(''));
      rows = old.map((row, index) => {
        const [next] = isOther(index) ? others.splice(0, 1) : [];
        return next ? renewed(row, next, tagOf(written[index]) === tagOf(entries[index])) : row;
      });
    } else {
      let next = at + 1;
      while (next < blocks.length && !blocks[next]?.drawn) next += 1;
      const after = blocks[next];
      rows = read(entries.join(''));
      host.insertBefore(fragmentOf(rows), after?.gap ?? after?.drawn?.rows[0] ?? null);
    }
    block.drawn = { rows, written: entries };
    if (!only) block.isOld = false;
    for (const [index, row] of rows.entries()) {
      // The first row is that of the headings.
      if (row.localName === 'tr') row.ariaRowIndex = String(at * size + index + 2);
    }
  }

  function takeAway(block: Block): void {
    for (const element of [...(block.drawn?.rows ?? []), block.gap]) element?.remove();
    block.drawn = undefined;
    block.gap = undefined;
  }

  /** One element for all rows between two that are drawn. */
  function keepPlaces(): void {
    let away = 0;
    for (const block of blocks) {
      const first = block.drawn?.rows[0];
      if (!first) {
        away += heightOf(block);
        continue;
      }
      if (away > 0) {
        block.gap ??= gapIn(host);
        if (block.gap.nextSibling !== first) first.before(block.gap);
        block.gap.style.setProperty('block-size', `${away - space}px`, 'important');
      } else {
        block.gap?.remove();
        block.gap = undefined;
      }
      away = 0;
    }
  }

  /** All of it anew, with the same parts drawn as before. Where rows have only changed, those out of sight follow in steps. */
  function drawShown(mayWait = false): void {
    const wasDrawn = isOurs() ? drawnBlocks() : (view.drawn ?? FIRST);
    const count = Math.max(1, Math.ceil(shown.length / size));
    const lengthOf = (at: number) => Math.min(size, shown.length - at * size);
    if (!isOurs()) {
      host.replaceChildren();
      blocks = [];
    }
    const before = blocks;
    for (const [at, block] of before.entries()) if (block.length !== lengthOf(at)) takeAway(block);
    blocks = Array.from({ length: count }, (_, at) => {
      const known = before[at];
      return known?.length === lengthOf(at) ? known : { length: lengthOf(at) };
    });
    const isSeen = mayWait && blocks.some(({ isInSight }) => isInSight);
    for (const [at, block] of blocks.entries()) {
      if (!isEnd(at) && !wasDrawn.has(at)) continue;
      if (isSeen && block.drawn && !block.isInSight) block.isOld = true;
      else drawBlock(at);
    }
    keepPlaces();
    const table = host.closest('table');
    if (table) table.ariaRowCount = String(shown.length + 1);
  }

  /** Where the person is with the keyboard, or has begun to mark text. */
  function blocksInUse(): number[] {
    const inUse = [document.activeElement, document.getSelection()?.anchorNode];
    return inUse.flatMap((node) => {
      if (!node || node === host || !host.contains(node)) return [];
      return blocks.findIndex(({ drawn }) => drawn?.rows.some((row) => row.contains(node)));
    });
  }

  /** Each look makes the one that was still to come needless: two in one frame would lay the page out twice. */
  function updateNext(ready: number): void {
    stopNext();
    stopNext = timers.nextFrame(() => update(ready));
  }

  /** Once what has just been drawn is on the screen, unless somebody scrolls on. */
  function updateNextButOne(ready: number): void {
    stopNext();
    stopNext = timers.nextFrame(() => updateNext(ready));
  }

  const topOf = () => blocks[0]?.drawn?.rows[0]?.getBoundingClientRect().top ?? 0;

  /** What is drawn is on the screen first: measuring it any sooner, the browser would lay it out twice. */
  function updateOncePainted(): void {
    stopNext();
    stopNext = timers.nextFrame(() => {
      stopNext = timers.after(0, () => update(0));
    });
  }

  /** Rows that came may be lower than their place was, which the browser knows once it has drawn them. */
  function lookAgain(ready: number): void {
    stopNext();
    // Who has scrolled on meanwhile sees other rows with the next frame.
    stopNext = timers.after(0, () => (topOf() === lastTop ? update(ready) : updateNext(ready)));
  }

  function update(ready: number): void {
    if (!isOurs() || host.getClientRects().length === 0) return;
    stopNext();
    if (hasOtherColumns()) {
      keepingFocus(host, () => {
        host.replaceChildren();
        drawShown();
      });
      updateNext(ready);
      return;
    }
    const screen = window.innerHeight;
    const isJump = Math.abs(topOf() - lastTop) > screen / 2;
    // Wider columns have the whole table laid out: they can wait until somebody has arrived.
    if (!isJump) columns.keep();
    const margin = isJump ? 0 : screen * ready;
    let next = topOf();
    lastTop = next;
    let isOther = measure(blocks[0]);
    const [coming, going]: [number[], Block[]] = [[], []];
    const used = new Set(blocksInUse().flatMap((one) => [one - 1, one, one + 1]));
    // All places are read before anything is written: the browser lays the page out once.
    const isWithin = (top: number, end: number, around: number) => top < screen + around && end > -around;
    for (let at = 0; at < blocks.length; at += 1) {
      const block = blocks[at] as Block;
      const rows = block.drawn?.rows;
      const top = rows?.[0]?.getBoundingClientRect().top ?? next;
      const bottom = rows?.at(-1)?.getBoundingClientRect().bottom;
      next = bottom === undefined ? top + heightOf(block) : bottom + space;
      block.isInSight = isWithin(top, next, 0);
      const isWanted = isWithin(top, next, margin) || used.has(at) || (isEnd(at) && ready === READY);
      if (isWanted && (!rows || block.isOld)) coming.push(at);
      // What is still old after the last step comes anew when somebody is near.
      const isFar = !isWithin(top, next, block.isOld && ready === READY ? margin : screen * 1.5);
      if (rows && isFar && !isWanted && !isEnd(at)) {
        block.height = next - top;
        going.push(block);
      }
    }
    for (const block of going) takeAway(block);
    const { clock } = browserPlatform();
    const end = clock.elapsed() + DRAWING_MS;
    const isLeft = coming.some((at) => {
      if (blocks[at]?.isOld) keepingFocus(host, () => drawBlock(at));
      else drawBlock(at);
      return clock.elapsed() > end && at !== coming.at(-1);
    });
    isOther ||= coming.length > 0 || going.length > 0;
    if (!isOther) return;
    keepPlaces();
    view.drawn = drawnBlocks();
    if (isLeft) updateNextButOne(margin / screen);
    else lookAgain(margin / screen);
  }

  /** On another width rows have another height. */
  function measure(first: Block | undefined): boolean {
    const [top, end] = [first?.drawn?.rows[0], first?.drawn?.rows.at(-1)];
    if (!first || !top || !end) return false;
    const height = (end.getBoundingClientRect().bottom + space - top.getBoundingClientRect().top) / first.length;
    if (Math.abs(height - rowHeight) < 0.5) return false;
    rowHeight = height;
    view.rowHeight = height;
    for (const block of blocks) block.height = undefined;
    return true;
  }

  /** Tiles stand side by side: a block ends where a line does. */
  function hasOtherColumns(): boolean {
    const { display, gridTemplateColumns, rowGap } = getComputedStyle(host);
    space = Number.parseFloat(rowGap) || 0;
    const columns = display === 'grid' ? gridTemplateColumns.split(' ').length : 1;
    const fitting = Math.ceil(BLOCK / columns) * columns;
    if (fitting === size) return false;
    size = fitting;
    return true;
  }

  function show(found: readonly Row[]): void {
    const isAsLong = found.length === shown.length;
    shown = found;
    keepingFocus(host, () => drawShown(isAsLong));
    updateOncePainted();
    getReady();
  }

  return {
    draw(rows, markup, { textOf, isSearched }) {
      all = rows;
      markupOf = markup;
      const textsOf = (list: readonly Row[]) =>
        textOf ? list.map(textOf) : read(list.map(markupOf).join('')).map(({ textContent }) => textContent);
      if (!isSearched) search ??= openListSearch<Row>(frameOf(host), view, () => show(search?.find() ?? all));
      search?.of(rows, textsOf);
      show(search?.find() ?? rows);
    },
    update,
    drawAll() {
      if (!isOurs()) return undefined;
      const before = drawnBlocks();
      // From the end, as each is put before the next one.
      for (const at of [...blocks.keys()].reverse()) if (!blocks[at]?.drawn || blocks[at].isOld) drawBlock(at);
      keepPlaces();
      columns.release();
      return () => {
        // Before anything is measured: the browser would lay out thousands of rows that nobody sees.
        for (const [at, block] of blocks.entries()) if (!before.has(at)) takeAway(block);
        keepPlaces();
        update(READY);
      };
    },
    redraw(row) {
      const place = shown.indexOf(row);
      if (place < 0 || !isOurs()) return false;
      const at = Math.floor(place / size);
      if (blocks[at]?.drawn) keepingFocus(host, () => drawBlock(at, row));
      return true;
    },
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

const tagOf = (markup = '') => markup.slice(0, markup.indexOf('>'));

/**
 * Of a row that is the same otherwise, only the cells that differ: the browser has to draw nothing else. A tile of the same goods
 * stays, with the focus that a tap has given it; for others it never does: the finger may still be on it.
 */
function renewed(row: HTMLElement, next: HTMLElement, hasSameTag: boolean): HTMLElement {
  const [cells, others] = [[...row.children], [...next.children]];
  const isSameRow = row.localName === 'tr' && hasSameTag && cells.length === others.length;
  if (!isSameRow && !(isTile(row) && isTile(next) && haveSameNames(row, next))) {
    row.replaceWith(next);
    return next;
  }
  if (!hasSameTag) takeAttributes(row, next);
  for (const cell of cells.slice(others.length)) cell.remove();
  for (const [at, other] of others.entries()) {
    const cell = cells[at];
    if (!cell) row.append(other);
    else if (!cell.isEqualNode(other)) cell.replaceWith(other);
  }
  return row;
}

const isTile = ({ localName }: Element) => localName === 'button';

function takeAttributes(element: Element, from: Element): void {
  for (const name of element.getAttributeNames()) if (!from.hasAttribute(name)) element.removeAttribute(name);
  for (const { name, value } of from.attributes) {
    if (element.getAttribute(name) !== value) element.setAttribute(name, value);
  }
}

function fragmentOf(nodes: readonly Node[]): DocumentFragment {
  const fragment = document.createDocumentFragment();
  fragment.append(...nodes);
  return fragment;
}

/** Keeps the place of rows, whatever those look like. In a table the browser puts a cell around it. */
function gapIn(host: Element): HTMLElement {
  const gap = document.createElement(GAPS[host.localName] ?? 'div');
  gap.ariaHidden = 'true';
  gap.style.cssText = GAP_STYLE;
  return gap;
}

const GAPS: Readonly<Record<string, string>> = { tbody: 'tr', ul: 'li', ol: 'li' };
const GAP_STYLE =
  'display:block!important;grid-column:1/-1;min-block-size:0!important;margin:0!important;padding:0!important;border:0!important';

/** What scrolls sideways around a table belongs to it. */
const frameOf = (host: Element): Element => host.closest('.scroll, .table-wrap') ?? host.closest('table') ?? host;

/**
 * Rows that come and go would have the columns move, and the browser measure every cell for them: they keep the width that they
 * had with the first ones, until a row needs more.
 */
function columnKeeper(host: Element) {
  let keptAt = 0;
  let looked = new WeakSet<Element>();
  const headingsOf = (table: HTMLTableElement) => [...(table.tHead?.rows[0]?.cells ?? [])];

  function release(): void {
    const table = host.closest('table');
    if (!table || keptAt === 0) return;
    for (const heading of headingsOf(table)) heading.style.width = '';
    table.style.tableLayout = '';
    keptAt = 0;
    looked = new WeakSet();
  }

  /** Only those that came since. */
  function isTooNarrow(): boolean {
    const rows = [...host.children].filter((row) => !looked.has(row));
    for (const row of rows) looked.add(row);
    return rows.some((row) => [...row.children].some((cell) => cell.scrollWidth > cell.clientWidth + 1));
  }

  function keep(): void {
    const table = host.closest('table');
    if (!table || (table.offsetWidth === keptAt && !isTooNarrow())) return;
    release();
    const { display, minWidth } = getComputedStyle(table);
    // Without room for columns the rows may stand below each other.
    if (display !== 'table') return;
    const { offsetWidth: width } = table;
    const headings = headingsOf(table);
    const widths = headings.map(({ offsetWidth }) => offsetWidth);
    for (const [at, heading] of headings.entries()) heading.style.width = `${((widths[at] ?? 0) / width) * 100}%`;
    // What is wider than a phone grows with its texts.
    if (minWidth !== 'max-content') table.style.tableLayout = 'fixed';
    keptAt = width;
  }

  return { keep, release };
}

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
function getReady(ready = READY_STEP, wait = AT_REST_MS): void {
  stopWaiting();
  stopWaiting = browserPlatform().timers.after(wait, () => {
    updateAll(ready);
    if (ready < READY) getReady(ready + READY_STEP, 0);
  });
}

const isByKeyboard = ({ target }: Event) => target instanceof Element && target.matches(':focus-visible');

function startWatching(): IntersectionObserver {
  const follow = () => {
    updateAll(READY_STEP);
    getReady();
  };
  document.addEventListener('scroll', follow, { capture: true, passive: true });
  // Somebody goes through the rows by keyboard. A field elsewhere needs none of them, nor does a tap: it finds what is there.
  document.addEventListener('focusin', (event) => isOfLongList(event) && isByKeyboard(event) && follow());
  window.addEventListener('resize', follow);
  window.addEventListener('beforeprint', () => {
    // What was put together for paper is printed alone, and has its rows already.
    if (document.querySelector('#print-area > *')) return;
    for (const host of document.querySelectorAll('[data-long-list]')) {
      if (host.getClientRects().length > 0) lists.get(host)?.drawAll();
    }
  });
  window.addEventListener('afterprint', follow);
  return new IntersectionObserver((changes) => {
    for (const { target, isIntersecting } of changes) {
      if (isIntersecting) inSight.add(target);
      else inSight.delete(target);
      lists.get(target)?.update(0);
    }
    getReady();
  });
}
