/*
 * Shows the person the sales and purchases that the device kept instead of posting, first as a
 * counter in the top bar and then as a dialog. Page events make the counter read the drafts again;
 * a click on it opens the dialog with one entry for each draft found at that moment. Entries can
 * be discarded, and a purchase without registered medicine can also be posted again after review.
 * These actions go through `run`, which blocks a second press and writes the outcome only while
 * the dialog still belongs to the same owner.
 */
import { element } from '../../core/element.ts';
import { icons } from '../../core/icons.ts';
import { focusIfLost } from '../../core/persons-place.ts';
import { tell } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { agrees } from '../dialogs/ask-above.ts';
import { type OwnedDialog, openOwnedDialog } from '../dialogs/owned-dialog.ts';
import { asksOfCount, withCountAnswer } from '../reviews/count-question.ts';
import type { OfflineSalesDesk } from './offline-sales.ts';
import { ownerOfBook } from './offline-sales-access.ts';
import { offlineSalesBook } from './offline-sales-book.ts';
import { BY_LOT, medicineIn } from './offline-stock-policy.ts';
import type { OfflineStockDraft } from './offline-stock-policy-drafts.ts';
import { draftTerms } from './stock-draft-terms.ts';

/** What the list does with the drafts of the open book. */
export type StockDraftActions = Pick<
  OfflineSalesDesk,
  'stockDrafts' | 'discardStockDraft' | 'refreshStockPolicy' | 'createDurableOfflinePurchase'
>;

/**
 * The count can change without a draft being touched. Drafts whose document is already in the book
 * are left out of the list, so a saved sale or a download can lower it, and a book that goes away
 * brings it to zero.
 */
const COUNT_AGAIN_AFTER = [
  'zarlen:stock-drafts-changed',
  'zarlen:offline-sales-ready',
  'zarlen:offline-sale-saved',
  'zarlen:counter-sale-saved',
  // What the server has sold of them comes with the next download.
  'zarlen:sync:complete',
  'zarlen:tenant-reset',
  'zarlen:session-cleared',
  'zarlen:book-lock',
] as const;

/**
 * Is the button's id, by which a second installation is noticed, and also the stem of the id of
 * the dialog's title.
 */
const BUTTON = 'offlineStockDrafts';

/**
 * Puts the button into the top bar that counts the sales and purchases which the device kept instead of posting them. It
 * shows only while there are any, and opens their list.
 */
export function installOfflineStockDraftUI({ page }: Pick<Platform, 'page'>, actions: StockDraftActions): void {
  const place = globalThis.document?.querySelector('#zarlenRoot .topbar .tb-right');
  // Registration installs this anew whenever a different book is registered. The check for an
  // existing button keeps that from adding a second one with its own listeners.
  if (!place || document.getElementById(BUTTON)) return;
  const label = element('span', { class: 'recovery-label', 'data-i18n-template': 'Stock drafts ({count})' });
  const compact = element('span', { class: 'recovery-label-compact', 'aria-hidden': 'true' });
  const button = element('button', { type: 'button', class: 'btn', id: BUTTON, hidden: '' }, label, compact);

  // Starts undefined rather than 0, so the first `recount` writes the label even when there are no
  // drafts.
  let shown: number | undefined;
  function recount(): void {
    const count = countOf(actions);
    // Each sale comes by here, and what is written anew in the top bar has the browser look at the whole page.
    if (count === shown) return;
    shown = count;
    button.hidden = count === 0;
    label.dataset.i18nValues = JSON.stringify({ count });
    label.textContent = `Stock drafts (${count})`;
    compact.textContent = String(count);
  }

  button.addEventListener('click', () => openDrafts(page, actions, button));
  for (const event of COUNT_AGAIN_AFTER) listen(page, event, recount);
  button.insertAdjacentHTML('afterbegin', icons.box);
  place.append(button);
  // Drafts of an earlier session may already wait in the book, and no event would announce them.
  recount();
}

/** How many drafts wait. Without an open book there is nothing to show. */
function countOf({ stockDrafts }: StockDraftActions): number {
  try {
    return stockDrafts().length;
  } catch {
    return 0;
  }
}

function openDrafts(page: Platform['page'], actions: StockDraftActions, invoker: HTMLElement): void {
  const title = `${BUTTON}Title`;
  const status = element(
    'p',
    { role: 'status' },
    'Reconnect, refresh checks, and review the original form before saving. No draft is posted automatically.',
  );
  const refresh = element('button', { type: 'button', class: 'btn' }, 'Refresh product checks');
  const close = element('button', { type: 'button', class: 'btn' }, 'Close');
  const list = element('div', { class: 'dialog' });
  const dialog = element(
    'dialog',
    { class: 'overlay__panel confirmation', 'aria-labelledby': title },
    element(
      'div',
      { class: 'dialog' },
      element('h2', { id: title }, 'Stock drafts and retained requests'),
      list,
      status,
      element('div', { class: 'dialog__actions' }, refresh, close),
    ),
  );
  // Read before the dialog opens: if the book can't be read, this throws and no empty dialog is
  // left standing. The list is a snapshot, so a draft kept later appears when the dialog is opened
  // again.
  const drafts = actions.stockDrafts();
  const shown = openOwnedDialog(page, dialog, { owner: ownerOfBook(), invoker });
  // The entries come after opening because their buttons need the opened dialog to ask whether it
  // is still current.
  list.append(...drafts.map((draft) => draftEntry(draft, actions, shown, close)));

  refresh.addEventListener('click', () =>
    run(refresh, shown, status, async () => {
      // This only renews how products are classified. The drafts themselves stay, and a failure,
      // such as not being signed in, appears as the status text.
      await actions.refreshStockPolicy();
      return 'Product checks refreshed. Review the original draft. Registered medicine still requires an online lot-aware workflow.';
    }),
  );
  close.addEventListener('click', shown.close);
  close.focus();
}

