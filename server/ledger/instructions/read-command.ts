/*
 * Reads the body of a request to prepare a command, and fixes the shape on which the preparers
 * rely. Small readers are put together into larger ones: said reads a single text, terms a group
 * of them, and command the whole, which prepareRequest joins with the selections. Figures and days
 * stay texts here, since they may still be in the person's words. Most absent texts become null,
 * while absent groups are left out altogether.
 */
import { WAYS_TO_PAY } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { Command } from '../../../public/shared/instructions/command.ts';
import type { PrepareRequest, Selections } from '../../../public/shared/instructions/review.ts';
import { list, Misfit, oneOf, optional, record, text } from '../../http/read.ts';
import type { Reader } from '../../http/route.ts';

/** What somebody says or types into a field; null for nothing. */
const said: Reader<string | null> = (value) => {
  if (value === undefined || value === null) return null;
  // Blanks alone count as nothing, so later code needs to test only for null.
  return text(2000)(value).trim() || null;
};

/**
 * A group in which every member is read by said. The group may be absent as a whole; the cast
 * keeps the exact names in the type, which Object.fromEntries would widen to any string.
 */
const terms = <Name extends string>(...names: readonly Name[]) =>
  optional(record(Object.fromEntries(names.map((name) => [name, said])) as Record<Name, typeof said>));

/**
 * How money actually moved. The wider choice for payment_method below also allows credit and
 * split, which a settlement or a single payment can't be.
 */
const way = oneOf(...WAYS_TO_PAY);
const line = record({
  item_name: said,
  quantity: said,
  unit_price: said,
  account_name: said,
  debit: said,
  credit: said,
});

/**
 * Members that may be undefined become optional ones that can't hold it: { a: string; b: string |
 * undefined } turns into { a: string; b?: string }. This matches what given does to the value.
 */
type Given<T> = { [Name in keyof T as undefined extends T[Name] ? never : Name]: T[Name] } & {
  [Name in keyof T as undefined extends T[Name] ? Name : never]?: Exclude<T[Name], undefined>;
};

/** Reads a record and leaves out the members that weren't given. */
const given =
  <T extends object>(reader: Reader<T>): Reader<Given<T>> =>
  (value) =>
    Object.fromEntries(Object.entries(reader(value)).filter(([, member]) => member !== undefined)) as Given<T>;

/** Texts by keys that the server gave. */
const texts: Reader<Selections> = (value) => {
  if (value === undefined || value === null) return {};
  if (typeof value !== 'object') throw new Misfit('must be a record');
  const chosen = Object.entries(value);
  // The number of members is checked before any of them is read.
  if (chosen.length > 200) throw new Misfit('must have at most 200 members');
  return Object.fromEntries(chosen.map(([key, id]) => [key, text(2000)(id)]));
};

/** The command comes back from the page with what the person has changed. */
const command: Reader<Command> = given(
  record({
    operation: text(100, { min: 1 }),
    date: said,
    total: said,
    party_name: said,
    reference: said,
    question: said,
    memo: said,
    // Absent lines become an empty list, so preparers can loop over them or take the first without
    // a check.
    lines: (value: unknown) => optional(list(line, { max: 100 }))(value) ?? [],
    discount: said,
    tax_percent: said,
    paid: said,
    // Null, not undefined, for no way named: given would drop an undefined member from the
    // command.
    payment_method: (value: unknown) => optional(oneOf(...WAYS_TO_PAY, 'credit', 'split'))(value) ?? null,
    settlement: (value: unknown) => optional(record({ method: way, source_name: said }))(value) ?? null,
    payments: optional(list(record({ amount: said, source_name: said, method: way }), { max: 20 })),
    payment: optional(
      given(
        record({
          document_reference: said,
          documents: optional(list(record({ document_reference: said, amount: said }), { max: 20 })),
        }),
      ),
    ),
    offered: optional(texts),
    contacts: terms('phone'),
    administration: terms(
      ...(['period_name', 'month', 'account_name', 'side'] as const),
      ...(['target_month', 'control_mode', 'warn_percent'] as const),
    ),
    report: terms('from', 'to', 'as_of', 'preset', 'month', 'type'),
    manufacturing: terms(
      ...(['bom_name', 'location_name', 'quantity', 'planned_end', 'order_name'] as const),
      ...(['product_name', 'minutes', 'rate', 'basis'] as const),
    ),
    payroll: terms('period_start', 'period_end', 'employee_name', 'run_name', 'installment', 'source'),
    liability: terms('kind', 'account_name', 'source_name', 'interest', 'interest_account_name'),
    asset: terms('name', 'residual', 'useful_life_months', 'category', 'source_name'),
    bank: terms('transfer_fee'),
    stock: terms('mode', 'from_location_name', 'to_location_name'),
    recurrence: terms('frequency', 'occurrences'),
    service: terms('title', 'staff_name', 'booked_at', 'starts_at', 'duration_minutes', 'status'),
  }),
);

/**
 * Selections that are absent are read as an empty record, so a first request needs none.
 */
export const prepareRequest: Reader<PrepareRequest> = record({ command, selections: texts });
