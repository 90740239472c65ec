import { isRecord } from '../../../packages/shared/record.ts';
import {
  amountIn,
  type Check,
  dayOr,
  type Fields,
  type FieldTable,
  isCount,
  isIdentityText,
  isList,
  isOneOf,
  isText,
  must,
  optional,
  readFields,
  readRows,
  refuse,
} from '../answers/answer-reading.ts';

/** The languages in which the server tells a day, in the order in which they are offered. */
export const BRIEFING_LANGUAGES = { en: 'English', ur: 'Urdu', roman: 'Roman Urdu' } as const;
export type BriefingLanguage = keyof typeof BRIEFING_LANGUAGES;

/** The figures of a day in the order in which they are shown. */
export const DAY_FACTS = {
  net_sales: 'Net sales',
  money_received: 'Money received',
  counter_sales: 'Paid at the counter',
  credit_sales: 'Sold on credit',
  credit_unpaid_at_close: 'Credit still unpaid at day end',
  receipts_older_balances: 'Paid towards older balances',
  receipts_on_account: 'Received on account',
  returns: 'Sales returns',
} as const;
export type DayFact = keyof typeof DAY_FACTS;

/** The server's account of one day, and of how the business stands now. Amounts are exact decimals as it wrote them. */
export type DailyBriefing = ReturnType<typeof readWhole>;

/** A document that somebody has yet to pay. */
export type UnpaidDocument = DailyBriefing['snapshot']['pending_payments'][number];

const INCOMPLETE = 'The briefing is incomplete';

/** Reads all of it or nothing: no figure is shown beside one that is missing. */
export function readDailyBriefing(answer: unknown, currency: string): DailyBriefing {
  try {
    return readWhole(answer, currency);
  } catch (cause) {
    throw new Error(INCOMPLETE, { cause });
  }
}

function readWhole(answer: unknown, currency: string) {
  const record: Check<Fields> = must(isRecord, INCOMPLETE);
  const text = must(isText, INCOMPLETE);
  const named = must(isIdentityText, INCOMPLETE);
  const amount = amountIn(currency);
  const day = dayOr(INCOMPLETE);
  const fields =
    <Table extends FieldTable>(table: Table) =>
    (value: unknown) =>
      readFields(record(value), table);
  const listOf =
    <Row>(read: Check<Row>) =>
    (value: unknown): Row[] =>
      readRows(must(isList, INCOMPLETE)(value), read);
  const unpaid = listOf(
    fields({
      party: optional(text),
      number: optional(text),
      kind: text,
      dueDate: optional(day),
      remaining: amount,
    }),
  );

  const report = record(answer);
  if (report.currency !== currency) refuse(INCOMPLETE);
  const briefing = readFields(report, {
    language: must(isOneOf(...(Object.keys(BRIEFING_LANGUAGES) as BriefingLanguage[])), INCOMPLETE),
    reporting_date: day,
    generated_at: text,
    period_status: text,
    period: fields({ top_items: listOf(fields({ name: named, net_value: amount })) }),
    facts: listOf(fields({ id: named, value: amount, link: optional(record) })),
    narration: optional(fields({ sentences: listOf(fields({ text })) })),
    snapshot_date: day,
    snapshot: fields({
      cash_accounts: listOf(fields({ name: named, balance: amount })),
      liquid_total: amount,
      receivables: fields({ total: amount, overdue: amount, undated: amount }),
      payables: fields({ due_today: amount, overdue: amount, upcoming: amount, undated: amount }),
      low_stock_count: must(isCount, INCOMPLETE),
      pending_payments: unpaid,
      pending_receipts: unpaid,
    }),
    actions: listOf(fields({ go: named, text: named })),
  });
  const facts = new Map(briefing.facts.map((fact) => [fact.id, fact]));
  if (Object.keys(DAY_FACTS).some((id) => !facts.has(id))) refuse(INCOMPLETE);
  return { ...briefing, currency, facts };
}
