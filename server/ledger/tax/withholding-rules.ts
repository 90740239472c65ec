/*
 * Keeps the dated rules by which tax is kept back from supplier payments, and refuses changes that
 * would contradict certificates already issued. Periods are half-open: `valid_from` is the first
 * day of a rule, `valid_to` the first day without it, and null leaves it open. Adding, ending and
 * moving the business each look for posted certificates from the affected day on before they
 * shorten or delete a rule. On the reading side, each rule is joined with a digest of its terms
 * and its latest review, and the resulting state decides whether payments may use it.
 */
import { createHash } from 'node:crypto';
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { FILER_STATUSES, type WithholdingRule } from '../../../public/shared/withholding.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { accountByCode } from '../accounts/journal.ts';
import { shift } from '../accounts/periods.ts';
import type { LedgerCall } from '../feed.ts';
import { nameEnd } from '../named-ends.ts';
import { tell } from '../record.ts';
import { taxLocations } from './tax-locations.ts';
import { checkLocation, FOREVER, latestReviews, stateOf, type TaxRate } from './tax-rates.ts';
import type { ReviewedRule } from './tax-reviews.ts';

/** What the business keeps back from payments at their source, by section of the law and by who is paid. */

export const withholdingRulesMigration: Migration = {
  id: '2026-12-28 withholding rules',
  sql: `
    CREATE TABLE server_withholding_rules (
      id TEXT PRIMARY KEY,
      section TEXT NOT NULL,
      filer_status TEXT NOT NULL,
      rate_ppm INTEGER NOT NULL,
      threshold_minor INTEGER,
      is_exempt INTEGER NOT NULL,
      valid_from TEXT NOT NULL,
      -- The first day on which it holds no more.
      valid_to TEXT
    )`,
};

/** The suppliers for whom a rule can be. */
export const FILERS = ['any', ...FILER_STATUSES] as const;

export interface NewWithholdingRule {
  readonly section: string;
  readonly filer_status: (typeof FILERS)[number];
  /**
   * Has to be 0 when `is_exempt` is set; any higher rate is refused.
   */
  readonly rate_ppm: number;
  readonly threshold_minor: number | null;
  readonly valid_from: string;
  /**
   * The first day without the rule, or null for no end; the overlap query puts FOREVER in the
   * place of null.
   */
  readonly valid_to: string | null;
  readonly is_exempt: boolean;
}

/**
 * Checks the new rule in itself first, then against the stored ones. A stored rule with the same
 * section, filer status and first day is replaced if no posted certificate relies on it; any other
 * overlap is refused.
 */
export function addWithholdingRule(call: Call, rule: NewWithholdingRule) {
  const { section, filer_status, valid_from, valid_to } = rule;
  if (rule.is_exempt && rule.rate_ppm > 0) {
    refuse(422, 'WITHHOLDING_EXEMPT_RATE', 'An exemption has a rate of 0.', { field: 'rate_percent' });
  }
  checkPeriod(valid_from, valid_to);
  // The location check gets the last day on which the rule holds, one day before `valid_to`: a
  // rule that ends on 2025-07-01 is checked up to 2025-06-30. A null end is passed on as null.
  checkLocation(call, valid_from, valid_to && shift(valid_to, { days: -1 }));
  // A mistake in it is put right by entering it again.
  const former = call.book.get(
    'SELECT id FROM server_withholding_rules WHERE section = ? COLLATE NOCASE AND filer_status = ? AND valid_from = ?',
    [section, filer_status, valid_from],
  );
  // Has to come before the overlap query, which would otherwise find the very rule that is being
  // replaced. A former rule that is in use stays, and is then reported as an overlap.
  if (former && usedFrom(call, valid_from, [String(former.id)]).length === 0) dropRule(call, String(former.id));
  // "Any status" covers whoever another rule names.
  const overlapping = call.book.get(
    `SELECT valid_from FROM server_withholding_rules WHERE section = ?1 COLLATE NOCASE
       AND (filer_status = ?2 OR 'any' IN (filer_status, ?2)) AND valid_from < ?4 AND COALESCE(valid_to, ?5) > ?3`,
    [section, filer_status, valid_from, valid_to ?? FOREVER, FOREVER],
  );
  // Both comparisons are strict, so adjoining periods are allowed: with a rule from 2025-01-01 to
  // 2025-07-01, another may start on 2025-07-01, but not on 2025-06-30.
  if (overlapping) {
    refuse(422, 'WITHHOLDING_RULE_OVERLAPS', [
      'This would overlap the rule of section {section} that starts on {date}. End that one first, or choose other days.',
      { section, date: String(overlapping.valid_from) },
    ]);
  }
  const id = uuidv7();
  // The flag is stored as 1 or 0 in an INTEGER column, and `tellRule` turns it back into a boolean
  // by comparing with 1.
  insert(call.book, 'server_withholding_rules', { id, ...rule, is_exempt: rule.is_exempt ? 1 : 0 });
  recordChange(call, { entity: 'withholding_rule', id, action: 'create', reference: section, after: { ...rule } });
  return ruleOf(call, id);
}

