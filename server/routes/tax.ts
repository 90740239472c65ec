/*
 * Answers requests about where a business is taxed, its tax codes and rates, its withholding
 * rules, and the reviews of rates and rules. Bodies and queries go through the readers declared
 * here, and the handlers fill in defaults and hand the terms to the ledger. Changes of codes and
 * rates are also put on record here with `recordChange`, while location, withholding and review
 * requests are handed over whole. Writes of a location, a code or a rate read or return the stored
 * state, so that the answer shows what now holds.
 */
import { recordChange } from '../business/audit.ts';
import { day, digits, emptyOr, flag, id, Misfit, oneOf, optional, record, text, whole } from '../http/read.ts';
import { country, listCountries } from '../http/read-place.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, del, get, post, type Reader } from '../http/route.ts';
import { replacedTaxesMigration, replacedWhenMigration } from '../ledger/tax/held-taxes.ts';
import {
  filedDaysMigration,
  filedReturns,
  lateTaxMigration,
  outlivedFilingsMigration,
} from '../ledger/tax/late-tax.ts';
import { MAX_PPM, percent, taxCodeName } from '../ledger/tax/read-tax.ts';
import {
  addTaxRate,
  needDeclared,
  needNothingBought,
  sameTaxRate,
  saveTaxCode,
  TAX_TYPES,
  withdrawTaxRate,
} from '../ledger/tax/set-tax-rates.ts';
import { isUnregistered, REGISTRATIONS, taxLocations } from '../ledger/tax/tax-locations.ts';
import { moveTaxLocation, neverRegisteredMigration, untaxedMigration } from '../ledger/tax/tax-moves.ts';
import { listTaxCodes, taxRates, taxRuleOn } from '../ledger/tax/tax-rates.ts';
import { readLateTax } from '../ledger/tax/tax-report.ts';
import { listReviews, rateRules, recordReview } from '../ledger/tax/tax-reviews.ts';
import {
  addWithholdingRule,
  endWithholdingRule,
  FILERS,
  reviewedWithholding,
  withholdingRules,
  withholdingRulesMigration,
} from '../ledger/tax/withholding-rules.ts';

/** Where the business is taxed, under which codes, at which rates, and what it checked them against. */

const location = record({
  country_code: country,
  subdivision: text(100),
  registration_status: oneOf(...REGISTRATIONS),
  effective_from: day,
  reason: text(500, { min: 1 }),
  revision: whole(),
});

/**
 * A missing `name` or `tax_type` gets its default in the handler, not here. `recoverable` has no
 * default there, so `saveTaxCode` has to cope with its absence.
 */
const taxCode = record({
  code: taxCodeName,
  name: optional(text(200)),
  tax_type: optional(oneOf(...TAX_TYPES)),
  recoverable: optional(flag),
  payable_account_id: emptyOr(id),
  receivable_account_id: emptyOr(id),
});

/**
 * The rate may come as `rate_percent` or as `rate_ppm`. Both are optional to the reader, so it is
 * the handler that refuses a body with neither. `percent` already yields parts per million, in
 * which 20% is 200,000, and no conversion follows.
 */
const taxRate = record({
  tax_code: taxCodeName,
  rate_percent: optional(percent),
  rate_ppm: optional(digits({ max: MAX_PPM })),
  mode: optional(oneOf('exclusive', 'inclusive')),
  valid_from: day,
  valid_to: emptyOr(day),
});

export const migrations = [
  withholdingRulesMigration,
  replacedTaxesMigration,
  replacedWhenMigration,
  untaxedMigration,
  neverRegisteredMigration,
  outlivedFilingsMigration,
  lateTaxMigration,
  filedDaysMigration,
];

/**
 * Takes the literal `true` and nothing else: the text "true" or the number 1 is a misfit.
 */
const isTrue: Reader<true> = (value) => {
  if (value !== true) throw new Misfit('must be confirmed');
  return value;
};

/**
 * These are loose readers rather than a `record`, because two routes spread them into their own
 * body, one beside `rate_id` and one beside `rule_id`.
 */
const review = {
  snapshot_digest: text(64, { min: 64 }),
  expected_review_id: optional(id),
  source_type: oneOf('authority', 'professional', 'internal'),
  source_reference: text(500, { min: 1 }),
  source_url: emptyOr((value) => {
    // `text` comes first, so that what is parsed is a string of bounded length. `canParse` has to
    // come before `new URL`, which would throw an error of its own on bad input instead of a
    // `Misfit`. The address is kept as it was written, not in its normalized form.
    const url = text(1000)(value);
    if (!URL.canParse(url) || new URL(url).protocol !== 'https:') throw new Misfit('must be an https address');
    return url;
  }),
  review_note: text(1000, { min: 1 }),
  confirmed: isTrue,
};

const reviewsOf = record({ date: day, limit: optional(digits({ min: 1, max: 100 })), cursor: optional(digits()) });

const withholdingRule = record({
  section: text(200, { min: 1 }),
  filer_status: oneOf(...FILERS),
  rate_percent: percent,
  threshold_minor: optional(digits()),
  valid_from: day,
  valid_to: emptyOr(day),
  is_exempt: flag,
});

