import type { WrittenRows } from './renew-rows.ts';

/** Rows of a long list that come and go on the page together. */
export interface Block {
  /** Its place among the blocks. */
  readonly at: number;
  /** How many rows it has. */
  readonly length: number;
  /** The rows while they stand on the page. */
  drawn?: WrittenRows | undefined;
  /** The rows are still those of the last drawing: nobody sees them, and they follow in steps. */
  isOld?: boolean;
  /** The block was on the screen when somebody last looked. */
  isInSight?: boolean;
  /** Keeps the place of the blocks before it that don't; that of the last one also its own, until it is drawn. */
  gap?: HTMLElement | undefined;
  /** The height that the block had on the page, with the space to the next one. */
  height?: number | undefined;
}

/** What a row takes up, as it was measured last. */
export interface RowSizes {
  row: number;
  /** The space between two rows. */
  space: number;
}

/** How far somebody sees, and what is wanted beyond it. */
export interface Sight {
  readonly screen: number;
  /** How far above and below the screen rows stand ready. */
  readonly margin: number;
  /** How far away they are taken off the page. */
  readonly far: number;
  /** Nobody scrolls: what is in sight stays where it is. To hold it under a finger that moves would halt that. */
  readonly isAtRest: boolean;
  /** The last step after nobody scrolls any more. */
  readonly isLast: boolean;
}

/** The blocks of a list. A ledger of years has more than a hundred thousand, and to go through them would keep a phone busy. */
export interface Blocks {
  readonly count: number;
  /** How many rows each has. The last one may have fewer. */
  readonly perBlock: number;
  /** By their places. Those that nobody has come near are missing: nothing is known of them. */
  readonly near: Map<number, Block>;
}

/** The block at a place, to be drawn or measured. */
export function blockAt({ near, perBlock }: Blocks, at: number): Block {
  const block = near.get(at) ?? { at, length: perBlock };
  near.set(at, block);
  return block;
}

/** Those that somebody has come near, from the top of the list on. */
export const inOrder = ({ near }: Blocks): Block[] => [...near.values()].sort((one, other) => one.at - other.at);

/** Where the list begins on the screen. */
export const topOf = ({ near }: Blocks): number => near.get(0)?.drawn?.rows[0]?.getBoundingClientRect().top ?? 0;

const heightOf = ({ height, length }: Block, { row }: RowSizes) => height ?? row * length;

/** The first and the last block are kept drawn, so that the list can be entered by keyboard from either side. */
const isEnd = ({ count }: Blocks, at: number): boolean => at === 0 || at === count - 1;

/** Reads where each block stands, from the top of the list on, and so which have to come and which may go. */
export function look(
  host: Element,
  blocks: Blocks,
  sizes: RowSizes,
  { screen, margin, far, isLast }: Sight,
): { readonly coming: readonly number[]; readonly going: readonly Block[] } {
  const [coming, going]: [number[], Block[]] = [[], []];
  const used = new Set(blocksInUse(host, blocks).flatMap((one) => [one - 1, one, one + 1]));
  for (const at of used) if (at >= 0 && at < blocks.count) blockAt(blocks, at);
  const isWithin = (start: number, end: number, around: number) => start < screen + around && end > -around;
  let next = topOf(blocks);
  let after = 0;

  /** Of the blocks before a place of which nothing is known, only those near the screen are looked at. */
  function passTo(place: number): void {
    const height = sizes.row * blocks.perBlock || 1;
    const within = (at: number) => Math.min(Math.max(at, after), place);
    const first = within(after + Math.floor((-margin - next) / height));
    const end = within(after + Math.ceil((screen + margin - next) / height));
    next += (first - after) * height;
    for (let at = first; at < end; at += 1) lookAt(blockAt(blocks, at));
    next += (place - end) * height;
    after = place + 1;
  }

  function lookAt(block: Block): void {
    const { at, drawn } = block;
    const start = drawn?.rows[0]?.getBoundingClientRect().top ?? next;
    const end = drawn?.rows.at(-1)?.getBoundingClientRect().bottom;
    next = end === undefined ? start + heightOf(block, sizes) : end + sizes.space;
    block.isInSight = isWithin(start, next, 0);
    const isWanted = isWithin(start, next, margin) || used.has(at) || (isEnd(blocks, at) && isLast);
    if (isWanted && (!drawn || block.isOld)) coming.push(at);
    // A block that is still old after the last step is taken away, and drawn anew when somebody comes near.
    const isFar = !isWithin(start, next, block.isOld && isLast ? margin : far);
    if (drawn && isFar && !isWanted && !isEnd(blocks, at)) {
      block.height = next - start;
      going.push(block);
    }
  }

  for (const block of inOrder(blocks)) {
    passTo(block.at);
    lookAt(block);
  }
  return { coming, going };
}

/** Puts one element in the place of all rows between two that are drawn. */
export function keepPlaces(host: Element, blocks: Blocks, sizes: RowSizes): void {
  let away = 0;
  let after = 0;
  for (const block of inOrder(blocks)) {
    away += (block.at - after) * blocks.perBlock * sizes.row;
    after = block.at + 1;
    const first = block.drawn?.rows[0];
    if (!first) away += heightOf(block, sizes);
    if (!first && after < blocks.count) continue;
    if (away > 0) {
      block.gap ??= host.appendChild(gapIn(host));
      if (first && block.gap.nextSibling !== first) first.before(block.gap);
      block.gap.style.setProperty('block-size', `${away - sizes.space}px`, 'important');
    } else {
      block.gap?.remove();
      block.gap = undefined;
    }
    away = 0;
  }
}

/** A screen scrolls by whole pixels. Of many steps, what is left of each would add up. */
let left = 0;

/** Reads where the first rows in sight stand, and gives what scrolls until they stand there again. */
export function holdSight(host: Element, blocks: Blocks): () => void {
  const block = inOrder(blocks).find(({ drawn, isInSight }) => drawn && isInSight);
  const top = () => block?.drawn?.rows[0]?.getBoundingClientRect().top ?? 0;
  const before = top() - left;
  return () => {
    for (let around: Element | null = host; around; around = around.parentElement) around.scrollTop += top() - before;
    left = top() - before;
    if (Math.abs(left) >= 1) left = 0;
  };
}

/** The numbers of the drawn blocks. */
export const drawnOf = ({ near }: Blocks): Set<number> =>
  new Set([...near.values()].flatMap(({ at, drawn }) => (drawn ? [at] : [])));

/** The blocks in which the person is with the keyboard, or has begun to mark text. */
function blocksInUse(host: Element, { near }: Blocks): number[] {
  const inUse = [document.activeElement, document.getSelection()?.anchorNode];
  return inUse.flatMap((node) => {
    if (!node || node === host || !host.contains(node)) return [];
    return [...near.values()].find(({ drawn }) => drawn?.rows.some((row) => row.contains(node)))?.at ?? [];
  });
}

/** The element before which a block that comes has to stand. */
export function firstAfter({ near }: Blocks, at: number): Node | null {
  let after = near.get(at + 1);
  if (!after?.drawn) {
    after = undefined;
    for (const block of near.values()) {
      if ((block.drawn || block.gap) && block.at > at && (!after || block.at < after.at)) after = block;
    }
  }
  return after?.gap ?? after?.drawn?.rows[0] ?? null;
}

export function takeAway(block: Block): void {
  for (const element of [...(block.drawn?.rows ?? []), block.gap]) element?.remove();
  block.drawn = undefined;
  block.gap = undefined;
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
