/*
 * Opens the form in which an offer to a customer is written and sends it to the server. Lines stay
 * as typed text in the editor, in the kept draft and in the held request; they are checked and
 * trimmed when the request is built, by the same checks that the editor uses. A submission already
 * held for the customer brings its own lines back, ahead of a draft. Once the server's answer is
 * confirmed, the caller's callback is handed on to run afterwards.
 */
import { decimalUnits, percentUnits } from '../../../../packages/shared/exact-text.ts';
import { type LineEditor, lineEditor } from '../../../components/line-editor.ts';
import { anyPlace } from '../../../components/page.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { part } from '../../../core/part.ts';
import { inMarkup, ownText, say } from '../../../core/phrases.ts';
import { confirmQuotation } from '../../../services/parties/quotation-contract.ts';
import { taxRatePercent } from '../../../services/pos-cart-values.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../../services/reviews/held-submission.ts';
import { keepForm } from '../../../services/reviews/kept-form.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import type { PartyPlace } from './party-page.ts';

/** A line of an offer, its texts as typed. */
interface Line {
  /**
   * All fields are text, so a half-typed number can be kept and shown again exactly as it was.
   */
  description: string;
  quantity: string;
  unit_price: string;
  discount_percent: string;
  tax_percent: string;
}

/**
 * Holds the lines as typed beside the body, whose lines are trimmed, rid of blank ones and perhaps
 * marked with a price mode, and so could not refill the editor faithfully.
 */
interface QuotationRequest extends ReviewedRequest {
  readonly lines: readonly Line[];
}

/**
 * The notice under the add button spells this number out and has to change with it.
 */
const MOST_LINES = 50;
/**
 * Quantity, discount and tax come filled in, so they do not show that a line was begun; the
 * description and the unit price do.
 */
const blankLine = (tax_percent: string): Line => ({
  description: '',
  quantity: '1',
  unit_price: '',
  discount_percent: '0',
  tax_percent,
});

/** An offer becomes an invoice as it stands: whoever overlooks its tax would pay that themselves. */
const usualTax = ({ taxOf }: Shell) => taxRatePercent(taxOf({ t: 1 }).ppm ?? 0);