export default defineRoutes(
  get('/tax/countries', listCountries),

  get('/tax/location', tellLocation),
  post('/tax/location', { body: location }, (call) => {
    // The trimmed copy replaces the member of the body, so spaces around a subdivision don't reach
    // the stored location.
    const moved = moveTaxLocation(call, { ...call.body, subdivision: call.body.subdivision.trim() });
    // `tellLocation` runs after the move and so tells the new state. Members of `moved` win where
    // both have the same name.
    return { ...tellLocation(call), ...moved };
  }),

  get('/tax/codes', listTaxCodes),
  post('/tax/codes', { body: taxCode }, (call) => {
    // Without a `name` the code is saved with an empty one, and without a `tax_type` it is saved
    // as one for sales.
    const { name = '', tax_type = 'sales', ...terms } = call.body;
    // `before` is what tells an update from a creation: it is falsy when the code wasn't there
    // yet.
    const { before, after } = saveTaxCode(call, { ...terms, name, tax_type });
    const action = before ? 'update' : 'create';
    const change = { entity: 'tax_code', id: String(after.id), reference: call.body.code, action } as const;
    // For a new code the entry has no `before` member at all, rather than an undefined one.
    recordChange(call, { ...change, ...(before && { before }), after });
    return after;
  }),

  get('/tax/rates', taxRates),
  post('/tax/rates', { body: taxRate }, (call) => {
    const { tax_code, rate_percent, rate_ppm, mode = 'exclusive', valid_from, valid_to } = call.body;
    // `rate_ppm` wins when both are given. The operator has to be `??`, as a rate of 0 is valid
    // and `||` would pass over it. `refuse` doesn't return, so `ppm` is a number from here on.
    const ppm = rate_ppm ?? rate_percent ?? refuse(422, 'INVALID_FIELD', 'Enter the rate.', { field: 'rate_percent' });
    const terms = { code: tax_code, ppm, mode, from: valid_from, to: valid_to };
    // The answer to an earlier request was lost, or the rate holds already.
    const known = sameTaxRate(call, terms);
    // A repeated request ends here, so it adds neither a second rate nor a second entry to the
    // record of changes.
    if (known) return { ...known, replayed: true };
    const rateId = addTaxRate(call, terms);
    recordChange(call, {
      entity: 'tax_rate',
      id: rateId,
      action: 'create',
      reference: tax_code,
      after: { tax_code, rate_ppm: ppm, mode, valid_from, valid_to: valid_to ?? null },
    });
    // Picked from the list that `/tax/rates` answers with, so a new rate has the same form in both
    // answers.
    return taxRates(call).find((rate) => rate.id === rateId);
  }),

  del('/tax/rates/:id', (call) => {
    // The rate is read in full before anything is withdrawn, because the checks and the record of
    // the change need its terms.
    const rate = taxRates(call).find(({ id }) => id === call.params.id);
    // An earlier request has withdrawn it, and only the answer got lost.
    if (!rate) return {};
    const { id, tax_code, valid_from, rate_ppm, mode, valid_to } = rate;
    needDeclared(call, rate);
    needNothingBought(call, rate);
    withdrawTaxRate(call, rate);
    // This has to follow the withdrawal: `taxRuleOn` must be asked whether another rule is left
    // for that day once this rate is gone. A refusal at this point therefore counts on the
    // withdrawal being undone with the rest of the request.
    if (isUnregistered(call, valid_from) && !taxRuleOn(call, tax_code, valid_from)) {
      refuse(409, 'TAX_RATE_NEEDED', 'As long as the business isn’t registered, it sells by this rate of 0%.');
    }
    const before = { tax_code, rate_ppm, mode, valid_from, valid_to };
    recordChange(call, { entity: 'tax_rate', id, action: 'erase', reference: tax_code, before });
    return {};
  }),

  get('/tax/rate-reviews', { query: reviewsOf }, (call) => listReviews(call, rateRules(call), call.query)),
  post('/tax/rate-reviews', { body: record({ rate_id: id, ...review }) }, (call) => {
    // `confirmed` has done its work once the body was read, since anything but `true` fails there.
    // It is taken out so that it isn't passed on as a term of the review.
    const { rate_id, confirmed: _, ...terms } = call.body;
    return recordReview(call, rateRules, rate_id, terms);
  }),

  get('/tax/withholding-reviews', { query: reviewsOf }, (call) =>
    listReviews(call, reviewedWithholding(call), call.query),
  ),
  post('/tax/withholding-reviews', { body: record({ rule_id: id, ...review }) }, (call) => {
    const { rule_id, confirmed: _, ...terms } = call.body;
    return recordReview(call, reviewedWithholding, rule_id, terms);
  }),
  post('/tax/withholding-rules', { body: withholdingRule }, (call) => {
    // The `percent` reader yields parts per million, hence the new name without a calculation. An
    // undefined threshold or last day becomes null, which `tellLocation` reads as a rule without
    // an end.
    const { section, rate_percent: rate_ppm, threshold_minor = null, valid_to = null, ...terms } = call.body;
    return addWithholdingRule(call, { ...terms, section: section.trim(), rate_ppm, threshold_minor, valid_to });
  }),
  post('/tax/withholding-rules/:id/close', { body: record({ valid_to: day }) }, (call) =>
    endWithholdingRule(call, call.params.id, call.body.valid_to),
  ),
);

/**
 * Sales are calculated line by line, with the discounts, price modes and reviewed rules of each. Devices can't calculate what
 * is withheld from payments; `withholds` lets them say so. Forms say what counts in a later return than that of its day.
 */
function tellLocation(call: Call) {
  // A rule counts while it has no end or ends after today. With today at 2025-04-05, a `valid_to`
  // of 2025-04-05 no longer counts and one of 2025-04-06 does. `valid_from` isn't looked at, so a
  // rule that is yet to begin counts too.
  const withholds = withholdingRules(call).some(({ valid_to }) => valid_to === null || valid_to > call.today);
  const filed_returns = filedReturns(call.book);
  const late_tax = readLateTax(call);
  return { history: taxLocations(call), sale_calculation_version: 2, withholds, filed_returns, late_tax };
}