/**
 * Lets no new deduction go by it from that day on. A period that has an end can only become shorter; one that would end
 * before it has begun was a mistake, and goes.
 */
export function endWithholdingRule(call: Call, id: string, valid_to: string) {
  const rule = ruleOf(call, id);
  // Naming the same end again passes, and an open rule can take any end that the certificates
  // allow.
  if (rule.valid_to && valid_to > String(rule.valid_to)) {
    refuse(422, 'WITHHOLDING_RULE_IS_CLOSED', 'This period has ended and cannot be extended. Add a new rule.');
  }
  // Only certificates dated on the new end or later stand in the way, since the rule still covers
  // earlier ones. One of 2025-03-10 blocks an end on 2025-03-10, but not one on 2025-03-11.
  const [used] = usedFrom(call, valid_to, [id]);
  if (used) {
    refuse(409, 'WITHHOLDING_RULE_IN_USE', [
      'Certificate {number} of {date} was issued by this rule. Choose a later day.',
      used,
    ]);
  }
  // The stored period would be empty, so the row is deleted. The answer is built from the copy
  // read above, because `ruleOf` would now refuse with a 404.
  if (valid_to <= String(rule.valid_from)) {
    dropRule(call, id);
    return { ...rule, valid_to };
  }
  call.book.run('UPDATE server_withholding_rules SET valid_to = ? WHERE id = ?', [valid_to, id]);
  recordChange(call, {
    entity: 'withholding_rule',
    id,
    action: 'update',
    reference: String(rule.section),
    before: { valid_to: rule.valid_to },
    after: { valid_to },
  });
  return ruleOf(call, id);
}

function dropRule(call: Call, id: string): void {
  // Read before the delete, so that the trail of changes keeps the full terms of the erased rule.
  const before = ruleOf(call, id);
  call.book.run('DELETE FROM server_withholding_rules WHERE id = ?', [id]);
  recordChange(call, { entity: 'withholding_rule', id, action: 'erase', reference: String(before.section), before });
}

/** The rules of one place end where the business moves to another. Those that were to begin there go. */
export function endWithholdingRules(call: LedgerCall, from: string): void {
  const { book } = call;
  // Without rule ids the search takes in the certificates of every rule from that day on.
  const [used] = usedFrom(call, from);
  if (used) {
    refuse(422, 'TAX_LOCATION_PERIOD', [
      'Certificate {number} of {date} was issued by a withholding rule. Choose a later day for the change.',
      used,
    ]);
  }
  // Goes first, so that no end is kept for rules that start on or after the day, and the update
  // below can't leave them with an empty period.
  book.run('DELETE FROM server_withholding_rules WHERE valid_from >= ?', [from]);
  for (const { id, valid_to } of book.all(
    'SELECT id, valid_to FROM server_withholding_rules WHERE COALESCE(valid_to, ?1) > ?2',
    [FOREVER, from],
  )) {
    // Keeps the former end before the update overwrites it; `resumeWithholdingRules` reads it
    // back. An open end is kept as FOREVER.
    nameEnd(call, String(id), String(valid_to ?? FOREVER));
  }
  book.run('UPDATE server_withholding_rules SET valid_to = ?1 WHERE COALESCE(valid_to, ?2) > ?1', [from, FOREVER]);
}

/** The moves of these days were a mistake: the rules that ended with them go on until the end that they had. */
export function resumeWithholdingRules({ book }: LedgerCall, days: readonly string[]): void {
  // NULLIF turns a kept FOREVER back into null, an open end. The condition on the id matters: for
  // a rule without a kept end the subquery would yield null, and a rule ended on purpose on the
  // same day would become open.
  book.run(
    `UPDATE server_withholding_rules SET valid_to = (SELECT NULLIF(last_day, ?2) FROM server_named_ends e WHERE e.id = server_withholding_rules.id)
     WHERE valid_to IN (SELECT value FROM json_each(?1)) AND id IN (SELECT id FROM server_named_ends)`,
    [JSON.stringify(days), FOREVER],
  );
}

