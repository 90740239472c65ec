/*
 * Builds a settings section whose button has the server compare sales and purchases with their
 * lines, and shows the answer beneath it. A click first asks for confirmation in a dialog, then
 * posts the request and turns the answer or the failure into phrases for the result line.
 * Visibility follows the person's access and is worked out again when access or tenant changes.
 */
import { isRecord } from '../../../../packages/shared/record.ts';
import { answerOf } from '../../../core/answer-of.ts';
import { element } from '../../../core/element.ts';
import { type Phrase, tell } from '../../../core/phrases.ts';
import { gotNoAnswer } from '../../../shared/api-error.ts';
import { listen } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { newArea } from './groups.ts';

/**
 * Shown both when nobody is signed in and when the request got no answer.
 */
const CONNECT = 'Connect and sign in to check the ledger.';

/**
 * Counts the dialogs so that each heading gets an id of its own for aria-labelledby: the first is
 * ledgerRebuildTitle-1, the next ledgerRebuildTitle-2.
 */
let dialogs = 0;

/** Has the server check every sale and purchase against its own lines. The books stay as they are. */
export function maintenanceArea(signal: AbortSignal): HTMLDetailsElement {
  const start = element('button', { type: 'button', class: 'btn' }, 'Check the ledger…');
  const result = element('p', { role: 'status' });
  const area = newArea('Sync and maintenance');
  area.append(
    element(
      'div',
      { class: 'card' },
      element('h3', {}, 'Check the ledger'),
      element(
        'p',
        { class: 'muted' },
        'Checks every sale and purchase against its own lines and lists any that disagree. It changes nothing in your books.',
      ),
      start,
      result,
    ),
  );

  // The button is disabled only after the confirmation, so a canceled dialog leaves it usable.
  // checkLedger turns its failures into phrases instead of throwing, which is why the button can
  // be enabled again without a finally.
  start.addEventListener('click', async () => {
    if (!(await isConfirmed())) return;
    start.disabled = true;
    tell(result, 'Checking the ledger…');
    tell(result, ...(await checkLedger()));
    start.disabled = false;
  });

  // Only a plain false hides the section. While the access object is absent the comparison is with
  // undefined, and the section stays visible.
  const refresh = () => {
    area.hidden = globalThis.ZarlenBusinessAccess?.may('POST', '/ledger/rebuild') === false;
  };
  for (const event of ['zarlen:access-painted', 'zarlen:tenant-active', 'zarlen:tenant-reset'] as const) {
    listen(window, event, refresh, { signal });
  }
  // A result on show is about the books of the tenant that was active before.
  listen(window, 'zarlen:tenant-reset', () => result.replaceChildren(), { signal });
  refresh();
  return area;
}

/**
 * The form has the method "dialog", so a button closes it with its own value as the answer.
 * Anything but 'rebuild' counts as a no, including the empty value of Cancel.
 */
async function isConfirmed(): Promise<boolean> {
  dialogs += 1;
  const id = `ledgerRebuildTitle-${dialogs}`;
  const answer = (value: string, text: string, look: string) => element('button', { value, class: look }, text);
  const dialog = element(
    'dialog',
    { 'aria-labelledby': id },
    element(
      'form',
      { method: 'dialog', class: 'dialog' },
      element('h2', { id }, 'Check the ledger?'),
      element(
        'p',
        {},
        'This reads every sale and purchase and checks each against its lines. Nothing is posted, changed or deleted. It can take a minute on a large book.',
      ),
      element(
        'div',
        { class: 'dialog__actions' },
        answer('', 'Cancel', 'btn'),
        answer('rebuild', 'Check the ledger', 'btn btn--primary'),
      ),
    ),
  );
  return (await answerOf(dialog)) === 'rebuild';
}

/**
 * Throws inside the try are meant for the catch below, so the caller gets phrases to show in every
 * case.
 */
async function checkLedger(): Promise<Phrase[]> {
  try {
    const uploader = globalThis.ZarlenUploader;
    if (!uploader?.isAuthenticated()) throw new Error(CONNECT);
    const answer = await uploader.post('/ledger/rebuild', {});
    if (isRecord(answer) && answer.status === 'consistent') {
      return ['Every sale and purchase agrees with its own lines. Nothing was changed.'];
    }
    // An answer that is neither consistent nor diverged must not pass for a good result, so it is
    // treated as a failure.
    if (!isRecord(answer) || answer.status !== 'diverged') throw new Error('The ledger check returned no result.');
    const values = { sales: countOf(answer.sales_diverged), purchases: countOf(answer.purchases_diverged) };
    const message =
      '{sales} sales and {purchases} purchases disagree with their own lines. Nothing was changed; review them with your accountant.';
    // The sentence and its values form a single phrase, hence the array within the array.
    return [[message, values]];
  } catch (error) {
    // With the empty fallback, an error without a reason of its own ends in the general sentence.
    const reason = gotNoAnswer(error) ? CONNECT : reasonOf(error, '');
    return [reason || 'The ledger check failed.', 'Nothing was changed.'];
  }
}

/**
 * A count that is missing or not a number becomes 0: "3" gives 3, undefined gives 0.
 */
const countOf = (value: unknown) => Number(value) || 0;
