import type { TaxRateRow } from '../../../../packages/accounting-core/tax-review.ts';
import { type Phrase, say } from '../../../core/phrases.ts';
import type { Platform } from '../../../platform/platform.ts';
import {
  readTaxAccount,
  readTaxAccounts,
  readTaxRuleReviews,
  type TaxCodeRecord,
  type TaxRuleReviewBody,
  type TaxRuleReviewRow,
} from '../../answers/tax-settings-contract.ts';
import { getFromServer, postOnceToServer } from '../../api.ts';
import { type PlannedTaxRule, TAX_COUNTRY_CATALOGUE_CHECKED } from '../tax-country-catalogue.ts';
import { readReviewPage, type TaxCard } from '../tax-settings-card.ts';
import { onlyRateOn } from './rule-state.ts';

/** A rule whose rate is known. */
export interface ReadyTaxRule extends PlannedTaxRule {
  readonly rate_percent: string;
  readonly rate_ppm: string;
}

export interface TaxSetUp {
  readonly card: TaxCard;
  readonly rules: readonly ReadyTaxRule[];
  /** The day from which they are charged. */
  readonly from: string;
  /** What the business asks of its customers contains the tax. */
  readonly isInclusive: boolean;
  /** What the business has already. */
  readonly codes: readonly TaxCodeRecord[];
  readonly rates: readonly TaxRateRow[];
  readonly send: SendStep;
  tell(phrase: Phrase): void;
}

/** Sends one step for a tax code. */
export type SendStep = (path: string, code: string, body: object) => Promise<unknown>;

/** A step that is sent again unchanged goes under its first key: it is done once, whatever became of the first answer. */
export function stepSender({ signal }: TaxCard, { random }: Platform): SendStep {
  const sent = new Map<string, { readonly key: string; readonly content: string }>();
  return (path, code, body) => {
    const step = `${path}:${code}`;
    const content = JSON.stringify(body);
    const known = sent.get(step);
    const key = known?.content === content ? known.key : random.uuid();
    sent.set(step, { key, content });
    return postOnceToServer(path, body, key, { signal });
  };
}

/** Brings the rules to the server one after the other, each with its account, code and rate, then the reviews of all. */
export async function setUpTaxes(setUp: TaxSetUp): Promise<void> {
  for (const rule of setUp.rules) {
    setUp.tell(['Saving {name}…', { name: say(rule.name) }]);
    await saveCode(setUp, rule);
    await saveRate(setUp, rule);
  }
  setUp.tell('Recording your review of each rate…');
  const reviews = await readReviews(setUp);
  for (const rule of setUp.rules) await saveReview(setUp, rule, reviews);
}

/** The name of the code that comes with a business's first rate. */
const UNNAMED = 'Standard rate';

async function saveCode(setUp: TaxSetUp, rule: ReadyTaxRule): Promise<void> {
  const { code, name, tax_type, recoverable = false } = rule;
  const known = setUp.codes.find((row) => row.code === code);
  if (known && (known.name === name || !isSuggested(known.name, rule))) return;
  const accounts = known
    ? { payable_account_id: known.payable_account_id, receivable_account_id: known.receivable_account_id }
    : rule.payable_account && { payable_account_id: await accountFor(setUp, rule, rule.payable_account) };
  await setUp.send('/tax/codes', code, { code, name, tax_type, recoverable, ...accounts });
}

/** A name that nobody chose. That of a tax on services names its province, which may have been the wrong one. */
const isSuggested = (known: string, { code, name, region }: ReadyTaxRule): boolean =>
  [code, UNNAMED].includes(known) || (region === true && known.startsWith(name.slice(0, name.lastIndexOf('(') + 1)));

async function accountFor(
  { card: { signal }, send }: TaxSetUp,
  { code }: ReadyTaxRule,
  wanted: NonNullable<ReadyTaxRule['payable_account']>,
): Promise<string> {
  const accounts = readTaxAccounts(await getFromServer('/accounts', { signal }));
  const known = accounts.find((account) => account.code === wanted.code);
  if (!known) return readTaxAccount(await send('/accounts', code, { ...wanted, type: 'Liability' })).id;
  if (known.type === 'Liability') return known.id;
  const message =
    'Account {account} is not a liability account. Free that code, or create the {code} tax code yourself with its own payable account.';
  throw new Error(say([message, { account: wanted.code, code }]));
}

async function saveRate({ rates, from, isInclusive, send }: TaxSetUp, rule: ReadyTaxRule): Promise<void> {
  const { code: tax_code, tax_type, rate_ppm } = rule;
  const known = onlyRateOn(rates, tax_code, from);
  // Only a tax on sales stands in selling prices. A new rule for the others would end one that is in use, for nothing.
  const isInPrices = tax_type === 'sales' && rate_ppm !== '0';
  const ownMode = isInclusive ? 'inclusive' : 'exclusive';
  const mode = isInPrices ? ownMode : (known?.mode ?? 'exclusive');
  if (known && String(known.rate_ppm) === rate_ppm && known.mode === mode) return;
  await send('/tax/rates', tax_code, { tax_code, rate_ppm, valid_from: from, mode });
}

const RATE_REVIEWS = { path: '/tax/rate-reviews', read: readTaxRuleReviews };
const REVIEWS_A_PAGE = 100;

async function readReviews({ card, from }: TaxSetUp): Promise<TaxRuleReviewRow[]> {
  const rows: TaxRuleReviewRow[] = [];
  let cursor: string | null = null;
  do {
    const { rules, next }: ReturnType<typeof readTaxRuleReviews> = await readReviewPage(card, RATE_REVIEWS, {
      day: from,
      limit: REVIEWS_A_PAGE,
      cursor,
    });
    rows.push(...rules);
    cursor = next;
  } while (cursor);
  return rows;
}

async function saveReview({ from, send }: TaxSetUp, rule: ReadyTaxRule, rows: readonly TaxRuleReviewRow[]) {
  const { code, name, rate_percent, rate_ppm, reference, authority, url } = rule;
  const row = rows.find(
    (saved) => saved.tax_code === code && saved.rate_ppm === rate_ppm && saved.review_state !== 'disabled',
  );
  if (!row) {
    throw new Error(say(['The saved {code} rate could not be read back for review. Reload and try again.', { code }]));
  }
  if (row.review_state === 'recorded') return;
  const note = `Country tax set-up: ${name} at ${rate_percent}% from ${from}, checked against the source named on ${TAX_COUNTRY_CATALOGUE_CHECKED} and confirmed by the business as applying to it.`;
  const review: TaxRuleReviewBody = {
    rate_id: row.rate_id,
    tax_date: from,
    snapshot_digest: row.snapshot_digest,
    expected_review_id: row.review?.id ?? null,
    source_type: 'authority',
    source_reference: [reference, authority].filter(Boolean).join(' — ').slice(0, 500),
    source_url: url ?? null,
    review_note: note.slice(0, 1000),
    confirmed: true,
  };
  await send('/tax/rate-reviews', code, review);
}
