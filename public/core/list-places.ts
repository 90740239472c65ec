import type { WrittenRows } from './renew-rows.ts';

/** Rows of a long list that come and go on the page together. */
export interface Block {
  /** How many rows it has. */
  readonly length: number;
  /** The rows while they stand on the page. */
  drawn?: WrittenRows | undefined;
  /** The rows are still those of the last drawing: nobody sees them, and they follow in steps. */
  isOld?: boolean;
  /** The block was on the screen when somebody last looked. */
  isInSight?: boolean;
  /** Keeps the place of the blocks before it that don't. */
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
  /** The last step after nobody scrolls any more. */
  readonly isLast: boolean;
}

/**
 * The block at a place, to be changed. Blocks that nobody has come near share one frozen object: a ledger of years has more
 * than a hundred thousand, and making them would keep a phone busy.
 */
export function ownBlock(blocks: Block[], at: number): Block | undefined {
  const block = blocks[at];
  if (!block || !Object.isFrozen(block)) return block;
  const own = { ...block };
  blocks[at] = own;
  return own;
}

/** Where the list begins on the screen. */
export const topOf = (blocks: readonly Block[]): number => blocks[0]?.drawn?.rows[0]?.getBoundingClientRect().top ?? 0;

const heightOf = ({ height, length }: Block, { row }: RowSizes) => height ?? row * length;

/** The first and the last block are always drawn, so that the list can be entered by keyboard from either side. */
export const isEnd = (blocks: readonly Block[], at: number): boolean => at === 0 || at === blocks.length - 1;

/** Reads where each block stands, from the top of the list on, and so which have to come and which may go. */
export function look(
  host: Element,
  blocks: Block[],
  sizes: RowSizes,
  { screen, margin, isLast }: Sight,
): { readonly coming: readonly number[]; readonly going: readonly Block[] } {
  const [coming, going]: [number[], Block[]] = [[], []];
  const used = new Set(blocksInUse(host, blocks).flatMap((one) => [one - 1, one, one + 1]));
  const isWithin = (start: number, end: number, around: number) => start < screen + around && end > -around;
  let next = topOf(blocks);
  for (let at = 0; at < blocks.length; at += 1) {
    let block = blocks[at] as Block;
    const rows = block.drawn?.rows;
    const start = rows?.[0]?.getBoundingClientRect().top ?? next;
    const end = rows?.at(-1)?.getBoundingClientRect().bottom;
    next = end === undefined ? start + heightOf(block, sizes) : end + sizes.space;
    const isInSight = isWithin(start, next, 0);
    if (isInSight !== (block.isInSight ?? false)) {
      block = ownBlock(blocks, at) ?? block;
      block.isInSight = isInSight;
    }
    const isWanted = isWithin(start, next, margin) || used.has(at) || (isEnd(blocks, at) && isLast);
    if (isWanted && (!rows || block.isOld)) coming.push(at);
    // A block that is still old after the last step is taken away, and drawn anew when somebody comes near.
    const isFar = !isWithin(start, next, block.isOld && isLast ? margin : screen * 1.5);
    if (rows && isFar && !isWanted && !isEnd(blocks, at)) {
      block.height = next - start;
      going.push(block);
    }
  }
  return { coming, going };
}

/** Puts one element in the place of all rows between two that are drawn. */
export function keepPlaces(host: Element, blocks: readonly Block[], sizes: RowSizes): void {
  let away = 0;
  for (const block of blocks) {
    const first = block.drawn?.rows[0];
    if (!first) {
      away += heightOf(block, sizes);
      continue;
    }
    if (away > 0) {
      block.gap ??= gapIn(host);
      if (block.gap.nextSibling !== first) first.before(block.gap);
      block.gap.style.setProperty('block-size', `${away - sizes.space}px`, 'important');
    } else {
      block.gap?.remove();
      block.gap = undefined;
    }
    away = 0;
  }
}

/** Reads where the first rows in sight stand, and gives what scrolls until they stand there again. */
export function holdSight(host: Element, blocks: readonly Block[]): () => void {
  const block = blocks.find(({ drawn, isInSight }) => drawn && isInSight);
  const top = () => block?.drawn?.rows[0]?.getBoundingClientRect().top ?? 0;
  const before = top();
  return () => {
    for (let around: Element | null = host; around; around = around.parentElement) around.scrollTop += top() - before;
  };
}

/** The numbers of the drawn blocks. It runs while somebody scrolls, so it doesn't make a list of all blocks first. */
export function drawnOf(blocks: readonly Block[]): Set<number> {
  const drawn = new Set<number>();
  for (let at = 0; at < blocks.length; at += 1) if (blocks[at]?.drawn) drawn.add(at);
  return drawn;
}

/** The blocks in which the person is with the keyboard, or has begun to mark text. */
function blocksInUse(host: Element, blocks: readonly Block[]): number[] {
  const inUse = [document.activeElement, document.getSelection()?.anchorNode];
  return inUse.flatMap((node) => {
    if (!node || node === host || !host.contains(node)) return [];
    return blocks.findIndex(({ drawn }) => drawn?.rows.some((row) => row.contains(node)));
  });
}

/** The element before which a block that comes has to stand. */
export function firstAfter(blocks: readonly Block[], at: number): Node | null {
  let next = at + 1;
  while (next < blocks.length && !blocks[next]?.drawn) next += 1;
  const after = blocks[next];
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
