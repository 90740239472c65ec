/*
 * Draws a prepared review as markup and reads the person's record choices back from the drawn
 * form. `reviewMarkup` builds the notes, amounts, record pickers and open documents from one
 * review; `chosenIn` collects the selects afterwards. Its result can be passed in at the next
 * drawing, so choices survive a redraw. The two directions meet in the prefix of the select names,
 * and amounts are written in the review's currency and date throughout.
 */
import { recordChoice } from '../../components/choices.ts';
import { fmt } from '../../core/fmt.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { accountName } from '../../services/ledger/account-name.ts';
import type { CommandReview, OpenDocument, ReviewEntity, Selections } from '../../shared/instructions/review.ts';
import type { Adapter } from '../../shared/instructions/workflows.ts';
import { BESIDE, toldApart } from '../../shared/told-apart.ts';

/** Markup of how the sentence was understood, and which records are meant. `chosen` is what the person had chosen so far. */
export function reviewMarkup(review: CommandReview, chosen: Selections): string {
  const { workflow, command, entities, impact, open_documents: documents, settlement } = review;
  const notes = notesOf(review).map((phrase) => html`${inMarkup(phrase)}`);
  return html`<h3 tabindex="-1">${inMarkup(workflow.label)}</h3>
    <p class="muted">${safeHtml(notes.join(' '))}</p>
    ${safeHtml(review.requirements.map((sentence) => html`<p class="note">${inMarkup(sentence)}</p>`).join(''))}
    ${safeHtml(command.total && html`<p>${inMarkup([PRICED.has(workflow.adapter) ? STATED : TOTAL, { amount: amountIn(review, command.total) }])}</p>`)}
    ${safeHtml(entities.map((entity) => picker(review, entity, chosen)).join(''))}
    ${safeHtml(impact && html`<p>${inMarkup([IMPACT, { debit: amountIn(review, impact.debit), credit: amountIn(review, impact.credit) }])}</p>`)}
    ${safeHtml(review.total && html`<p>${inMarkup(['Total: {amount}', { amount: amountIn(review, review.total) }])}</p>`)}
    ${safeHtml(documents && documentsMarkup(documents, review))}
    ${safeHtml(settlement && html`<p>${inMarkup(settlement)}</p>`)}`;
}

/** The records that are chosen on the screen. */
export function chosenIn(view: HTMLElement): Selections {
  // The prefix keeps other selects in the view, such as those of an editor, out of the result.
  const lists = [...view.querySelectorAll<HTMLSelectElement>(`select[name^="${ENTITY}"]`)];
  // Selects left empty are dropped, so an unchosen record has no key at all. A select named
  // `entity:party` with value `c7` gives `{ party: 'c7' }`.
  return Object.fromEntries(
    lists.filter(({ value }) => value).map(({ name, value }) => [name.slice(ENTITY.length), value]),
  );
}

/**
 * For the adapters in `PRICED`, where the stated total has to be compared with prices and tax in
 * the form.
 */
const STATED = 'You said {amount} in all. Check prices and tax in the form.';
const TOTAL = 'You said {amount} in all';
/** Their lines have prices and tax. */
const PRICED: ReadonlySet<Adapter> = new Set(['sale', 'purchase', 'purchasereceipt', 'invoice', 'bill', 'assetbill']);
const IMPACT = 'Debit {debit} · Credit {credit}';
/**
 * Written by `picker` and cut off by `chosenIn`; both must use the same prefix or choices are
 * lost.
 */
const ENTITY = 'entity:';
const FOR_AMOUNT = 'Which {kind} for {amount}?';
const SIDES = { from: 'From which {kind}?', to: 'To which {kind}?' };

/**
 * The first case that fits wins. Reports and service work other than a job invoice get one
 * sentence without a date; everything else is told that nothing is saved, and under which date and
 * currency it stands.
 */
function notesOf({ workflow, command, date, date_suggested, currency }: CommandReview): readonly Phrase[] {
  if (workflow.adapter === 'report') {
    return ['This only shows a report. Check the days below.'];
  }
  if (workflow.adapter === 'serviceworkflow' && command.operation !== 'service.jobinvoice') {
    return ['Check who, what and when. No money moves.'];
  }
  // A date that was merely suggested is worded as today's, so the person can notice that they
  // didn't give it.
  const day = date_suggested ? 'Dated today: {date} · {currency}' : 'Date: {date} · {currency}';
  return ['Nothing is saved yet.', [day, { date: fmt.date(date), currency }]];
}

function picker(review: CommandReview, entity: ReviewEntity, chosen: Selections): string {
  // Only an undefined default lets the earlier choice stand. Any other default wins over it, even
  // if it matches no candidate.
  const { key, name, side, amount, default: proposed, candidates } = entity;
  // The server lets go of a choice when the person writes another name.
  const meant = proposed === undefined ? chosen[key] : proposed;
  // An id that is not among the candidates finds nothing, and the list then stands at "Select…".
  const saved = candidates.find(({ id }) => id === meant);
  const textOf = ({ id, label, name: called, secondary }: ReviewEntity['candidates'][number]) => {
    const text = label || called || '';
    // For a document id, `secondary` serves as the account code in the name; any other text goes
    // through `say`.
    const own = isDocumentId(id) ? accountName({ c: secondary || '', n: text }) : say(text);
    return secondary ? `${own}${BESIDE}${secondary}` : own;
  };
  // Two of one name are told apart by the end of their ids, if by nothing else.
  const names = toldApart(candidates, textOf, ({ id }) => id.slice(-8));
  // `names` runs parallel to `candidates`, so each name is matched to its id by position.
  const choices = candidates.map(({ id }, at) => ({ id, name: names[at] ?? '' }));
  // A side comes before an amount: an entity with side `from` and an amount is asked "From which
  // {kind}?", and the amount isn't mentioned.
  const question = side ? SIDES[side] : amount ? FOR_AMOUNT : 'Which {kind}?';
  const values = { kind: say(name), amount: amountIn(review, amount ?? '') };
  return recordChoice(ENTITY + key, [question, values], choices, {
    none: 'Select…',
    ...(saved && { saved: { id: saved.id } }),
  });
}

/**
 * Called only when the review carries a list. An empty list still gets a sentence, so "none open"
 * differs from "not looked up".
 */
function documentsMarkup(documents: readonly OpenDocument[], review: CommandReview): string {
  const isReceipt = review.command.operation === 'receipt.create';
  if (documents.length === 0) {
    return html`<p>${inMarkup(isReceipt ? 'No open invoice for this party.' : 'No open bill for this party.')}</p>`;
  }
  const heading = isReceipt ? 'Open invoices · {amount} outstanding' : 'Open bills · {amount} outstanding';
  const rows = documents.map(({ reference, date, outstanding }) => {
    const amount = amountIn(review, outstanding);
    return html`<li><bdi data-no-i18n>${reference} · ${fmt.date(date)} · ${amount}</bdi></li>`;
  });
  // The total is the review's `party_outstanding`; the rows are not added up here.
  return html`<p>${inMarkup([heading, { amount: amountIn(review, review.party_outstanding ?? '') }])}</p>
    <ul>${safeHtml(rows.join(''))}</ul>`;
}

/** What the currency can't hold is shown as it was said: the person has to see it. */
function amountIn({ currency, date }: CommandReview, amount: string): string {
  const written = fmt.money(amount, currency, date);
  // Without a digit in the formatted text, the raw amount is shown. If formatting `1.005` gave
  // only a dash, the person would see the currency code and `1.005`.
  return /\d/.test(written) ? written : `${currency} ${amount}`;
}
