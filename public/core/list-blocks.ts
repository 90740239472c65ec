import { browserPlatform } from '../platform/browser-platform.ts';
import { keepingFocus } from './keep-focus.ts';
import {
  type Blocks,
  blockAt,
  drawnOf,
  firstAfter,
  holdSight,
  keepPlaces,
  look,
  type RowSizes,
  type Sight,
  takeAway,
  topOf,
} from './list-places.ts';
import { readRows, renewRows } from './renew-rows.ts';
import { isNarrow } from './widths.ts';

/** How many rows come and go together, or a few more where they stand side by side: two or three on a phone, which fits. */
const BLOCK = 6;
/** On a phone each row of a table takes several lines. */
const BLOCK_OF_CARDS = 3;
/** The blocks that fill a screen, before anything is measured. */
const FIRST = [0, 1, 2];
const FIRST_ON_A_PHONE = [0, 1];
/** A row's height until one has been seen. */
const ROW_HEIGHT_PX = 48;
/**
 * How long rows may be drawn in one frame. The rest follows with the next frame, so that taps on a slow phone needn't wait
 * after a fast scroll. The browser takes ten times as long again to lay the rows out.
 */
const DRAWING_MS = 1;

/** What is known of a list's rows from the last time that it was on the page. */
export interface RowsSeen {
  rowHeight?: number;
  drawn?: ReadonlySet<number> | undefined;
}

/** The rows of a long list, in blocks that come and go on the page together. What is away keeps its place. */
export interface RowBlocks<Row> {
  /** Whether the rows are still on the page. Something else may have been written into the host. */
  areThere(): boolean;
  /** Where the list begins on the screen. */
  top(): number;
  /** Shows other rows, at the same place of the list. If there are as many, those out of sight are only drawn in later steps. */
  show(rows: readonly Row[]): void;
  /** Tiles stand side by side, and a block ends where a line does. True when that made it necessary to draw anew. */
  fitColumns(): boolean;
  /** Brings the rows that came into sight, and takes away those that are far from it. */
  follow(sight: Sight): 'nothing' | 'part' | 'all';
  /** Draws all rows, as for printing. Gives the function that takes those away again that weren't drawn before. */
  showAll(): () => void;
  /** False when the row isn't among those of the list. */
  redraw(row: Row): boolean;
}