/**
 * Builds one entry in steps that end early: a sale can only be discarded, and so can a purchase
 * with registered medicine. Only what remains gets the review box and the retry button.
 */
function draftEntry(
  draft: OfflineStockDraft,
  { createDurableOfflinePurchase, discardStockDraft, stockDrafts }: StockDraftActions,
  shown: OwnedDialog,
  close: HTMLElement,
): HTMLElement {
  const { path, body, reason } = draft;
  const isPurchase = /\/purchases\/?$/.test(path);
  const outcome = element('p', { role: 'status' }, reason);
  const discard = element('button', { type: 'button', class: 'btn' }, 'Discard');
  const buttons = element('div', { class: 'toolbar' }, discard);
  const content = element(
    'div',
    { class: 'dialog' },
    outcome,
    ...draftTerms(offlineSalesBook(), draft),
    element(
      'details',
      {},
      element('summary', {}, 'Original request details'),
      element('pre', { class: 'request-text' }, JSON.stringify(body, null, 2)),
    ),
    buttons,
  );
  const entry = element(
    'details',
    { class: 'card' },
    element(
      'summary',
      {},
      element('span', {}, isPurchase ? 'Purchase' : 'Sale'),
      ' ',
      element('bdi', { 'data-no-i18n': '' }, String(body.id)),
    ),
    content,
  );
  discard.addEventListener('click', () =>
    run(discard, shown, outcome, async () => {
      const isSure = await agrees(shown, {
        title: 'Discard this draft?',
        question: 'It was never posted. Discard it once you have entered it in another way, or no longer need it.',
        yes: element('button', { class: 'btn btn--danger', value: 'yes' }, 'Discard'),
      });
      // `run` writes whatever the action gives, so returning the reason puts the original text
      // back after a "no".
      if (!isSure || !shown.isCurrent()) return reason;
      await discardStockDraft(String(body.id));
      // Closing the dialog with its last draft also makes `run` stop before it writes an outcome
      // into the removed entry.
      if (stockDrafts().length === 0) shown.close();
      entry.remove();
      focusIfLost(close);
      return '';
    }),
  );
  // A sale is reviewed where it is made: at the till.
  if (!isPurchase) return entry;
  const medicine = medicineIn(body, offlineSalesBook());
  if (medicine) {
    tell(outcome, [BY_LOT, { name: medicine }]);
    return entry;
  }

  const reviewed = element('input', { type: 'checkbox', 'data-no-draft': '' });
  const retry = element(
    'button',
    { type: 'button', class: 'btn btn--primary', disabled: '' },
    'Retry original purchase',
  );
  const review = element(
    'label',
    { class: 'check' },
    reviewed,
    ' ',
    element('span', {}, 'I reviewed the original supplier, date, quantities, tax and document ID.'),
  );
  // Retry follows the box in both directions, so clearing it blocks the button again.
  reviewed.addEventListener('change', () => {
    retry.disabled = !reviewed.checked;
  });
  // Empty at first; it is filled only when a failed retry turns out to need an answer about a
  // count, which the next press then sends along.
  const question = element('div', {});
  retry.addEventListener('click', () =>
    run(retry, shown, outcome, async () => {
      // Works on a copy, so an answer added for this attempt doesn't change the kept request. The
      // error is thrown again because `run` has to show it.
      await createDurableOfflinePurchase(path, withCountAnswer(structuredClone(body), question)).catch((error) => {
        asksOfCount(question, error);
        throw error;
      });
      // The purchase is now in the book, so neither retrying nor discarding applies and all
      // controls go. Focus moves to Close here, since `run` doesn't focus a button that has left
      // the page.
      if (shown.isCurrent()) {
        review.remove();
        question.remove();
        buttons.remove();
        focusIfLost(close);
      }
      return `Saved locally, pending synchronization: ${body.id}`;
    }),
  );
  buttons.before(review, question);
  buttons.prepend(retry);
  return entry;
}

/** One press starts one action. Its outcome, or why it failed, is shown while the dialog still stands. */
async function run(
  button: HTMLButtonElement,
  shown: OwnedDialog,
  outcome: HTMLElement,
  action: () => Promise<string>,
): Promise<void> {
  if (!shown.isCurrent()) return;
  // Disabled before the action starts, so a double click can't post or discard twice.
  button.disabled = true;
  const message = await action().catch((error: unknown) => reasonOf(error));
  // Asked again after the wait: meanwhile the dialog may have been closed, and its outcome would
  // have no place.
  if (!shown.isCurrent()) return;
  outcome.textContent = message;
  button.disabled = false;
  // A disabled button loses the focus.
  if (button.isConnected) focusIfLost(button);
}
