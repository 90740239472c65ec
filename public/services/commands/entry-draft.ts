/*
 * Shows what was understood from a message and lets it go on only after the person has ticked it
 * as checked. The markup of the draft has to stand in the area first, because askToConfirm appends
 * to it: the caller's form or else a choice of party, then the tick and the button. With a form,
 * the form's own confirm finishes the entry. Without one, the draft goes to `review` together with
 * the chosen party.
 */
import { busy } from '../../core/busy-button.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, ownText, type Phrase } from '../../core/phrases.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { AiEntryDraft, AiEntryOptions } from '../../shared/voice-services.ts';
import type { EntryStage } from './entry-face.ts';

/**
 * The wording for one kind of draft. A kind that is missing from the map below is still
 * summarised, but without debit and credit.
 */
interface Kind {
  readonly title: string;
  readonly debit: string;
  readonly credit: string;
  /** Somebody's account has to be chosen. */
  readonly hasParty?: true;
}

/** Directions only. The accounts are chosen in the form that posts. */
const KINDS = new Map<string, Kind>([
  [
    'customer_receipt',
    {
      title: 'Customer receipt · وصولی',
      debit: 'Cash or bank · choose where the money came in',
      credit: 'Customer receivable · verify customer and invoice',
      hasParty: true,
    },
  ],
  [
    'supplier_payment',
    {
      title: 'Supplier payment · ادائیگی',
      debit: 'Supplier payable · verify supplier and bill',
      credit: 'Cash or bank · choose where the money went out',
      hasParty: true,
    },
  ],
  [
    'expense',
    {
      title: 'Expense · خرچ',
      debit: 'Expense · choose what for',
      credit: 'Cash/bank or payable · verify payment terms',
    },
  ],
  [
    'transfer',
    {
      title: 'Cash / bank transfer · منتقلی',
      debit: 'Where it went · choose the account',
      credit: 'Where it came from · choose the account',
    },
  ],
]);

/**
 * What the confirmation needs from the box around it.
 */
interface Box {
  /** The box is there, and the person is still the same. */
  isOwn(): boolean;
  showStage(stage: EntryStage): void;
  /** Without a problem it takes the last one away. */
  refuse(problem?: Phrase): void;
}

/** Has the person check a draft that is shown, and goes on with it. */
export function askToConfirm(
  area: HTMLElement,
  draft: AiEntryDraft,
  { prepare, review }: Pick<AiEntryOptions, 'prepare' | 'review'>,
  { isOwn, showStage, refuse }: Box,
): void {
  // Put into the area before `prepare` runs, so the caller fills an element that already has its
  // place. It stays empty if there is no `prepare`.
  const form = document.createElement('div');
  area.append(form);
  const accounting = prepare?.(draft, form);
  // Appended as markup at the end, which leaves the elements and listeners of the form intact.
  // Setting innerHTML anew would lose them. A draft that lacks its candidates throws here, and the
  // caller reports it.
  area.insertAdjacentHTML('beforeend', (accounting ? '' : partyMarkup(draft)) + confirmMarkup(Boolean(accounting)));
  const verified = area.querySelector('#aiVerified') as HTMLInputElement;
  const party = area.querySelector<HTMLSelectElement>('#aiParty');
  verified.addEventListener('change', () => {
    refuse();
    showStage(verified.checked ? 'confirm' : 'review');
  });
  party?.addEventListener('change', () => refuse());
  if (accounting) {
    // Only what was checked may be recorded, so a change has to be checked again.
    form.addEventListener('input', () => {
      // Unticking in code fires no change event, so the stage has to be set back by hand.
      verified.checked = false;
      showStage('review');
    });
  }
  const button = area.querySelector<HTMLButtonElement>('[data-ai-confirm]');
  button?.addEventListener('click', async () => {
    if (!isOwn()) return;
    // Without a choice of party the value is undefined, not empty, and passes. An empty value
    // means that "Choose a name…" is still selected.
    if (!verified.checked || party?.value === '') {
      return refuse('Check the amount and select the correct name before continuing.');
    }
    showStage('confirm');
    refuse();
    const done = busy(button);
    try {
      // The await keeps a failure inside this try. A promise that was merely returned would skip
      // the catch, and the button would be released too early.
      if (accounting) return void (await accounting.confirm());
      if (!review) throw new Error('The transaction form is unavailable.');
      // The one tick stands for both flags, and this point is reached only with it set. An expense
      // has no choice of party, so its party_id is null.
      await review({ ...draft, party_id: party?.value ?? null, amount_verified: true, party_verified: true });
    } catch (error) {
      // A failure that arrives after the box has closed or the person has changed is not shown.
      if (isOwn()) refuse(reasonOf(error, 'The transaction form is unavailable.'));
    } finally {
      done();
    }
  });
}