export function createBlocks<Row>(host: Element, seen: RowsSeen, markupOf: (row: Row) => string): RowBlocks<Row> {
  let shown: readonly Row[] = [];
  /** How many rows a block has. */
  const usual = isNarrow() && host.localName === 'tbody' ? BLOCK_OF_CARDS : BLOCK;
  let perBlock = usual;
  let blocks: Blocks = { count: 0, perBlock, near: new Map() };
  const sizes: RowSizes = { row: seen.rowHeight ?? ROW_HEIGHT_PX, space: 0 };
  /** That of the screen when somebody last looked. */
  let width = window.innerWidth;

  const areThere = () => blocks.near.get(0)?.drawn?.rows[0]?.parentNode === host;

  /** Writes a block anew, or only one of its rows. */
  function drawBlock(at: number, only?: Row): void {
    const block = blockAt(blocks, at);
    const old = block.drawn ?? { rows: [], written: [] };
    const markup = (row: Row, index: number) => (only && row !== only && old.written[index]) || markupOf(row);
    const entries = shown.slice(at * perBlock, at * perBlock + block.length).map(markup);
    let rows: readonly HTMLElement[];
    if (old.rows.length === entries.length) {
      rows = renewRows(host, old, entries);
    } else {
      rows = readRows(host, entries.join(''));
      host.insertBefore(fragmentOf(rows), firstAfter(blocks, at));
    }
    block.drawn = { rows, written: entries };
    if (!only) block.isOld = false;
    for (const [index, row] of rows.entries()) {
      // The first row is that of the headings.
      if (row.localName === 'tr') row.ariaRowIndex = String(at * perBlock + index + 2);
    }
  }

  function drawShown(mayWait = false): void {
    const isThere = areThere();
    const wasDrawn = isThere ? drawnOf(blocks) : seen.drawn;
    const count = Math.max(1, Math.ceil(shown.length / perBlock));
    const lengthOf = (at: number) => Math.min(perBlock, shown.length - at * perBlock);
    if (!isThere) host.replaceChildren();
    const before = isThere ? blocks.near.values() : [];
    blocks = { count, perBlock, near: new Map() };
    for (const block of before) {
      const isAsLong = block.length === lengthOf(block.at);
      if (!isAsLong || !block.drawn) takeAway(block);
      if (isAsLong) blocks.near.set(block.at, block);
    }
    const last = count - 1;
    if (!blocks.near.has(last)) blocks.near.set(last, { at: last, length: lengthOf(last) });
    const isSeen = mayWait && [...blocks.near.values()].some(({ isInSight }) => isInSight);
    // The end of the list comes to a phone a moment later, when nobody waits for it.
    const places = new Set(wasDrawn || !isNarrow() ? [0, ...(wasDrawn ?? FIRST), last] : FIRST_ON_A_PHONE);
    // From the end, as each is put before the next one.
    for (const at of [...places].filter((at) => at <= last).sort((one, other) => other - one)) {
      const block = blockAt(blocks, at);
      if (isSeen && block.drawn && !block.isInSight) block.isOld = true;
      else drawBlock(at);
    }
    keepPlaces(host, blocks, sizes);
    const table = host.closest('table');
    if (table) table.ariaRowCount = String(shown.length + 1);
  }

  /** Measures a row, which has another height on another width. True when that has changed. */
  function measure(): boolean {
    const first = blocks.near.get(0);
    const [start, end] = [first?.drawn?.rows[0], first?.drawn?.rows.at(-1)];
    if (!first || !start || !end) return false;
    const height =
      (end.getBoundingClientRect().bottom + sizes.space - start.getBoundingClientRect().top) / first.length;
    if (Math.abs(height - sizes.row) < 0.5) return false;
    sizes.row = height;
    seen.rowHeight = height;
    for (const block of blocks.near.values()) block.height = undefined;
    return true;
  }

  /** Draws blocks until the time of this frame is over. True when some are left. */
  function bring(coming: readonly number[]): boolean {
    const { clock } = browserPlatform();
    const end = clock.elapsed() + DRAWING_MS;
    return coming.some((at) => {
      if (blocks.near.get(at)?.isOld) keepingFocus(host, () => drawBlock(at));
      else drawBlock(at);
      return clock.elapsed() > end && at !== coming.at(-1);
    });
  }

  return {
    areThere,
    top: () => topOf(blocks),
    show(rows) {
      const isAsLong = rows.length === shown.length;
      shown = rows;
      keepingFocus(host, () => drawShown(isAsLong));
    },
    fitColumns() {
      const { display, gridTemplateColumns, rowGap } = getComputedStyle(host);
      sizes.space = Number.parseFloat(rowGap) || 0;
      const columns = display === 'grid' ? gridTemplateColumns.split(' ').length : 1;
      const fitting = Math.ceil(usual / columns) * columns;
      if (fitting === perBlock) return false;
      perBlock = fitting;
      keepingFocus(host, () => {
        host.replaceChildren();
        drawShown();
      });
      return true;
    },
    follow(sight) {
      const isMeasured = measure();
      // All places are read before anything is written: the browser lays the page out once.
      const { coming, going } = look(host, blocks, sizes, sight);
      // The same row stays in sight, though those above it get another height as they come, or all as the phone is turned.
      const isTurned = width !== window.innerWidth;
      const scrollBack = isTurned || sight.isAtRest ? holdSight(host, blocks) : undefined;
      width = window.innerWidth;
      for (const block of going) takeAway(block);
      const isLeft = bring(coming);
      if (!isMeasured && coming.length === 0 && going.length === 0) return 'nothing';
      keepPlaces(host, blocks, sizes);
      scrollBack?.();
      seen.drawn = drawnOf(blocks);
      return isLeft ? 'part' : 'all';
    },
    showAll() {
      const before = drawnOf(blocks);
      // From the end, as each is put before the next one.
      for (let at = blocks.count - 1; at >= 0; at -= 1) {
        const block = blockAt(blocks, at);
        if (!block.drawn || block.isOld) drawBlock(at);
      }
      keepPlaces(host, blocks, sizes);
      return () => {
        for (const block of blocks.near.values()) if (!before.has(block.at)) takeAway(block);
        keepPlaces(host, blocks, sizes);
      };
    },
    redraw(row) {
      const place = shown.indexOf(row);
      if (place < 0 || !areThere()) return false;
      const at = Math.floor(place / perBlock);
      if (blocks.near.get(at)?.drawn) keepingFocus(host, () => drawBlock(at, row));
      return true;
    },
  };
}

function fragmentOf(nodes: readonly Node[]): DocumentFragment {
  const fragment = document.createDocumentFragment();
  fragment.append(...nodes);
  return fragment;
}
