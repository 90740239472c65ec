import { taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import { divRound, magnitude, sum, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { type Days, needOrder } from '../statements/account-sums.ts';
import { POSTED_TAX_ACCOUNTS } from './tax-accounts.ts';
import { taxLocations } from './tax-locations.ts';
import { taxRates } from './tax-rates.ts';
import { withheldIn } from './withholding.ts';

/** What part of a document is taxed alike. A return takes it back, so both are below zero. */
interface TaxedPart {
  readonly net: bigint;
  readonly tax: bigint;
}

interface TaxedDocument {
  readonly isOutput: boolean;
  readonly parts: readonly TaxedPart[];
}

/** Tax that was paid to the state, and corrections by hand, are on no document. */
const SETTLEMENTS = "('manual', 'payment', 'recurring_journal', 'cashbook', 'cashbook_transfer')";
const DOCUMENTS = "('sale', 'invoice', 'purchase', 'bill', 'expense', 'return')";

const { input: INPUT, output: OUTPUT } = POSTED_TAX_ACCOUNTS;

/** The entries of a period, each with what first posted it: an entry that takes another back goes by that one. */
const ENTRIES = `
  SELECT e.id, COALESCE(o.source_type, e.source_type, 'manual') AS kind, COALESCE(o.source_id, e.source_id) AS document,
    iif(o.id IS NULL, 1, -1) AS sign
  FROM journal_entries e LEFT JOIN journal_entries o ON e.source_type = 'reversal' AND o.id = e.source_id
  WHERE e.tenant_id = ?1 AND e.entry_date BETWEEN ?2 AND ?3 AND e.state <> 'superseded'`;

/** The documents of a period, but for those that were taken back in it, with the tax that was posted to claim it back. */
const TAXED = `
  SELECT kind, document, SUM(sign) AS sign, SUM((SELECT COALESCE(SUM(debit_minor - credit_minor), 0) FROM journal_lines l
    WHERE l.journal_entry_id = t.id AND l.account_id IN (${INPUT}))) AS claimed
  FROM (${ENTRIES}) t WHERE kind IN ${DOCUMENTS} GROUP BY kind, document HAVING SUM(sign) <> 0`;

/** What a line's tax was worked out on, which is its price but for discounts on a whole order, and its tax, as [net, tax]. */
const LINES = `
  SELECT t.kind, t.sign, t.claimed, CASE t.kind
    WHEN 'sale' THEN (SELECT json_array(total_minor - tax_minor, tax_minor, json(COALESCE(d.details -> 'line_taxed', d.details -> 'line_nets', '[]')),
      json(COALESCE(d.details -> 'line_taxes', (SELECT json_group_array(tax ORDER BY line) FROM (
        SELECT line_no AS line, tax_minor AS tax FROM sale_items WHERE tenant_id = ?1 AND sale_id = s.id
        UNION ALL SELECT line_no, tax_minor FROM sale_service_items WHERE tenant_id = ?1 AND sale_id = s.id)))))
      FROM sales s WHERE s.id = t.document)
    WHEN 'purchase' THEN (SELECT json_array(total_minor - tax_minor, tax_minor,
      (SELECT json_group_array(net ORDER BY line) FROM (
        SELECT line_no AS line, line_total_minor AS net FROM purchase_items WHERE tenant_id = ?1 AND purchase_id = p.id
        UNION ALL SELECT 1000000 + key, value ->> 'net_minor' FROM json_each(d.details, '$.services'))),
      json(COALESCE(d.details -> 'line_taxes', '[]'))) FROM purchases p WHERE id = t.document)
    WHEN 'expense' THEN json_array(d.details -> 'net_minor', d.details -> 'tax_minor')
    WHEN 'return' THEN (SELECT json_array(net, total_minor - net,
      (SELECT json_group_array(COALESCE(value -> 'taxed_minor', value -> 'line_total_minor')) FROM json_each(content, '$.items')),
      (SELECT json_group_array(value -> 'tax_minor') FROM json_each(content, '$.items')), content ->> 'direction') FROM (
      SELECT *, (SELECT SUM(value ->> 'line_total_minor') FROM json_each(content, '$.items')) AS net
      FROM server_documents WHERE id = t.document))
    ELSE (SELECT json_array(total_minor - (content ->> 'tax_minor'), content -> 'tax_minor',
      (SELECT json_group_array(value -> 'net_minor') FROM json_each(content, '$.lines')),
      (SELECT json_group_array(iif(value ->> 'tax_minor' <> 0 AND value ->> 'claimed_minor' = 0, NULL,
        COALESCE(value ->> 'claimed_minor', value ->> 'tax_minor'))) FROM json_each(content, '$.lines')))
      FROM server_documents WHERE id = t.document) END AS figures
  FROM (${TAXED}) t LEFT JOIN server_document_details d ON d.id = t.document`;

/**
 * The tax of a period by its rates: what was charged on sales, less what suppliers charged and can be claimed back. The
 * documents say it; the tax accounts are asked whether they agree.
 */
export function readTaxReport(call: LedgerCall, { from, to }: Required<Days> & { from: string; to: string }) {
  needOrder({ from, to });
  const { book, tenant, today } = call;
  const money = moneyWriter(call);
  const documents = book.all(LINES, [tenant.id, from, to]).map(readDocument);
  const rates = [...new Set([0, ...taxRates(call).map(({ rate_ppm }) => Number(rate_ppm))])].map(BigInt);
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

type Figures = readonly [
  net: number,
  tax: number,
  nets?: readonly number[],
  taxes?: readonly (number | null)[],
  direction?: string,
];

function readDocument(row: Readonly<Record<string, unknown>>): TaxedDocument {
  const [net, tax, nets = [], taxes = [], direction] = JSON.parse(String(row.figures)) as Figures;
  const isOutput = row.kind === 'sale' || row.kind === 'invoice' || direction === 'sales_return';
  const isReturn = row.kind === 'return';
  const sign = BigInt(Number(row.sign)) * (isReturn ? -1n : 1n);
  // What can't be claimed back is part of what the thing has cost.
  const claimed = BigInt(Number(row.claimed)) * sign;
  const whole = { net: BigInt(net ?? 0), tax: isOutput ? BigInt(tax ?? 0) : claimed };
  // Goods at 0% are bought for the return, too; wages or a fee without tax are not.
  const isCounted = isOutput || claimed !== 0n || (!tax && row.kind !== 'expense');
  if (!isCounted) return { isOutput, parts: [] };
  const lines = nets.flatMap((one, at) =>
    taxes[at] === null && !isOutput ? [] : { net: BigInt(one), tax: BigInt(taxes[at] ?? 0) },
  );
  // A tax on the whole document stands on no line, nor does one of which only a part can be claimed back.
  const areWhole = lines.length > 0 && sum(lines.map((line) => line.tax)) === whole.tax;
  const parts = areWhole ? lines : [whole];
  return {
    isOutput,
    parts: parts.map((part) => ({ net: sign * part.net, tax: sign * part.tax })),
  };
}

interface Side {
  readonly rows: readonly {
    readonly rate: string;
    readonly rate_bps: string;
    readonly key: string;
    readonly taxable: bigint;
    readonly tax: bigint;
    readonly documents: number;
  }[];
  readonly taxable: bigint;
  readonly tax: bigint;
}

function sideOf(documents: readonly TaxedDocument[], rates: readonly bigint[]): Side {
  const groups = new Map<bigint, { taxable: bigint; tax: bigint; documents: Set<TaxedDocument> }>();
  for (const document of documents) {
    for (const part of document.parts) {
      const rate = rateOf(part, rates);
      const group = groups.get(rate) ?? { taxable: 0n, tax: 0n, documents: new Set() };
      groups.set(rate, group);
      group.taxable += part.net;
      group.tax += part.tax;
      group.documents.add(document);
    }
  }
  const sorted = [...groups].sort(([one], [other]) => Number(other - one));
  return {
    rows: sorted.map(([ppm, group]) => {
      const rate = `${writeShortDecimal(ppm, 4)}%`;
      return { rate, rate_bps: String(divRound(ppm, 100n)), key: rate, ...group, documents: group.documents.size };
    }),
    taxable: sum(sorted.map(([, { taxable }]) => taxable)),
    tax: sum(sorted.map(([, { tax }]) => tax)),
  };
}

const MILLION = 1_000_000n;

/** In parts per million: the rate of the business that gives this tax but for its rounding, or else what it comes to. */
function rateOf({ net, tax }: TaxedPart, rates: readonly bigint[]): bigint {
  if (net === 0n || tax === 0n) return 0n;
  const offBy = (rate: bigint) => magnitude(net * rate - tax * MILLION);
  const [best = 0n] = [...rates].sort((one, other) => Number(offBy(one) - offBy(other)));
  return offBy(best) <= MILLION ? best : divRound(tax * 10_000n, net) * 100n;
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

/** On which accounts the tax on sales stands. That on services is owed to another authority than that on goods. */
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