/** What the server understood, before the caller's own form. */
export function draftMarkup(draft: AiEntryDraft): string {
  const { kind, party_name, currency, amount, payment_method, purpose, reference } = draft;
  const known = KINDS.get(kind);
  // With party Ahmed, PKR, 5000, cash, old debt and no reference this reads "Ahmed · PKR 5000 ·
  // cash · old debt". An empty reference is left out, so no separator trails.
  const summary = [party_name, `${currency} ${amount}`, payment_method, purpose, ...(reference ? [reference] : [])];
  return html`<h3>${inMarkup(known?.title ?? 'Review entry')}</h3>
    <p dir="auto" data-no-i18n>${summary.join(' · ')}</p>
    ${safeHtml(known ? directionMarkup(known, `${currency} ${amount}`) : '')}`;
}

/**
 * Both sides carry the same amount: an expense of PKR 5000 shows PKR 5000 under debit and under
 * credit.
 */
const directionMarkup = ({ debit, credit }: Kind, amount: string) =>
  html`<section class="card" aria-label="How it would stand in your books">
    <h4>${inMarkup('Suggested debit / credit')}</h4>
    <p>${inMarkup('This is a guess. Choose the accounts, the name and the bills in the form below.')}</p>
    <dl>
      <dt>${inMarkup('Debit')}</dt><dd>${inMarkup(debit)} ${ownText(amount)}</dd>
      <dt>${inMarkup('Credit')}</dt><dd>${inMarkup(credit)} ${ownText(amount)}</dd>
    </dl>
  </section>`;

/** The choice of the party, where the draft needs one. */
function partyMarkup({ kind, party_candidates: candidates }: AiEntryDraft): string {
  // Expenses, transfers and unknown kinds need no party, so missing candidates do not matter for
  // them.
  if (!KINDS.get(kind)?.hasParty) return '';
  // A missing list is an answer that can't be used. An empty list is a valid one: it shows the
  // hint below, and with nothing but the empty choice the confirmation is refused.
  if (!candidates) throw new Error('That wasn’t understood. Say who, how much and what for.');
  // The end of the id tells apart two parties of the same name: "party-1234abcd" shows as
  // "1234abcd". An id of eight characters or fewer is shown whole.
  const options = candidates.map(
    ({ id, name }) => html`<option value="${id}" dir="auto" data-no-i18n>${name} · ${id.slice(-8)}</option>`,
  );
  return html`<label class="f">${inMarkup('Choose the customer or supplier. Mind names that are alike.')}
      <select id="aiParty"><option value="" data-i18n="Choose a name…">Choose a name…</option>${safeHtml(options.join(''))}</select>
    </label>
    ${safeHtml(candidates.length === 0 ? html`<p>${inMarkup(NO_MATCH)}</p>` : '')}`;
}

const NO_MATCH = 'No matching account found. Correct the name in your message and review again.';

/**
 * The button says what its click does: with a form it records, without one it opens the review.
 * askToConfirm finds both controls by the id and the attribute given here.
 */
const confirmMarkup = (isFormGiven: boolean): string => html`<label class="check">
    <input type="checkbox" id="aiVerified"> ${inMarkup('I checked the amount and name · رقم اور نام درست ہیں')}
  </label>
  <button type="button" class="btn btn--primary" data-ai-confirm>${inMarkup(
    isFormGiven ? 'Confirm and record · تصدیق کریں' : 'Review accounting entry',
  )}</button>`;
