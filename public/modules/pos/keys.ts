/*
 * Hands the shared key handling this page's own actions: typed and scanned goods go to `goods`,
 * steps to `bill`, and going on leads either to the tendered amount or to `complete`.
 */
import { topLayer } from '../../services/shell-accessibility/layers.ts';
import { bindTillKeys, NO_PRICE } from '../../services/till/till-keys.ts';
import type { Bill } from './bill.ts';
import type { Goods } from './goods.ts';
import { field, type TillPage } from './page.ts';
import { tenderProblem } from './ticket.ts';

/** Gives the till the same keys as the owner's. */
export function bindKeys(page: TillPage, bill: Bill, goods: Goods, complete: () => void): void {
  const { active, review } = page;
  const { search } = goods;
  const tender = field(page, 'tender');

  function goOn(): void {
    // An intent in the review goes straight to `complete`, whatever stands in the tender field.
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
      // Without figures the tender can't be judged, so `goOn` calls `complete` instead.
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
      addBeside: (code) => goods.addScanned(code, NO_PRICE),
      goOn,
    },
    page,
  );
}
