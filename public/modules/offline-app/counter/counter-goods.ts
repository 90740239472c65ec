import { oneStop } from '../../../core/one-stop.ts';
import { afterQuiet } from '../../../platform/after-quiet.ts';
import type { CounterValues } from '../../../services/till/shell-pos/values.ts';
import { posScreen } from '../../../services/till/shell-pos.ts';
import type { Shell } from '../context.ts';

/** The goods to tap, which follow what is looked for. */
export interface CounterGoods {
  /** False until the goods are drawn for the first time. */
  areDrawn(): boolean;
  /**
   * Draws the goods as they are now. `changed` names those that have another line on the bill, where nothing else has
   * changed.
   */
  draw(changed: readonly string[]): void;
  /** Draws other goods, from their beginning. */
  drawOthers(): void;
  /** Draws other goods in the next pause of whoever is typing. */
  drawOthersSoon(): void;
  /** Other goods were looked for, and wait for a pause in the typing. */
  isBehind(): boolean;
}

/** A scanner types a dozen characters in this time, and nobody looks at the goods between two of them. */
const TYPING_PAUSE_MS = 80;

export function createCounterGoods(
  { $, COUNTER_STATE: bill, platform }: Pick<Shell, '$' | 'COUNTER_STATE' | 'platform'>,
  values: CounterValues,
): CounterGoods {
  const grid = $('#posGrid');
  /** What was looked for when the goods were drawn. */
  let drawnFor: string | undefined;
  let isScrolled = false;
  const typing = afterQuiet(platform, TYPING_PAUSE_MS, drawOthers);
  const lookedFor = () => JSON.stringify([bill.cat, bill.q.trim().toLowerCase()]);

  function draw(changed: readonly string[]): void {
    // What a scanner typed is gone again, and the same goods stand there.
    if (drawnFor !== lookedFor()) {
      drawOthers();
      return;
    }
    typing.stop();
    const isDrawn = changed.length > 0 && changed.every((code) => posScreen.posTile(values, code));
    if (!isDrawn) posScreen.posGrid(values);
  }

  function drawOthers(): void {
    typing.stop();
    drawnFor = lookedFor();
    posScreen.posGrid(values);
    // Asking where it stands would lay out the page with every letter.
    if (isScrolled) grid?.scrollTo({ top: 0 });
    isScrolled = false;
  }

  if (grid) oneStop(grid);
  grid?.addEventListener('scroll', () => {
    isScrolled = true;
  });

  return {
    areDrawn: () => drawnFor !== undefined,
    draw,
    drawOthers,
    drawOthersSoon: typing.wait,
    isBehind: typing.isWaiting,
  };
}
