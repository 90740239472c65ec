/*
 * Turns the value that the editor sends into a typed accounts draft, or refuses it. Small readers
 * for text, amounts and lists are joined into one reader for each section, and DRAFT joins the
 * sections; the checks written out here throw Misfit when a value doesn't fit. Sections that carry
 * their own proof of review are wrapped in reviewed, and so is the draft as a whole. Members are
 * checked one by one, so a closing balance that doesn't follow from its opening still passes here
 * and is caught where the schedules are compared with the ledger.
 */
import {
  type AccountsDraft,
  ADDITION_CLAIMS,
  BALANCE_CAPTIONS,
  type BalanceTopic,
  COMPANY_TYPES,
  DEPRECIATION_METHODS,
  type DeferredTaxFacts,
  DISCLOSURE_STATES,
  DISPOSAL_CLAIMS,
  type Disclosure,
  FIXED_ASSET_MOVEMENTS,
  isSignedPence,
  PLAIN_MOVEMENTS,
  POOLS,
  PRESENTATION_FORMATS,
  type Presentation,
  PUBLIC_COPY_POLICIES,
  RATE_BASES,
  type RecognitionEvidence,
  type RecognitionReview,
  type ReviewProof,
} from '../../../public/shared/uk/accounts-data.ts';
import { day, flag, id, list, Misfit, oneOf, optional, record, text, whole } from '../../http/read.ts';
import type { Reader } from '../../http/route.ts';
import { penceText as pence, reviewed, reviewProof } from './review-proof.ts';

/** The editor's draft, by its form alone. Whether it agrees with the books is told by the working. */
export const accountsDraft: Reader<AccountsDraft> = (value) => reviewed(DRAFT)(value);

/**
 * Text of one character or more. Members that use text directly set no such minimum here, such as
 * the reason of a recognition review, which checkRecognition tests for being blank.
 */
const said = (max: number) => text(max, { min: 1 });

/**
 * For amounts that may fall on either side, such as debit minus credit. They stay strings, so a
 * large amount isn't rounded as a JavaScript number could be; the checks turn them into BigInt.
 */
const signedPence: Reader<string> = (value) => {
  if (typeof value !== 'string' || !isSignedPence(value)) throw new Misfit('must be an exact amount in pence');
  return value;
};

/**
 * A member that is null or wasn't sent becomes null and stays in the result. With optional and
 * present together, a member that wasn't sent is missing from the result instead.
 */
const orNull =
  <T>(reader: Reader<T>): Reader<T | null> =>
  (value) =>
    value === null || value === undefined ? null : reader(value);

/** Leaves out the members that weren't sent. */
const present = <T extends object>(given: T) =>
  Object.fromEntries(Object.entries(given).filter(([, member]) => member !== undefined)) as {
    /**
     * Only undefined is taken out, in the type as in the filter above: null, false and empty lists
     * stay.
     */
    [Name in keyof T]: Exclude<T[Name], undefined>;
  };

/**
 * ids(1) refuses an empty list, for rows that mean nothing without an account or a journal.
 */
const ids = (min = 0) => list(id, { min, max: 1000 });
const ROWS = { max: 100 };

const advance = record({
  director_reference: said(200),
  amount_minor: pence,
  interest_rate: said(40),
  conditions: said(2000),
  repaid_minor: pence,
  written_off_minor: pence,
  waived_minor: pence,
});

const guarantee = record({
  director_reference: said(200),
  terms: said(2000),
  maximum_liability_minor: pence,
  paid_minor: pence,
  liability_incurred_minor: pence,
});

/** An average of employees has at most four decimals. */
const average: Reader<string> = (value) => {
  // "12.5" passes, while ".5" and "12.50000" don't. The text is kept as typed, so the average
  // isn't rounded on its way.
  if (!/^\d{1,9}(\.\d{1,4})?$/.test(text(20)(value))) throw new Misfit('must be an exact number');
  return String(value);
};

/**
 * Topics whose data has a form of its own, keyed by the topic as it is sent. A topic that isn't
 * listed here is read as a narrative, so adding a key changes what is accepted for that topic.
 */
const DISCLOSED = {
  average_employees: record({ average_employees: average }),
  off_balance_arrangements: record({ nature: said(4000), business_purpose: said(4000) }),
  commitments_contingencies: record({
    total_minor: pence,
    pension_minor: pence,
    group_minor: pence,
    participating_interests_minor: pence,
    security: text(4000),
  }),
  director_advances_guarantees: record({ advances: list(advance, ROWS), guarantees: list(guarantee, ROWS) }),
} as const;

