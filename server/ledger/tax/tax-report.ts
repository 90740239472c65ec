import { isUntaxed, taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound, magnitude, sum, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { type Days, needOrder } from '../statements/account-sums.ts';
import { TAXED_ENTRIES } from './late-tax.ts';
import { POSTED_TAX_ACCOUNTS } from './tax-accounts.ts';
import { taxLocations } from './tax-locations.ts';
import { everyTaxRate, taxRates } from './tax-rates.ts';
import { classOf, type TaxSnapshot } from './tax-snapshot.ts';
import { withheldIn } from './withholding.ts';

/** What part of a document is taxed alike. A return takes it back, so both are below zero. */
interface TaxedPart {
  readonly net: bigint;
  readonly tax: bigint;
  /** Why there is no tax on it: a return states each apart. */
  readonly untaxedAs?: string | undefined;
}

interface TaxedDocument {
  readonly isOutput: boolean;
  readonly parts: readonly TaxedPart[];
}

/** Tax that was paid to the state, and corrections by hand, are on no document. */
const SETTLEMENTS = "('manual', 'payment', 'recurring_journal', 'cashbook', 'cashbook_transfer')";
const DOCUMENTS = "('sale', 'invoice', 'purchase', 'bill', 'expense', 'return')";

const { input: INPUT, output: OUTPUT } = POSTED_TAX_ACCOUNTS;

/** The entries that count in a period, each with what first posted it: an entry that takes another back goes by that one. */
const ENTRIES = `
  SELECT e.id, COALESCE(o.entry_date, e.entry_date) AS day, COALESCE(o.source_type, e.source_type, 'manual') AS kind, COALESCE(o.source_id, e.source_id) AS document,
    iif(o.id IS NULL, 1, -1) AS sign
  FROM journal_entries e LEFT JOIN journal_entries o ON e.source_type = 'reversal' AND o.id = e.source_id
  WHERE e.tenant_id = ?1 AND e.id IN (${TAXED_ENTRIES}) AND e.state <> 'superseded'`;

/** The documents of a period, but for those that were taken back in it, with the tax that was posted to claim it back. */
const TAXED = `
  SELECT kind, document, MIN(day) AS day, SUM(sign) AS sign, SUM((SELECT COALESCE(SUM(debit_minor - credit_minor), 0) FROM journal_lines l
    WHERE l.journal_entry_id = t.id AND l.account_id IN (${INPUT}))) AS claimed
  FROM (${ENTRIES}) t WHERE kind IN ${DOCUMENTS} GROUP BY kind, document HAVING SUM(sign) <> 0`;

/** What stands on a return, as on the papers that it belongs to. */
const OF_SOURCE = (figure: string, table: string) =>
  `(SELECT ${figure} FROM server_documents r JOIN ${table} o ON o.id = r.source_id WHERE r.id = t.document)`;

/** The products that came back, and those of each line of their sale. */
const RETURNED = `
  SELECT json_array((SELECT json_group_array(value -> 'product_id') FROM json_each(COALESCE(r.content -> '$.taxed', r.content -> '$.items'))),
    (SELECT json_group_array(product ORDER BY line) FROM (
      SELECT line_no AS line, product_id AS product FROM sale_items WHERE tenant_id = ?1 AND sale_id = r.source_id
      UNION ALL SELECT line_no, NULL FROM sale_service_items WHERE tenant_id = ?1 AND sale_id = r.source_id
      UNION ALL SELECT line_no, product_id FROM purchase_items WHERE tenant_id = ?1 AND purchase_id = r.source_id
      UNION ALL SELECT 1000000 + extra.key, NULL FROM server_document_details o, json_each(o.details, '$.services') extra WHERE o.id = r.source_id)))
  FROM server_documents r WHERE r.id = t.document AND t.kind = 'return'`;

/** The codes of a purchase, where some of its lines are untaxed. */
const PURCHASED_AS = (details: string) =>
  `(SELECT json_group_array(json_object('code', value)) FROM json_each(${details}, '$.line_codes'))`;

/** The tax of a line, as far as it is claimed back; nothing where all of it is part of the cost. */
const CLAIMED = `iif(value ->> 'tax_minor' <> 0 AND value ->> 'claimed_minor' = 0, NULL,
  COALESCE(value ->> 'claimed_minor', value ->> 'tax_minor'))`;

/** What a line's tax was worked out on, which is its price but for discounts on a whole order, and its tax, as [net, tax]. */
const LINES = `
  SELECT t.kind, t.sign, t.claimed,
    COALESCE(${OF_SOURCE('o.sale_date', 'sales')}, ${OF_SOURCE('o.purchase_date', 'purchases')}, t.day) AS day,
    CASE t.kind
      WHEN 'sale' THEN d.details -> '$.tax_snapshot.lines'
      WHEN 'purchase' THEN ${PURCHASED_AS('d.details')}
      WHEN 'expense' THEN iif(d.details ->> 'untaxed_as' <> '', json_array(json_object('code', d.details ->> 'untaxed_as')), NULL)
      WHEN 'return' THEN ${OF_SOURCE(`COALESCE(o.details -> '$.tax_snapshot.lines', ${PURCHASED_AS('o.details')})`, 'server_document_details')}
      ELSE (SELECT json_group_array(json_object('code', value ->> 'tax_code'))
        FROM server_documents r, json_each(r.content, '$.lines') WHERE r.id = t.document)
    END AS codes,
    (${RETURNED}) AS returned,
    CASE t.kind
    WHEN 'sale' THEN (SELECT json_array(total_minor - tax_minor, tax_minor, json(COALESCE(d.details -> 'line_taxed', d.details -> 'line_nets', '[]')),
      json(COALESCE(d.details -> 'line_taxes', (SELECT json_group_array(tax ORDER BY line) FROM (
        SELECT line_no AS line, tax_minor AS tax FROM sale_items WHERE tenant_id = ?1 AND sale_id = s.id
        UNION ALL SELECT line_no, tax_minor FROM sale_service_items WHERE tenant_id = ?1 AND sale_id = s.id)))))
      FROM sales s WHERE s.id = t.document)
    WHEN 'purchase' THEN (SELECT json_array(total_minor - tax_minor, tax_minor,
      (SELECT json_group_array(net ORDER BY line) FROM (
        SELECT line_no AS line, line_total_minor AS net FROM purchase_items WHERE tenant_id = ?1 AND purchase_id = p.id
        UNION ALL SELECT 1000000 + key, value ->> 'net_minor' FROM json_each(d.details, '$.services'))),
      json(COALESCE(d.details -> 'line_claimed', d.details -> 'line_taxes', '[]'))) FROM purchases p WHERE id = t.document)
    WHEN 'expense' THEN json_array(d.details -> 'net_minor', d.details -> 'tax_minor')
    WHEN 'return' THEN (SELECT json_array(net, total_minor - net,
      (SELECT json_group_array(COALESCE(value -> 'taxed_minor', value -> 'line_total_minor')) FROM json_each(taxed)),
      (SELECT json_group_array(${CLAIMED}) FROM json_each(taxed)), content ->> 'direction') FROM (
      SELECT *, COALESCE(content -> '$.taxed', content -> '$.items') AS taxed,
        (SELECT SUM(value ->> 'line_total_minor') FROM json_each(content, '$.items')) AS net
      FROM server_documents WHERE id = t.document))
    ELSE (SELECT json_array(total_minor - (content ->> 'tax_minor'), content -> 'tax_minor',
      (SELECT json_group_array(value -> 'net_minor') FROM json_each(content, '$.lines')),
      (SELECT json_group_array(${CLAIMED}) FROM json_each(content, '$.lines')))
      FROM server_documents WHERE id = t.document) END AS figures
  FROM (${TAXED}) t LEFT JOIN server_document_details d ON d.id = t.document`;

/**
 * Tax that counts since this month in another return than that of its day, by account. Devices add up what was posted in the days
 * of a return, and would leave it out.
 */
export const readLateTax = ({ book, tenant, today }: LedgerCall) =>
  book.all(
    `SELECT t.counts_on, a.code, CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS net_minor
     FROM server_late_tax t CROSS JOIN journal_entries e ON e.id = t.entry_id CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
       JOIN accounts a ON a.id = l.account_id
     WHERE t.counts_on >= ?2 AND e.source_type NOT IN ${SETTLEMENTS} AND (l.account_id IN (${INPUT}) OR l.account_id IN (${OUTPUT}))
     GROUP BY t.counts_on, a.code`,
    [tenant.id, `${today.slice(0, 7)}-01`],
  );

/**
 * The tax of a period by its rates: what was charged on sales, less what suppliers charged and can be claimed back. The
 * documents say it; the tax accounts are asked whether they agree.
 */
export function readTaxReport(call: LedgerCall, { from, to }: Required<Days> & { from: string; to: string }) {
  needOrder({ from, to });
  const { book, tenant, today } = call;
  const money = moneyWriter(call);
  const documents = book
    .all(LINES, [tenant.id, from, to])
    .filter(isReported(call, from, to))
    .map(readDocument);
  const rates = ratesIn(call, from, to);
  const [output, input] = [true, false].map((isOutput) =>
    sideOf(
      documents.filter((document) => document.isOutput === isOutput),
      rates,
    ),
  ) as [Side, Side];
  const posted = postedTax(call, from, to);
  const accounts = outputAccounts(call, from, to);
  const differences = [posted.output - output.tax, posted.input - input.tax] as const;
  const tellSide = ({ rows, taxable, tax }: Side) => ({
    rates: rows.map((row) => ({ ...row, taxable: money(row.taxable), tax: money(row.tax) })),
    taxable: money(taxable),
    tax: money(tax),
  });
  return {
    from,
    to,
    currency: tenant.currency,
    tax_country: taxLocationOn(taxLocations(call), to < today ? to : today)?.country_code ?? null,
    output: tellSide(output),
    input: tellSide(input),
    net_tax: money(output.tax - input.tax),
    output_difference: money(differences[0]),
    input_difference: money(differences[1]),
    reconciled: differences.every((difference) => difference === 0n),
    ledger: {
      output_tax: money(posted.output),
      input_tax: money(posted.input),
      paid_and_adjusted: money(posted.settled),
    },
    ...(accounts.length > 1 && { output_accounts: accounts.map(({ name, tax }) => ({ name, tax: money(tax) })) }),
    withheld: withheldIn(call, from, to),
  };
}

/**
 * Tells which documents a report states: of the time before the registration none, not even what comes back of it. Tax that
 * was charged is owed.
 */
function isReported(call: LedgerCall, from: string, to: string): (row: SqlRow) => boolean {
  const history = taxLocations(call);
  const isOut = (day: string) => isUntaxed(taxLocationOn(history, day));
  const begins = history.flatMap(({ effective_from: day }) => (day > from && day <= to ? [day] : []));
  if ([from, ...begins].every(isOut)) return () => true;
  return ({ day, claimed, figures }) => !isOut(String(day)) || claimed !== 0 || readFigures(figures)[1] !== 0;
}

type Figures = readonly [
  net: number,
  tax: number,
  nets?: readonly number[],
  taxes?: readonly (number | null)[],
  direction?: string,
];

const readFigures = (figures: unknown) => JSON.parse(String(figures)) as Figures;

function readDocument(row: SqlRow): TaxedDocument {
  const [net, tax, nets = [], taxes = [], direction] = readFigures(row.figures);
  const isOutput = row.kind === 'sale' || row.kind === 'invoice' || direction === 'sales_return';
  const isReturn = row.kind === 'return';
  const sign = BigInt(Number(row.sign)) * (isReturn ? -1n : 1n);
  // What can't be claimed back is part of what the thing has cost.
  const claimed = BigInt(Number(row.claimed)) * sign;
  const whole = { net: BigInt(net ?? 0), tax: isOutput ? BigInt(tax ?? 0) : claimed };
  const codes: readonly TaxedLine[] = JSON.parse(String(row.codes ?? '[]'));
  // Goods at 0% are bought for the return, too; wages or a fee without tax are not.
  const isCounted = isOutput || claimed !== 0n || (!tax && (row.kind !== 'expense' || codes.length > 0));
  if (!isCounted) return { isOutput, parts: [] };
  const isClaimed = (at: number) => isOutput || taxes[at] !== null;
  const lines = nets.flatMap((one, at) => (isClaimed(at) ? { net: BigInt(one), tax: BigInt(taxes[at] ?? 0) } : []));
  // A tax on the whole document stands on no line, nor does one of which only a part can be claimed back.
  const areWhole = lines.length > 0 && sum(lines.map((line) => line.tax)) === whole.tax;
  const parts = areWhole ? lines : [whole];
  const named = codes.map(({ code, classification }) => classification ?? classOf(code));
  const [returned = [], sold = []] = JSON.parse(String(row.returned ?? '[]')) as (string | null)[][];
  // Earlier sales name each of their codes once.
  const isNamed = !isReturn || sold.length === named.length;
  const all = isReturn && isNamed ? returned.map((id) => named[sold.indexOf(id)]) : named;
  const classes = all.length === nets.length ? all.filter((_, at) => isClaimed(at)) : all;
  const untaxed = classes.find((one) => one !== 'taxable');
  const isByLine = areWhole && isNamed && classes.length === parts.length;
  return {
    isOutput,
    parts: parts.map((part, at) => {
      const own = isByLine ? classes[at] : untaxed;
      return {
        net: sign * part.net,
        tax: sign * part.tax,
        untaxedAs: part.tax === 0n && own !== 'taxable' ? own : undefined,
      };
    }),
  };
}

type TaxedLine = Pick<TaxSnapshot['lines'][number], 'code'> & Partial<TaxSnapshot['lines'][number]>;

interface Side {
  readonly rows: readonly {
    readonly rate: string;
    readonly rate_bps: string;
    readonly key: string;
    readonly classification?: string | undefined;
    readonly taxable: bigint;
    readonly tax: bigint;
    readonly documents: number;
  }[];
  readonly taxable: bigint;
  readonly tax: bigint;
}

/** What is no taxable supply; what is zero-rated is one. */
const NOT_TAXABLE: readonly unknown[] = ['exempt', 'outside_scope', 'not_registered', 'unconfigured'];

function sideOf(documents: readonly TaxedDocument[], rates: Rates): Side {
  const groups = new Map<
    string,
    { ppm: bigint; as: string | undefined; net: bigint; tax: bigint; from: Set<object> }
  >();
  for (const document of documents) {
    for (const part of document.parts) {
      const [ppm, as] = [rateOf(part, rates), part.untaxedAs];
      const key = [`${writeShortDecimal(ppm, 4)}%`, ...(as ? [as] : [])].join(' ');
      const group = groups.get(key) ?? { ppm, as, net: 0n, tax: 0n, from: new Set() };
      groups.set(key, group);
      group.net += part.net;
      group.tax += part.tax;
      group.from.add(document);
    }
  }
  const sorted = [...groups].sort(([a, one], [b, other]) => Number(other.ppm - one.ppm) || (a < b ? -1 : 1));
  return {
    rows: sorted.map(([key, { ppm, as: classification, net: taxable, tax, from }]) => ({
      rate: `${writeShortDecimal(ppm, 4)}%`,
      rate_bps: String(divRound(ppm, 100n)),
      key,
      ...(classification && { classification }),
      taxable,
      tax,
      documents: from.size,
    })),
    taxable: sum(sorted.flatMap(([, { as, net }]) => (NOT_TAXABLE.includes(as) ? [] : [net]))),
    tax: sum(sorted.map(([, { tax }]) => tax)),
  };
}

const MILLION = 1_000_000n;

/** What a line's share of the tax and its rounding can be off by. */
const NEARLY = 2n * MILLION;

/**
 * The rates by which tax may have been charged. For little money several would do: those that held in the period come first,
 * then those on papers from before it.
 */
type Rates = readonly (readonly bigint[])[];

function ratesIn(call: LedgerCall, from: string, to: string): Rates {
  const held = taxRates(call).filter(({ valid_from, valid_to }) => valid_from <= to && (!valid_to || valid_to >= from));
  return [held, everyTaxRate(call)].map((rates) => [...new Set(rates.map(({ rate_ppm }) => BigInt(rate_ppm)))]);
}

/**
 * The rate of a tax in parts per million: that of the business which gives it but for its rounding, or else what it comes to.
 */
function rateOf({ net, tax }: TaxedPart, rates: Rates): bigint {
  if (net === 0n || tax === 0n) return 0n;
  const offBy = (rate: bigint) => magnitude(net * rate - tax * MILLION);
  for (const some of rates) {
    const [best] = [...some].sort((one, other) => Number(offBy(one) - offBy(other)));
    if (best && offBy(best) <= NEARLY) return best;
  }
  return divRound(tax * 10_000n, net) * 100n;
}

/** What stands on the tax accounts for the period, without what the business brought into its book. */
function postedTax({ book, tenant }: LedgerCall, from: string, to: string) {
  const rows = book.all(
    `SELECT l.account_id IN (${INPUT}) AS is_input, t.kind IN ${SETTLEMENTS} AS is_settled,
       CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS debit
     FROM (${ENTRIES}) t JOIN journal_lines l ON l.journal_entry_id = t.id
     WHERE t.kind <> 'opening_balance' AND (l.account_id IN (${INPUT}) OR l.account_id IN (${OUTPUT}))
     GROUP BY 1, 2`,
    [tenant.id, from, to],
  );
  const debited = (fits: (row: (typeof rows)[number]) => boolean) =>
    sum(rows.filter(fits).map(({ debit }) => BigInt(String(debit))));
  return {
    output: -debited((row) => !row.is_input && !row.is_settled),
    input: debited((row) => row.is_input === 1 && !row.is_settled),
    settled: debited((row) => row.is_settled === 1),
  };
}

/** The accounts on which the tax on sales stands. That on services is owed to another authority than that on goods. */
const outputAccounts = ({ book, tenant }: LedgerCall, from: string, to: string) =>
  book
    .all(
      `SELECT a.code || ' · ' || a.name AS name, CAST(SUM(l.credit_minor - l.debit_minor) AS TEXT) AS tax
       FROM (${ENTRIES}) t JOIN journal_lines l ON l.journal_entry_id = t.id JOIN accounts a ON a.id = l.account_id
       WHERE t.kind <> 'opening_balance' AND t.kind NOT IN ${SETTLEMENTS} AND l.account_id IN (${OUTPUT})
       GROUP BY a.id HAVING SUM(l.credit_minor - l.debit_minor) <> 0 ORDER BY a.code`,
      [tenant.id, from, to],
    )
    .map(({ name, tax }) => ({ name: String(name), tax: BigInt(String(tax)) }));
