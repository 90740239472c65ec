import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, tell } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { moneyString } from '../../services/exact-input.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { taxFields } from '../../services/taxes/asks-for-tax.ts';
import { pageMoney } from '../../shared/money.ts';
import { majorText, minorMoney } from './amounts.ts';

/** What is billed before its tax. */
export interface Billed {
  readonly currency: string;
  /** In minor units. It may follow what is chosen in the form. */
  net(form: HTMLFormElement): bigint | string;
  /** What is billed today anyway, as at a till, has no field for its day. */
  readonly day?: string;
  /** What the form begins with, where the tax of the bill is known, also when the prices hold it. */
  readonly tax?: string;
  /** The code of that tax; the standard one, if none is named. */
  readonly code?: string;
  /** How much tax the prices hold already, by a code; nothing where it comes on top. */
  inside?(code: string, form: HTMLFormElement): bigint;
}

/** The part of a bill's request that its fields fill. The server bills nothing but the net that was reviewed. */
export type BillTerms = {
  readonly invoice_date: string;
  readonly tax_code: string;
  readonly tax_amount: string;
  readonly expected_net: string;
};

/**
 * What every bill for work asks: its day, its tax code and the reviewed tax. The total follows what is typed:
 *
 *   const bill = billFields({ currency: order.currency, net: () => order.net_minor });
 *   reviewedOperationForm(dialog, {
 *     …
 *     fields: bill.fields,
 *     preview: bill.preview,
 *     body: (typed) => ({ expected_version: order.version, ...bill.termsOf(typed) }),
 *     describe: (body) => [order.title, bill.phraseOf(body), 'Post one sale. No payment is collected.'],
 *   });
 */
export function billFields({ currency, net, day: fixedDay, tax: dueTax = '0', code = 'STD', inside }: Billed) {
  let netMinor = 0n;
  let insideMinor = 0n;
  const taxIn = (typed: FormData) => moneyString(typed.get('tax_amount'), { currency });
  /** What comes on top of the prices: not the tax that they hold. */
  const onTop = (tax: string) => {
    const added = pageMoney().toMinorExact(tax, currency) - insideMinor;
    return insideMinor > 0n && added >= 0n ? majorText(added, currency) : tax;
  };
  const dayIn = (typed: FormData) => String(typed.get('invoice_date'));
  const taxed = html`<label class="f">${inMarkup('Tax code')}<input name="tax_code" required maxlength="32" value="${code}" autocomplete="off"></label>
    <label class="f">${inMarkup('Tax')}<input name="tax_amount" required inputmode="decimal" value="${dueTax}" autocomplete="off"></label>`;
  return {
    fields: html`<div class="grid2">
        ${safeHtml(fixedDay ? html`<input type="hidden" name="invoice_date" value="${fixedDay}">` : dayField())}
        ${safeHtml(Number(dueTax) > 0 ? taxed : taxFields(taxed))}
      </div>
      <p data-bill-total></p>`,

    /** Writes the total. False while there is none. */
    preview(form: HTMLFormElement): boolean {
      netMinor = BigInt(net(form));
      insideMinor = inside?.(part<HTMLInputElement>(form, '[name="tax_code"]').value.trim(), form) ?? 0n;
      const place = part(form, '[data-bill-total]');
      // Fields that are frozen have no value in form data.
      const written = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`).value;
      try {
        const [tax, day] = [onTop(moneyString(written('tax_amount'), { currency })), written('invoice_date')];
        const added = pageMoney().toMinorExact(tax, currency, day);
        const total = minorMoney(netMinor + added, currency, day);
        tell(
          place,
          insideMinor > 0n
            ? ['Total {total}, with {tax} of tax in it', { total, tax: minorMoney(insideMinor + added, currency, day) }]
            : ['Net {net} · Total {total}', { net: minorMoney(netMinor, currency, day), total }],
        );
      } catch {
        // What is wrong with the tax is said when the bill is sent.
        tell(place, ['Net {net}', { net: minorMoney(netMinor, currency) }]);
      }
      return true;
    },

    termsOf(typed: FormData): BillTerms {
      const day = dayIn(typed);
      return {
        invoice_date: day,
        tax_code: String(typed.get('tax_code')).trim(),
        tax_amount: checked('tax_amount', () => onTop(taxIn(typed))),
        expected_net: majorText(netMinor, currency, day),
      };
    },

    onTop,

    phraseOf({ expected_net: net, tax_amount: tax, invoice_date: day }: BillTerms): Phrase {
      const date = fmt.date(day);
      if (insideMinor === 0n) return ['{currency} net {net} + tax {tax} · {date}', { currency, net, tax, date }];
      const added = pageMoney().toMinorExact(tax, currency, day);
      const total = majorText(netMinor + added, currency, day);
      const held = majorText(insideMinor + added, currency, day);
      return ['{currency} {total} with {tax} of tax in it · {date}', { currency, total, tax: held, date }];
    },
  };
}

const dayField = () =>
  html`<label class="f">${inMarkup('Invoice date')}<input type="date" name="invoice_date" required value="${fiscalToday()}"></label>`;