const narrative = record({
  narrative: text(8000),
  amounts: list(record({ caption: said(200), amount_minor: signedPence }), ROWS),
});

/**
 * Reads in two steps, because the form of data depends on the topic and the state beside it.
 */
const disclosure: Reader<Disclosure> = (value) => {
  const { data, ...told } = record({
    topic: said(100),
    state: oneOf(...DISCLOSURE_STATES),
    reason: orNull(text(4000)),
    // Let through unread; it is checked below, once topic and state are known, or replaced by
    // null.
    data: (given) => given,
  })(value);
  // While the state is unknown there is nothing to have been reviewed, so no proof is read and any
  // data sent is dropped.
  if (told.state === 'unknown') return { ...told, data: null };
  const { topic } = told;
  // Object.hasOwn keeps a topic such as "constructor" from finding a member that every object
  // inherits.
  const form: Reader<Disclosure['data']> = Object.hasOwn(DISCLOSED, topic)
    ? DISCLOSED[topic as keyof typeof DISCLOSED]
    : narrative;
  // Data is read and kept in the state populated alone. In the other states it becomes null, even
  // if the editor still sent some.
  return { ...told, ...reviewProof(value), data: told.state === 'populated' ? form(data) : null };
};

/**
 * No member is compared with another: an addition dated outside the period passes this reader.
 */
const allowances = record({
  period: record({ start: day, end: day }),
  opening: record({ main_minor: pence, special_minor: pence }),
  claim_small_pools: flag,
  additions: list(
    record({
      reference: said(200),
      date: day,
      cost_minor: pence,
      pool: oneOf(...POOLS),
      new_unused: flag,
      car: flag,
      claim: oneOf(...ADDITION_CLAIMS),
    }),
    { max: 200 },
  ),
  disposals: list(
    record({
      reference: said(200),
      date: day,
      proceeds_minor: pence,
      original_cost_minor: pence,
      pool: oneOf(...POOLS),
      original_claim: oneOf(...DISPOSAL_CLAIMS),
    }),
    { max: 200 },
  ),
});

/**
 * The optional members are left out when they weren't sent, so code that uses these facts can tell
 * a missing schedule of allowances from one that was given with empty lists.
 */
const deferredTax: Reader<DeferredTaxFacts> = (value) =>
  present(
    record({
      capital_allowances: optional(allowances),
      tax_written_down_value_minor: optional(pence),
      losses_carried_forward_minor: pence,
      losses_recovery_probable: flag,
      asset_recovery_probable: flag,
      other_differences: list(
        record({ description: said(500), direction: oneOf('taxable', 'deductible'), amount_minor: pence }),
        { max: 50 },
      ),
      rate_basis: oneOf(...RATE_BASES),
      rate_ppm: pence,
      rate_source_reference: said(500),
      revaluations: optional(
        list(record({ description: said(500), revalued_amount_minor: pence, tax_base_minor: pence }), { max: 50 }),
      ),
    })(value),
  );

/**
 * The effects repeat the lines of the named journals as the reviewer saw them; checkAdjustment
 * compares them with the ledger, so a later change to a journal shows up.
 */
const evidence: Reader<RecognitionEvidence> = (value) =>
  present(
    record({
      measurement_kind: said(60),
      journal_ids: ids(1),
      effects: list(
        record({
          journal_id: id,
          line_id: id,
          account_id: id,
          caption: said(60),
          debit_minus_credit_minor: signedPence,
        }),
        { min: 1, max: 5000 },
      ),
      deferred_tax: optional(deferredTax),
    })(value),
  );

/**
 * The status decides whether evidence is required. With reviewed_no_adjustment, evidence that was
 * sent along isn't read and doesn't reach the result.
 */
const recognitionReview: Reader<RecognitionReview> = (value) => {
  const { status, ...told } = reviewed(
    record({ topic: said(100), reason: text(4000), status: oneOf('reviewed_no_adjustment', 'adjusted') }),
  )(value);
  return status === 'adjusted' ? { ...told, status, ...evidence(value) } : { ...told, status };
};

/**
 * The components that are passed in limit what a line may be said to do, and the type parameter
 * carries the same names into the type.
 */
