/*
 * Shows what is left on the opening balance account and lets it be moved to the owner's capital.
 * The loader checks the answer, then draws either a note that nothing is left or the amount with
 * its move button. It shares one held review with the move action: the review keeps a request
 * whose outcome is unknown, and a load that finds zero clears it. After an attempt, successful or
 * not, the section is read again.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { actionButton, serveActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf, refuse } from '../../services/answers/answer-reading.ts';
import { amountMinor, summaryCurrency } from '../../services/financial-summary.ts';
import { liveSaleReview } from '../../services/live-sale-review.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import { type ReviewIntent, sendThrough, submitHeld } from '../../services/reviews/held-submission.ts';
import { signedIn } from '../../shared/owner-snapshot.ts';
import { settingsMarkup } from '../settings/read-only.ts';
import { openSection } from './section.ts';

const UNEXPECTED = 'the server returned an unexpected reply';

/** What balances the opening balances goes to the owner's capital, once they are complete. */
export async function openOpeningEquity(page: Page, host: HTMLElement): Promise<void> {
  // Created before the section because both the loader and `move` work on this one object.
  const review = liveSaleReview<ReviewIntent>(window, 'opening-equity', signedIn());
  const section = openSection(page, host, 'Opening balances could not be loaded:', async () => {
    const { balance, side, capital_account: capital } = fieldsOf(await page.get('/opening-balances/equity'));
    if (typeof balance !== 'string') refuse(UNEXPECTED);
    // Compared in minor units, so the way a zero is written doesn't matter. The check below then
    // refuses a zero that names a side, and an amount that names none.
    const isZero = amountMinor(balance, summaryCurrency()) === 0n;
    // A balance that stands on no side is no balance.
    if (isZero === Boolean(side)) refuse(UNEXPECTED);
    // The held request is dropped only when no submission is running, since a running one still
    // needs it.
    if (isZero) {
      // Whatever was open has gone through.
      if (!review.busy) review.intent = null;
      return html`<p>${inMarkup('Opening Balance Equity is zero. Nothing to move.')}</p>`;
    }
    // Without a capital account there is nowhere to move the balance, so a note takes the place of
    // the button.
    const move = capital
      ? settingsMarkup(actionButton('move', 'Move to Owner Capital', { isMain: true }))
      : html`<p class="note">${inMarkup('This chart has no 3000 Owner Capital account.')}</p>`;
    return html`<div class="dialog"><p>${inMarkup('Opening Balance Equity (3900):')} <b class="num" data-no-i18n>${fmt.money(balance, summaryCurrency())}</b>
      ${inMarkup(side === 'credit' ? 'Credit' : 'Debit')}</p><div>${safeHtml(move)}</div></div>`;
  });

  /** One whose outcome is open goes out again as it was, so that nothing moves twice. */
  async function move(): Promise<void> {
    const result = await submitHeld({
      review,
      active: page.active,
      unconfirmed: 'It isn’t known whether this was moved. Press again: it is never moved twice.',
      // The request id is made together with the intent. Sending a held intent again therefore
      // repeats the same id, where a new one would look like a second move.
      build: () => ({ path: '/opening-balances/transfer-to-capital', body: { id: newRequestId() } }),
      confirm: () =>
        confirmReviewedAction(page.active, {
          title: say('Move Opening Balance Equity to Owner Capital?'),
          message: 'What the business is worth stays the same. It only stands on another account.',
          confirmText: say('Move'),
          danger: true,
        }),
      // An answer counts as success only if it carries the id that was sent; any other reply isn't
      // taken as proof of the move.
      accepts: (answer, { body }) => isRecord(answer) && answer.id === body.id,
      send: (intent) => sendThrough(page, intent),
    });
    // Nothing was sent or settled, so there is no message and no reload.
    if (result.end === 'nothing') return;
    if (result.end === 'saved') {
      page.toast('Opening Balance Equity moved to Owner Capital');
      // Returned, so the action lasts until the new balance has been read.
      return section.load();
    }
    // The reload after a failure shows what the server now holds, which may already be zero if the
    // move did go through.
    page.toast(result.message || 'That could not be done', 'error');
    // Whoever presses again at once needn't wait for it.
    void section.load();
  }
  serveActions(page, host, { move });
  await section.load();
}
