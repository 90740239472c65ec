import { magnitude, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { isDigits } from '../../../packages/shared/exact-text.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { pageMoney } from '../../shared/money.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import {
  FILER_STATUSES,
  isInForce,
  type WithholdingRule,
  withheldFrom,
  withholdingRuleOn,
} from '../../shared/withholding.ts';
import {
  isBoolean,
  isFilledText,
  isList,
  isText,
  must,
  optional,
  readRows,
  recordOf,
} from '../answers/answer-reading.ts';
import { amountMinor, financialDate } from '../financial-summary.ts';
import { FILERS } from '../taxes/tax-rule-review/kinds.ts';
import type { OwnedWorkflow } from '../view-workflow.ts';
import { newRequestId } from './held-form.ts';

/** By what tax is kept back from a supplier's payments, and what they were for the tax office last time. */
export interface WithholdingTerms {
  readonly currency: string;
  readonly rules: readonly Rule[];
  readonly section: string | null;
  readonly filerStatus: string | null;
  readonly taxNumber: string | null;
}

interface Rule extends WithholdingRule {
  readonly review_state: string;
}

const UNAVAILABLE = 'The withholding rules are unavailable. Nothing can be paid before it is known what to withhold.';
const filled = must(isFilledText, UNAVAILABLE);
const text = must(isText, UNAVAILABLE);
const digits = must(isDigits, UNAVAILABLE);
const readTerms = recordOf(
  {
    party_id: filled,
    currency: filled,
    rules: must(isList, UNAVAILABLE),
    section: optional(text),
    filer_status: optional(text),
    tax_number: optional(text),
  },
  UNAVAILABLE,
);
const readRule = recordOf(
  {
    id: filled,
    section: filled,
    filer_status: filled,
    review_state: filled,
    valid_from: filled,
    rate_ppm: digits,
    threshold_minor: optional(digits),
    valid_to: optional(filled),
    is_exempt: must(isBoolean, UNAVAILABLE),
  },
  UNAVAILABLE,
);

/** The rules by which tax is kept back from a supplier; undefined where the business has none. */
export async function readWithholding(
  { get }: Pick<OwnedWorkflow, 'get'>,
  supplierId: string,
): Promise<WithholdingTerms | undefined> {
  const terms = readTerms(await get(`/suppliers/${encodeURIComponent(supplierId)}/withholding`));
  const rules = readRows(terms.rules, readRule).map(
    ({ threshold_minor = null, valid_to = null, ...rule }): Rule => ({ ...rule, threshold_minor, valid_to }),
  );
  if (rules.length === 0) return undefined;
  const { currency, section = null, filer_status: filerStatus = null, tax_number: taxNumber = null } = terms;
  return { currency, rules, section, filerStatus, taxNumber };
}

/** The rule by which tax is kept back, and for whom. The id is that of the new certificate. */
interface Deduction {
  readonly id: string;
  readonly rule_id: string;
  readonly filer_status: string;
  readonly tax_number: string | null;
}

/** The part of a payment's request that says how much of it the supplier gets. */
export interface SharedPayment {
  readonly amount: string;
  /** Absent where nothing is kept back. */
  readonly withholding?: Deduction & { readonly amount: string };
}

/** The choice in the list of sections that keeps no tax back. */
const NOTHING = '@nothing';

/** The fields of a payment's dialog. `date` is the day that stands in it at first. */
export function withholdingMarkup(terms: WithholdingTerms, date: string): string {
  const statuses = FILER_STATUSES.map((status) => {
    const name = FILERS[status] ?? status;
    const isChosen = status === (terms.filerStatus ?? 'unknown');
    return html`<option value="${status}" data-i18n="${name}" ${isChosen ? 'selected' : ''}>${say(name)}</option>`;
  });
  return html`<label class="f" data-withholding>${inMarkup('Withhold tax under section')}
      <select name="withholding_section" data-no-voice>${safeHtml(sectionOptions(terms, date, proposed(terms, date)))}</select></label>
    <div class="fields" data-withholding-party>
      <label class="f">${inMarkup('Supplier’s filer status')}
        <select name="filer_status">${safeHtml(statuses.join(''))}</select></label>
      <label class="f">${inMarkup('NTN or CNIC (optional)')}
        <input name="supplier_tax_number" maxlength="40" autocomplete="off" dir="ltr" data-no-voice value="${terms.taxNumber ?? ''}"></label>
    </div>
    <p role="status" data-withheld></p>`;
}

const sectionsOn = ({ rules }: WithholdingTerms, day: string) => [
  ...new Set(rules.filter((rule) => isInForce(rule, day)).map(({ section }) => section)),
];

/** The section that is chosen at first: that of the last payment, or the only one. Among several the person decides. */
function proposed(terms: WithholdingTerms, day: string): string {
  const sections = sectionsOn(terms, day);
  const [only = NOTHING] = sections;
  if (terms.section && sections.includes(terms.section)) return terms.section;
  return sections.length < 2 ? only : '';
}

function sectionOptions(terms: WithholdingTerms, day: string, chosen: string): string {
  const option = (value: string, name: string, isOwn = false) =>
    html`<option value="${value}" ${safeHtml(isOwn ? 'dir="auto" data-no-i18n' : html`data-i18n="${name}"`)}
      ${value === chosen ? 'selected' : ''}>${isOwn ? name : say(name)}</option>`;
  const own = sectionsOn(terms, day).map((section) => option(section, section, true));
  return [option('', CHOOSE), ...own, option(NOTHING, 'No tax is withheld from this payment')].join('');
}

export interface WithholdingFields {
  /** Shows what the tax comes to. It belongs to every change of the dialog. */
  preview(): void;
  /** What the supplier gets of an amount, and what is kept back. Fails while that isn't settled. */
  split(gross: string, day: string): SharedPayment;
  /** The rule without the amounts, for a payment that is posted; undefined where no section is chosen for it. */
  deduction(gross: string, day: string): Deduction | undefined;
}

/**
 * Brings the fields to life. `entered` gives what the dialog says of the amount and the day; `withheldBefore` is the tax that is
 * being corrected.
 */
export function withholdingFields(
  form: HTMLElement,
  terms: WithholdingTerms,
  entered: () => { readonly gross: string; readonly day: string },
  withheldBefore?: string,
): WithholdingFields {
  const { currency } = terms;
  const section = part<HTMLSelectElement>(form, '[name="withholding_section"]');
  const status = part<HTMLSelectElement>(form, '[name="filer_status"]');
  const taxNumber = part<HTMLInputElement>(form, '[name="supplier_tax_number"]');
  const line = part(form, '[data-withheld]');
  let offeredFor = entered().day;

  /** Offers the sections of a day. That nothing is withheld stays chosen only where there was a choice. */
  function offer(day: string): void {
    if (day !== offeredFor && financialDate(day)) {
      const isChosen = section.value === NOTHING && sectionsOn(terms, offeredFor).length > 0;
      const isThere = isChosen || sectionsOn(terms, day).includes(section.value);
      section.innerHTML = sectionOptions(terms, day, isThere ? section.value : proposed(terms, day));
      offeredFor = day;
    }
    part(form, '[data-withholding]').hidden = sectionsOn(terms, offeredFor).length === 0;
  }

  function assess(gross: string, day: string): { rule: Rule; tax: bigint } | undefined {
    if (section.value === NOTHING) return undefined;
    if (!section.value) throw new WrongField(section.name, CHOOSE);
    const rule = withholdingRuleOn(terms.rules, { section: section.value, filerStatus: status.value, day });
    if (!rule) throw new WrongField(status.name, NO_RULE);
    if (rule.review_state !== 'recorded') throw new WrongField(section.name, UNREVIEWED);
    return { rule, tax: withheldFrom(amountMinor(gross, currency, day), rule) };
  }

  const majorOf = (minor: bigint, day: string) => pageMoney().format(minor, currency, day);

  function resultOf(gross: string, day: string): Phrase {
    const withheld = assess(gross, day);
    if (!withheld) return '';
    const { rule, tax } = withheld;
    const rate = writeShortDecimal(BigInt(rule.is_exempt ? 0 : rule.rate_ppm), 4);
    const told = (minor: bigint) => fmt.money(majorOf(minor, day), currency, day);
    if (withheldBefore !== undefined) {
      const more = tax - amountMinor(withheldBefore, currency, day);
      const said = more > 0n ? MORE : more < 0n ? LESS : SAME;
      return [said, { tax: told(tax), rate, difference: told(magnitude(more)) }];
    }
    if (tax === 0n) return rule.is_exempt ? EXEMPT : BELOW;
    return [KEPT, { tax: told(tax), rate, paid: told(amountMinor(gross, currency, day) - tax) }];
  }

  const deductionBy = (rule: Rule): Deduction => ({
    id: newRequestId(),
    rule_id: rule.id,
    filer_status: status.value,
    tax_number: taxNumber.value.trim() || null,
  });

  return {
    deduction(gross, day) {
      const withheld = assess(gross, day);
      return withheld && deductionBy(withheld.rule);
    },
    preview() {
      const { gross, day } = entered();
      offer(day);
      part(form, '[data-withholding-party]').hidden = section.value === NOTHING;
      try {
        tell(line, gross && financialDate(day) ? resultOf(gross, day) : '');
      } catch (error) {
        // An amount that is being typed is judged when it is sent.
        tell(line, error instanceof WrongField ? reasonOf(error) : '');
      }
    },
    split(gross, day) {
      const withheld = assess(gross, day);
      if (!withheld || withheld.tax === 0n) return { amount: gross };
      const { rule, tax } = withheld;
      const net = amountMinor(gross, currency, day) - tax;
      if (net <= 0n) throw new WrongField(section.name, 'Nothing of this payment would be left for the supplier.');
      return {
        amount: majorOf(net, day),
        withholding: { ...deductionBy(rule), amount: majorOf(tax, day) },
      };
    },
  };
}

const CHOOSE = 'Choose the section, or that nothing is withheld…';
const NO_RULE =
  'No rule of this section covers this filer status on the payment date. Choose another status. The owner sets up the rules under Settings → Accounting & Taxes.';
const UNREVIEWED =
  'The review of this withholding rule isn’t recorded yet. The owner does it under Settings → Accounting & Taxes.';
const EXEMPT = 'Exempt: nothing is withheld, and the supplier gets the whole amount.';
const BELOW = 'Below the threshold of this section: nothing is withheld, and the supplier gets the whole amount.';
const KEPT = '{tax} ({rate}%) is withheld for the tax office. The supplier gets {paid}.';
const MORE = 'The tax is {tax} ({rate}%), {difference} more than was withheld. The supplier owes you that much.';
const LESS = 'The tax is {tax} ({rate}%), {difference} less than was withheld. You owe the supplier that much.';
const SAME = 'The tax stays {tax} ({rate}%). Nothing is posted.';
