/*
 * Opens the form that replaces a withholding certificate with a corrected one for the same
 * payment. The supplier's current terms are loaded first and overlaid with what the certificate
 * says, and this mix fills the fields. Amount and day stay those of the certificate throughout, so
 * preview and request both work on the payment as it was made. The fields object is created in
 * ready, which must run before either of them.
 */
import type { Place } from '../../components/page.ts';
import { factList } from '../../components/record-view.ts';
import { part } from '../../core/part.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { fmt } from '../../core.ts';
import { fieldsOf, refuse } from '../../services/answers/answer-reading.ts';
import type { WithholdingCertificate } from '../../services/papers/withholding-certificate.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import {
  readWithholding,
  type WithholdingFields,
  withholdingFields,
  withholdingMarkup,
} from '../../services/reviews/withholding-fields.ts';

/** Issues another certificate in the place of one that was wrong. The first one stays readable as it was. */
export async function openCorrection(
  place: Place,
  certificate: WithholdingCertificate,
  changed: () => unknown,
): Promise<void> {
  const { number, supplier, supplier_id, payment_id, payment_date: day, gross, tax, currency } = certificate;
  const dialog = place.dialog();
  // Without terms there is nothing to work out a deduction from, so the form isn't opened.
  const terms = (await readWithholding(dialog, supplier_id)) ?? refuse('No withholding rule is there any more.');
  // The spread comes first so that the certificate's own section, status and tax number win over
  // the current ones. Reversed, the form would start from today's terms and hide what was issued.
  // An absent tax number becomes null.
  const issued = {
    ...terms,
    section: certificate.section,
    filerStatus: certificate.filer_status,
    taxNumber: supplier.tax_number ?? null,
  };
  let fields: WithholdingFields;

  // The held record is keyed by the payment, so corrections of different payments are kept apart.
  openHeldForm(dialog, heldRecord(`withholding-correction:${payment_id}`), {
    title: ['Correct {number}', { number }],
    terms: factList([
      ['Supplier', supplier.name],
      ['Payment date', day],
      ['Amount of the payment', fmt.money(gross, currency, day)],
      ['Tax withheld', fmt.money(tax, currency, day)],
    ]),
    fields: withholdingMarkup(issued, day),
    reason: { short: true, refusal: 'Say why the certificate is corrected.' },
    texts: {
      send: 'Issue corrected certificate',
      retry: 'Retry same correction',
      offline: 'Reconnect before correcting this certificate.',
      unconfirmed: 'The correction is unconfirmed. Retry the same correction.',
    },
    ready(form) {
      fields = withholdingFields(form, issued, () => ({ gross, day }), tax);
      // Goes by position: the last option of the section list can't be chosen in a correction. If
      // withholdingMarkup puts its options in another order, a different one would vanish here.
      part<HTMLOptionElement>(form, '[name="withholding_section"] option:last-child').remove();
    },
    preview() {
      fields.preview();
      return true;
    },
    request(_, reason) {
      // Worked out again from the fields at the moment of sending, with the certificate's gross
      // and day. No deduction means that no section applies, and the person is led back to that
      // field.
      const deduction = fields.deduction(gross, day);
      if (!deduction) throw new WrongField('withholding_section', 'Choose the section.');
      return {
        path: `/payments/${encodeURIComponent(payment_id)}/withholding/correct`,
        body: { ...deduction, corrects: certificate.id, reason },
      };
    },
    question: () => ({
      title: 'Issue corrected certificate?',
      message:
        'The earlier certificate stays readable and no longer holds. Where other tax is due, the difference is posted today to the supplier’s account and to the tax office’s.',
      confirmText: 'Issue certificate',
    }),
    accepts: (answer, { body }) => fieldsOf(answer).id === body.id,
    saved: () => ({ notice: 'Corrected certificate issued', after: changed }),
  });
}