/** Writes an offer to a customer. The server prices it. */
export async function openNewQuotation(shell: Shell, { party, uid }: PartyPlace, saved: () => unknown): Promise<void> {
  const dialog = anyPlace().dialog();
  // The key contains the customer's id, so a submission held for one customer does not turn up in
  // the form of another.
  const record = heldRecord<QuotationRequest>(`quotation:${uid}`);
  // Assigned in ready. The closures for the draft and the request read it, so neither may run
  // before the form is ready.
  let lines: LineEditor<Line>;
  const checks = checksOf(shell);
  const newLine = () => blankLine(usualTax(shell));
  // The switch in the settings may be meant for the next rate.
  const holdsTax = shell.taxOf({ t: 1 }).mode === 'inclusive';
  const draft = await keepForm<Line>('quotation-form', {
    of: uid,
    isSent: record.intent !== null,
    lines: () => lines.all(),
  });
  // Fetching the draft takes time, and the dialog may no longer be active by then.
  if (!dialog.active()) return;

  openHeldForm<QuotationRequest>(dialog, record, {
    title: 'New quotation',
    draft,
    fields: html`<p class="muted">${ownText(party.n)}</p>
      <p class="muted">${inMarkup('A quotation is an offer. It posts nothing until it is accepted and turned into an invoice.')}
        ${inMarkup('An invoice takes no goods off the stock. Enter those as a sale instead.')}</p>
      ${safeHtml(holdsTax ? html`<p class="muted">${inMarkup('Prices include tax')}</p>` : '')}
      <div data-lines></div>
      <button type="button" class="btn" data-add>${inMarkup('Add line')}</button>
      <div class="fields">
        <label class="f">${inMarkup('Valid until')}<input type="date" name="valid_until" min="${shell.isoToday()}"></label>
      </div>
      <label class="f">${inMarkup('Note')}<textarea name="notes" rows="2" maxlength="1000"></textarea></label>`,
    texts: {
      send: 'Save quotation',
      retry: 'Retry same quotation',
      offline: 'Connect and sign in to manage quotations.',
      failed: 'Quotation was not saved:',
      unconfirmed: 'The server gave no clear answer',
    },
    ready(form) {
      // The lines of a held submission come first, then those of the kept draft, then a single
      // blank line. The order matters: a retry has to show what was sent.
      lines = lineEditor<Line>(part(form, '[data-lines]'), {
        columns: [
          { label: 'Description', field: 'description', isText: true },
          { label: 'Quantity', field: 'quantity', check: checks.quantity },
          {
            label: 'Unit price',
            field: 'unit_price',
            // An empty price is not marked while typing. If the line has a description,
            // checks.lines still refuses it on sending.
            check: ({ unit_price }) => unit_price && checks.price(unit_price),
          },
          { label: 'Discount %', field: 'discount_percent', check: (line) => percentOf(line.discount_percent) },
          { label: 'Tax %', field: 'tax_percent', check: (line) => percentOf(line.tax_percent) },
        ],
        lines: record.intent?.lines ?? draft.before?.lines ?? [newLine()],
        remove: 'Remove line',
        keepsOne: 'Add at least one line',
      });
      part(form, '[data-add]').addEventListener('click', () => {
        // With 49 lines another is added; with 50 the notice appears instead.
        if (lines.all().length < MOST_LINES) lines.add(newLine());
        else shell.toast('A quotation holds at most 50 lines here');
      });
    },
    request(fields) {
      const typed = (name: string) => String(fields.get(name) ?? '').trim();
      const [valid_until, notes] = [typed('valid_until'), typed('notes')];
      // Empty optional fields are left out rather than sent as empty text. The price mode uses
      // holdsTax as read when the form opened, so what is sent agrees with the notice the user
      // saw.
      const body = {
        id: newRequestId(),
        party_id: uid,
        lines: checks.lines(lines.all()).map((line) => ({ ...line, ...(holdsTax && { price_mode: 'inclusive' }) })),
        ...(valid_until && { valid_until }),
        ...(notes && { notes }),
      };
      // A copy, so that further typing in the editor cannot change the lines held with this
      // request.
      return { path: '/quotations', body, lines: structuredClone(lines.all()) };
    },
    // An answer counts only if it confirms the id made for this request, this customer and the
    // shop's currency.
    accepts: (answer, { body }) =>
      Boolean(confirmQuotation(answer, { id: body.id, partyId: uid, currency: shell.S.cur })),
    saved: (answer, { body }) => {
      const { quotation_no: number } = confirmQuotation(answer, { id: body.id, partyId: uid, currency: shell.S.cur });
      // Here saved is the callback passed to openNewQuotation, not the method around it, as a
      // method's name is not in scope in its own body.
      return { notice: ['Quotation {number} saved', { number }], after: saved };
    },
  });
}

function checksOf(shell: Shell) {
  function quantity({ quantity: typed }: Line): string {
    // The test is for a truthy result, so a quantity of zero is refused along with unreadable
    // text. percentOf compares with undefined instead and lets 0 through.
    if (!decimalUnits(typed.trim(), 4)) throw new Error('quantity must be a number with up to four decimal places');
    return typed.trim();
  }

  function price(typed: string): string {
    // A problem comes back as an Error value and is not thrown, so it has to be tested for before
    // the amount is used.
    const minor = shell.exactMoneyText(typed, { required: true });
    if (minor instanceof Error) throw new Error(say(['price: {problem}', { problem: minor.message }]));
    return shell.majorOf(minor);
  }

  /** What is sent of the lines. Those that nobody has begun are left out. */
  function lines(entered: readonly Line[]): Line[] {
    const kept = entered.flatMap((line, at) => {
      const description = line.description.trim();
      if (!description && !line.unit_price.trim()) return [];
      try {
        // Thrown inside the try so that it gets its line number like the other problems.
        if (!description) throw new Error('enter a description');
        return {
          description,
          quantity: quantity(line),
          unit_price: price(line.unit_price),
          discount_percent: percentOf(line.discount_percent),
          tax_percent: percentOf(line.tax_percent),
        };
      } catch (error) {
        const problem = say(reasonOf(error));
        throw new Error(say(['Line {number}: {problem}', { number: at + 1, problem }]));
      }
    });
    // Reached when every line was blank, since such lines are dropped without complaint.
    if (kept.length === 0) throw new Error('Add at least one line');
    return kept;
  }

  return { quantity, price, lines };
}

/** Reads a percentage of at most two decimals; an empty text is 0. */
function percentOf(typed: string): string {
  // '' becomes '0' and '7.25' passes, while '7.125' has a decimal too many and is refused.
  const text = typed.trim() || '0';
  if (percentUnits(text, 2) === undefined) throw new Error('a percentage must be between 0 and 100');
  return text;
}