const sourceLines = <Component extends string>(...components: readonly Component[]) =>
  list(
    record({ journal_id: id, line_id: id, component: oneOf(...components), debit_minus_credit_minor: signedPence }),
    { max: 2000 },
  );

/**
 * Shared by reserves and balances, which rollOf reads alike. The amounts are signed because a
 * balance can stand on the side opposite to the one on which it grows.
 */
const ROLL_FORWARD = {
  account_ids: ids(1),
  opening_minor: signedPence,
  movement_minor: signedPence,
  closing_minor: signedPence,
  source_lines: sourceLines(...PLAIN_MOVEMENTS),
};

/**
 * Disposals are typed as plain amounts and subtracted later by assetMovements; only the other
 * movements carry a sign. The accounts for depreciation may be an empty list, those for cost may
 * not.
 */
const schedules = record({
  fixed_assets: list(
    reviewed(
      record({
        asset_class: said(200),
        cost_account_ids: ids(1),
        depreciation_account_ids: ids(),
        opening_cost_minor: pence,
        additions_minor: pence,
        disposals_cost_minor: pence,
        other_cost_movements_minor: signedPence,
        closing_cost_minor: pence,
        opening_depreciation_minor: pence,
        depreciation_charge_minor: pence,
        disposals_depreciation_minor: pence,
        other_depreciation_movements_minor: signedPence,
        closing_depreciation_minor: pence,
        policy: record({ method: oneOf(...DEPRECIATION_METHODS), useful_life_months: pence, residual_minor: pence }),
        source_lines: sourceLines(...FIXED_ASSET_MOVEMENTS),
      }),
    ),
    ROWS,
  ),
  reserves: list(reviewed(record({ name: said(200), ...ROLL_FORWARD })), ROWS),
  dividends: list(
    reviewed(
      record({
        reference: said(200),
        reserve_account_id: id,
        payable_account_id: orNull(id),
        cash_account_id: id,
        declared_minor: pence,
        paid_minor: pence,
        opening_payable_minor: pence,
        closing_payable_minor: pence,
        journal_ids: ids(1),
      }),
    ),
    ROWS,
  ),
  balances: list(
    reviewed(
      record({
        topic: oneOf(...(Object.keys(BALANCE_CAPTIONS) as BalanceTopic[])),
        caption: said(60),
        ...ROLL_FORWARD,
      }),
    ),
    ROWS,
  ),
});

const terms = list(
  reviewed((value) =>
    present(
      record({
        account_id: id,
        due_within_one_year_minor: pence,
        due_after_one_year_minor: pence,
        comparative_within_one_year_minor: optional(pence),
        comparative_after_one_year_minor: optional(pence),
      })(value),
    ),
  ),
  ROWS,
);

const presentation: Reader<Presentation> = reviewed(
  record({
    format: oneOf(...PRESENTATION_FORMATS),
    company_type: oneOf(...COMPANY_TYPES),
    liability_terms: terms,
    asset_terms: terms,
  }),
);

/**
 * The names of the facts are open, so record({}) is used for its check alone and the members are
 * taken from the value itself. Each has to be a flag, or null for one not answered.
 */
const facts: Reader<AccountsDraft['facts']> = (value) =>
  Object.fromEntries(
    Object.entries(record({})(value) && Object(value)).map(([name, said]) => [name, orNull(flag)(said)]),
  );

/**
 * accountsDraft names this constant inside its arrow function, so it is read at the first call,
 * when the module has loaded. Passing it to reviewed directly up there would fail, as a const
 * can't be read before its line has run.
 */
const DRAFT: Reader<Omit<AccountsDraft, keyof ReviewProof>> = (value) =>
  present(
    record({
      period_id: id,
      comparative_period_id: orNull(id),
      foundation_revision: whole(),
      framework: said(40),
      early_adoption: flag,
      facts,
      mappings: list(reviewed(record({ account_id: id, caption: said(60) })), { max: 5000 }),
      disclosures: list(disclosure, { max: 100 }),
      recognition_reviews: list(recognitionReview, { max: 100 }),
      schedules,
      foreign_currency_reviews: list(
        reviewed(record({ journal_id: id, line_id: id, currency: said(3), fx_rate: said(60) })),
        { max: 5000 },
      ),
      presentation: optional(presentation),
      public_copy: optional(
        reviewed(
          record({ policy: oneOf(...PUBLIC_COPY_POLICIES), required_note_topics: list(said(100), { max: 100 }) }),
        ),
      ),
    })(value),
  );
