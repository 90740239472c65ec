import {
  isConcernedByTax,
  type Rows,
  supplierTaxCode,
  type TaxLocationRow,
  type TaxRateRow,
} from '../../../packages/accounting-core/tax-review.ts';
import type { Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { purchaseTaxPercent } from '../../services/purchase-values.ts';
import { validators } from '../../services/response-validators.ts';
import { problemPhrase, purchaseTaxReview, type TaxCodeRow } from '../../services/tax-review-policy.ts';

/** What the business knows of taxes, by the codes under which suppliers charge them. */
export interface SupplierTaxes {
  readonly codes: readonly TaxCodeRow[];
  /** The code to begin with: none, unless the business isn't registered and no code comes to anything. */
  readonly first: string;
  /** Whether forms ask for it. Else a purchase costs what the supplier's bill says. */
  readonly isAsked: boolean;
  /** The code for a rate that somebody has named. */
  usualOn(day: string): string;
  /** The rule of a code on a day, or the problem with it. */
  ruleOn(code: string, day: string): SupplierRule;
  /** The business has rules for tax that is kept back from payments. */
  readonly withholds: boolean;
}

interface SupplierRule {
  readonly rate: TaxRateRow | null;
  readonly problem: string | null;
  /** How the tax is booked. */
  readonly explanation?: string;
}

/** Until a business has set up its taxes, it buys as it is billed. */
const UNTAXED: SupplierRule = {
  rate: null,
  problem: null,
  explanation:
    'No taxes are set up for this business yet, so the prices count as they stand on the bill. The owner sets them up under Settings → Accounting & Taxes.',
};

/** `codesHere` are those that the device knows, if it does: without a connection they aren't asked for by themselves. */
export async function readSupplierTaxes(
  { get }: Pick<Place, 'get'>,
  codesHere?: Promise<unknown>,
): Promise<SupplierTaxes> {
  const readCodes = async () => (await codesHere) ?? get('/tax/codes');
  const [codes, rates, location] = await Promise.all([readCodes(), get('/tax/rates'), get('/tax/location')]);
  const known = validators.array(codes, 'GET /tax/codes') as TaxCodeRow[];
  const dated = validators.array(rates, 'GET /tax/rates') as Rows<TaxRateRow>;
  const { history, ...policy } = validators.requiredObject(location, 'GET /tax/location', ['history']);
  const withholds = policy.withholds === true;
  const places = validators.array(history, 'GET /tax/location.history') as Rows<TaxLocationRow>;
  if (known.length === 0) {
    return { codes: known, first: '', isAsked: false, usualOn: () => '', ruleOn: () => UNTAXED, withholds };
  }
  const isAsked = isConcernedByTax(places, dated, fiscalToday());
  return {
    codes: known.filter(({ active }) => active !== false),
    first: isAsked ? '' : 'STD',
    isAsked,
    usualOn: (day) => supplierTaxCode(dated, day),
    ruleOn: (code, day) => purchaseTaxReview(places, dated, known, day, code),
    withholds,
  };
}

/** What a supplier's rule says of itself. It begins with the registration of the buyer, a sentence of its own. */
export const reviewPhrases = (said: string, taxCode: string, date: string): Phrase[] =>
  said.split(/(?<=^Buyer [^.]*\.) /).map((message) => problemPhrase({ message, taxCode, date }));

/**
 * Has the rate and the price mode of a form follow the supplier's code and the day. A rate that somebody typed stays, and so
 * does all that a held request says.
 */
export function followSupplierTax(
  form: HTMLFormElement,
  { ruleOn, codes, isAsked }: SupplierTaxes,
  dayField: string,
  isHeld: boolean,
): void {
  const field = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`);
  const [code, day, rate, mode] = [field('tax_code'), field(dayField), field('tax_rate'), field('price_mode')];
  let isTyped = rate.value !== '';

  function follow(): void {
    const { rate: rule, problem, explanation } = ruleOn(code.value, day.value);
    if (!isTyped) rate.value = rule ? purchaseTaxPercent(rule.rate_ppm) : '';
    if (rule) mode.value = rule.mode;
    const said = problem ?? (isAsked || codes.length === 0 ? explanation : undefined) ?? '';
    const place = part(form, '[data-treatment]');
    tell(place, ...reviewPhrases(said, code.value, day.value));
    place.hidden = said === '';
  }

  rate.addEventListener('input', () => {
    isTyped = true;
  });
  for (const followed of [code, day]) followed.addEventListener('input', follow);
  if (!isHeld) follow();
}
