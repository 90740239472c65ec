import { topLayer } from '../../services/shell-accessibility/layers.ts';
import { barcodesAtEnd, bindTillKeys } from '../../services/till/till-keys.ts';
import type { Bill } from './bill.ts';
import type { Goods } from './goods.ts';
import { field, type TillPage } from './page.ts';
import { tenderProblem } from './ticket.ts';

/** Gives the till the same keys as the owner's. */
export function bindKeys(page: TillPage, bill: Bill, goods: Goods, complete: () => void): void {
  const { root, active, review } = page;
  const { search } = goods;
  const tender = field(page, 'tender');

  /** Somebody scanned one more thing while a figure was being typed: its digits belong to no figure. */
  async function takeBarcodeFrom(input: HTMLInputElement): Promise<void> {
    const text = input.value.trim();
    for (const code of barcodesAtEnd(text)) {
      const product = await goods.find(code).catch(() => undefined);
      if (input.value.trim() !== text || !bill.isOpen()) return;
      if (!product) continue;
      input.value = text.slice(0, -code.length);
      input.dispatchEvent(new Event('input', { bubbles: true }));
      search.focus();
      return goods.addTyped(code);
    }
  }

  function goOn(): void {
    if (!review.intent && needsTender()) {
      tender.focus();
      tender.select();
    } else {
      complete();
    }
  }

  function needsTender(): boolean {
    const ticket = bill.ticket();
    try {
      return ticket.method !== 'Credit' && tenderProblem(ticket, bill.preview()) !== '';
    } catch {
      return false;
    }
  }

  bindTillKeys(
    {
      search,
      isAtWork: () => active() && !review.busy && !topLayer(),
      addTyped: goods.addTyped,
      stepLastLine: bill.stepLast,
      focusFirstTile: goods.focusFirstTile,
      enterIn(input) {
        if (root.contains(input) && input.inputMode === 'decimal') void takeBarcodeFrom(input);
      },
      goOn,
    },
    page,
  );
}