/** The latest certificate that still holds for a payment of that day or later, by one of these rules or by any. */
const usedFrom = ({ book }: LedgerCall, day: string, ruleIds?: readonly string[]) =>
  book
    .all(
      `SELECT number, document_date FROM server_documents
       WHERE kind = 'withholding' AND document_date >= ?1 AND status = 'posted'
         AND (?2 IS NULL OR content ->> 'rule_id' IN (SELECT value FROM json_each(?2)))
       ORDER BY document_date DESC, rowid DESC LIMIT 1`,
      [day, ruleIds ? JSON.stringify(ruleIds) : null],
    )
    .map(({ number, document_date }) => ({ number: String(number), date: String(document_date) }));

function checkPeriod(from: string, to: string | null): void {
  // Days are compared as text, which follows the calendar only while they are written year first
  // with leading zeros. An end equal to the start is refused too, as it would cover no day.
  if (to !== null && to <= from) {
    refuse(
      422,
      'WITHHOLDING_RULE_PERIOD_EMPTY',
      'The end is the first day without the rule, so it comes after the start.',
    );
  }
}

function ruleOf({ book }: LedgerCall, id: string) {
  const row = book.get('SELECT * FROM server_withholding_rules WHERE id = ?', [id]);
  return row ? tellRule(row) : refuse(404, 'WITHHOLDING_RULE_NOT_FOUND', 'There is no such withholding rule.');
}

/**
 * The shape used for answers, the trail of changes and the digest alike, so a change of its fields
 * or their order also changes the digests of stored rules.
 */
const tellRule = (row: SqlRow) => ({
  ...tell(row, 'id section filer_status threshold_minor valid_from valid_to'),
  rate_ppm: String(row.rate_ppm),
  is_exempt: row.is_exempt === 1,
});

export interface ReviewedWithholdingRule extends WithholdingRule {
  /**
   * Worked out on each reading from the digest and the latest review, not stored with the rule. A
   * deduction is refused unless it is `recorded`.
   */
  readonly review_state: TaxRate['review_state'];
}

/** Every rule as payments go by it. */
export const withholdingRules = (call: LedgerCall): ReviewedWithholdingRule[] => {
  const states = new Map(reviewedWithholding(call).map(({ id, digest, review }) => [id, stateOf(review, digest)]));
  return call.book.all('SELECT * FROM server_withholding_rules ORDER BY section, valid_from').map((row) => ({
    id: String(row.id),
    section: String(row.section),
    filer_status: String(row.filer_status),
    rate_ppm: String(row.rate_ppm),
    threshold_minor: row.threshold_minor === null ? null : String(row.threshold_minor),
    is_exempt: row.is_exempt === 1,
    valid_from: String(row.valid_from),
    valid_to: row.valid_to === null ? null : String(row.valid_to),
    review_state: states.get(String(row.id)) ?? 'unreviewed',
  }));
};

/** Every rule with the terms that a review is about. */
export function reviewedWithholding(call: LedgerCall): ReviewedRule[] {
  const { book, tenant } = call;
  const history = taxLocations(call);
  const reviews = latestReviews(call);
  const accounts = {
    payable_account_id: accountByCode(call, AccountCode.WithholdingTaxPayable),
    receivable_account_id: accountByCode(call, AccountCode.WithholdingTaxReceivable),
  };
  return book.all('SELECT * FROM server_withholding_rules ORDER BY section, filer_status, valid_from').map((row) => {
    // `valid_to` is taken out of the terms so that it stays out of the digest: ending a rule early
    // doesn't ask for another review. The snapshot still shows it.
    const { id, rate_ppm, valid_to, ...terms } = tellRule(row);
    // The place is the one in force on the rule's first day; without one, null goes into the
    // digest.
    const location = taxLocationOn(history, String(row.valid_from));
    const place = location ? { country_code: location.country_code, subdivision: location.subdivision } : null;
    // An array gives the parts a fixed order. Another place, currency, rate or posting account
    // yields another digest, which no longer matches the one kept with the review.
    const content = JSON.stringify([place, tenant.currency, terms, rate_ppm, accounts]);
    const digest = createHash('sha256').update(content).digest('hex');
    const review = reviews.get(id);
    return {
      id: String(id),
      name: String(row.section),
      told: {
        rule_id: id,
        section: terms.section,
        rate_ppm,
        valid_from: terms.valid_from,
        valid_to,
        review_required: true,
        review_state: stateOf(review, digest),
      },
      snapshot: { location: place, currency: tenant.currency, ...terms, valid_to },
      // Includes the first day and excludes the end: from 2025-01-01 to 2025-07-01 it covers
      // 2025-06-30, but not 2025-07-01.
      covers: (day) => String(row.valid_from) <= day && (!valid_to || day < String(valid_to)),
      digest,
      review,
      accounts,
    };
  });
}
