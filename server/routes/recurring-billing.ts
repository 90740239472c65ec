import { decimalUnits } from '../../packages/shared/exact-text.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { SMALL_FREQUENCIES } from '../../public/shared/recurrence.ts';
import { recordChange } from '../business/audit.ts';
import { day, digits, emptyOr, id, list, Misfit, oneOf, optional, record, text, whole } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { amount, minorOf } from '../ledger/amounts.ts';
import { needCurrency } from '../ledger/money/money-source.ts';
import {
  addBillingSchedule,
  type CodedLine,
  generateDraft,
  listBilling,
  readBilling,
  recurringBilling,
  recurringSince,
  setBillingStatus,
  withTaxCode,
} from '../ledger/recurring-billing.ts';
import { percent } from '../ledger/trade-body.ts';
import { priceDraft, type TradeDraft, type TradeKind } from '../ledger/trade-documents.ts';

/** Schedules of invoices to customers and of suppliers' bills. Keeping one, or making its draft, posts nothing. */

export const migrations = [recurringBilling, recurringSince];

/** Checks a text with another reader, but keeps it as it was written. */
const written = (check: (value: unknown) => unknown) => (value: unknown) => {
  check(value);
  return String(value);
};

const quantity = written((value) => {
  if (!decimalUnits(value, 4)) throw new Misfit('must be a quantity above zero with at most 4 decimals');
});

const line = record({
  description: text(500, { min: 1 }),
  quantity,
  unit_price: amount,
  account_id: id,
  tax_percent: written(percent(4)),
  discount_percent: written(percent(2)),
  price_mode: optional(oneOf('exclusive', 'inclusive')),
});

const terms = {
  party_id: id,
  recurrence_type: oneOf(...SMALL_FREQUENCIES),
  start_date: day,
  end_date: emptyOr(day),
  due_days_offset: whole({ min: 0, max: 365 }),
  currency: optional(text(3)),
  notes: emptyOr(text(1000)),
  items: list(line, { min: 1, max: 100 }),
};

const seen = record({ expected_revision: text(64, { min: 64 }) });

const ACTIONS = { pause: 'paused', resume: 'active', cancel: 'cancelled' } as const;

const familyOf = (kind: TradeKind) => {
  const base = `/recurring-${kind}s` as const;
  const template = `${kind}_number_template` as const;
  return [
    get(
      `${base}/reviews`,
      {
        query: record({
          status: optional(oneOf('active', 'paused', 'cancelled')),
          limit: optional(digits({ min: 1, max: 100 })),
          offset: optional(digits({ min: 0, max: 1_000_000 })),
        }),
      },
      (call) => listBilling(call, kind, call.query),
    ),

    get(`${base}/:id/review`, (call) => readBilling(call, kind, call.params.id)),

    post(base, { body: record({ ...terms, [template]: text(100, { min: 1 }) }) }, (call) => {
      const { items, currency, end_date, notes, ...body } = call.body;
      needCurrency(call, currency);
      if (end_date && end_date < body.start_date) refuse(422, 'END_DATE', "The end can't be before the start.");
      const lines = items.map(({ unit_price, ...one }) => ({
        ...one,
        unit_price_minor: String(minorOf(call, unit_price)),
      }));
      // What could never become a draft is refused now.
      const coded = lines.map(withTaxCode(call, kind));
      priceDraft(call, kind, draftOf({ partyId: body.party_id, date: body.start_date, notes: null }, coded));
      const schedule = {
        id: uuidv7(),
        template: String((call.body as Record<string, unknown>)[template]),
        party_id: body.party_id,
        recurrence_type: body.recurrence_type,
        start_date: body.start_date,
        end_date: end_date || null,
        due_days_offset: body.due_days_offset,
        notes: notes ?? '',
      };
      addBillingSchedule(call, kind, schedule, lines);
      note(call, kind, schedule.id, 'create');
      return { id: schedule.id };
    }),

    ...(['pause', 'resume', 'cancel'] as const).map((action) =>
      post(`${base}/:id/${action}-reviewed`, { body: seen }, (call) => {
        const { id: scheduleId } = call.params;
        setBillingStatus(call, kind, scheduleId, ACTIONS[action], call.body.expected_revision);
        note(call, kind, scheduleId, 'update');
        return readBilling(call, kind, scheduleId);
      }),
    ),

    post(`${base}/:id/generate`, { body: seen }, (call) => {
      const { id: scheduleId } = call.params;
      const documentId = generateDraft(call, kind, scheduleId, call.body.expected_revision, draftOf);
      recordChange(call, { entity: kind, id: documentId, action: 'create' });
      return { [`${kind}_id`]: documentId, recurring_id: scheduleId };
    }),
  ];
};

export default defineRoutes(...familyOf('invoice'), ...familyOf('bill'));

const note = (
  call: Parameters<typeof recordChange>[0],
  kind: TradeKind,
  scheduleId: string,
  action: 'create' | 'update',
) => recordChange(call, { entity: `recurring_${kind}`, id: scheduleId, action });

/** The draft that a schedule makes. */
const draftOf = (
  { due, ...head }: Pick<TradeDraft, 'partyId' | 'date' | 'notes'> & { readonly due?: string },
  lines: readonly CodedLine[],
): TradeDraft => ({
  ...head,
  dueDate: due ?? null,
  poReference: null,
  lines: lines.map((one) => ({
    description: one.description,
    quantity: one.quantity,
    unitPriceMinor: Number(one.unit_price_minor),
    discountBps: percent(2)(one.discount_percent),
    taxPpm: percent(4)(one.tax_percent),
    taxCode: one.tax_code,
    priceMode: one.price_mode ?? 'exclusive',
    accountId: one.account_id,
  })),
});
