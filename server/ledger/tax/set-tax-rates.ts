import { coversDay, taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow, SqlValue } from '../../../packages/database/sqlite-like.ts';
import { magnitude } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { type HeldTerms, heldOn } from '../../../public/shared/held-terms.ts';
import { refuse } from '../../http/refusal.ts';
import { liveAccount } from '../accounts/accounts.ts';
import { shift } from '../accounts/periods.ts';
import type { LedgerCall } from '../feed.ts';
import { namedEnd, nameEnd } from '../named-ends.ts';
import { soldLines } from '../sales/returnable.ts';
import { wake } from '../sync/listeners.ts';
import { keepReplacedTaxes, presentTaxes } from './held-taxes.ts';
import { taxLocations } from './tax-locations.ts';
import {
  checkLocation,
  checkRegistration,
  everyTaxRate,
  FOREVER,
  findTaxCode,
  isUntried,
  needTaxCode,
  originOf,
  type TaxRate,
  taxRates,
  tellTaxCode,
} from './tax-rates.ts';

export const TAX_TYPES = ['sales', 'purchase', 'withholding', 'other'] as const;

export interface NewTaxCode {
  readonly code: string;
  readonly name: string;
  readonly tax_type: (typeof TAX_TYPES)[number];
  /** Whether what suppliers charge can be claimed back; it can when absent. */
  readonly recoverable?: boolean | undefined;
  readonly payable_account_id?: string | null | undefined;
  readonly receivable_account_id?: string | null | undefined;
}

/** Adds a code, or changes the one that has its name. */
export function saveTaxCode(call: LedgerCall, terms: NewTaxCode) {
  const { book, tenant } = call;
  const {
    code,
    name,
    tax_type,
    recoverable = tax_type === 'purchase',
    payable_account_id,
    receivable_account_id,
  } = terms;
  const known = findTaxCode(call, code);
  if (known && known.tax_type !== tax_type) checkType(call, code, String(known.tax_type), tax_type);
  checkHead(call, payable_account_id, 'Liability');
  checkHead(call, receivable_account_id, 'Asset');
  const row = {
    name: name.trim() || code,
    tax_type,
    recoverable: recoverable ? 1 : 0,
    payable_account_id: payable_account_id ?? null,
    receivable_account_id: receivable_account_id ?? null,
  };
  if (known) {
    book.run(
      `UPDATE tax_codes SET ${Object.keys(row)
        .map((column) => `${column} = ?`)
        .join(', ')} WHERE id = ?`,
      [...Object.values(row), known.id ?? null],
    );
  } else {
    insert(book, 'tax_codes', { id: uuidv7(), tenant_id: tenant.id, code, ...row });
  }
  wake(tenant.id, 'tax');
  return { before: known && tellTaxCode(known), after: tellTaxCode(findTaxCode(call, code) ?? {}) };
}

/**
 * The tax codes that come with their first rate. Purchases that name no code are taxed under STD, so without a rate it would
 * stop them all.
 */
export const STANDARD_CODES: Readonly<Record<string, NewTaxCode['tax_type']>> = { STD: 'sales', STDP: 'purchase' };

export interface NewTaxRate {
  readonly code: string;
  readonly ppm: number;
  readonly mode: 'exclusive' | 'inclusive';
  readonly from: string;
  /** The last day; open without it. */
  readonly to?: string | null | undefined;
}

/** The rate that says so already, for this day and until the same one. */
export function sameTaxRate(call: LedgerCall, { code, ppm, mode, from, to = null }: NewTaxRate): TaxRate | undefined {
  const held = heldFrom(call, declaredRates(call, code), from);
  if (!held || !saysSame(held.rate, { ppm, mode }) || held.to !== to) return undefined;
  return ratesOf(call, code).find((rate) => coversDay(rate, from));
}

const ratesOf = (call: LedgerCall, code: string) => taxRates(call).filter(({ tax_code }) => tax_code === code);

const saysSame = (rate: TaxRate, { ppm, mode }: Pick<NewTaxRate, 'ppm' | 'mode'>): boolean =>
  Number(rate.rate_ppm) === ppm && rate.mode === mode;

/** A rate as somebody has declared it. It may cover days on which a later one holds. */
interface DeclaredRate extends HeldTerms {
  readonly rate: TaxRate;
}

/** By the taxes of now, or by those of before. */
export function declaredRates(call: LedgerCall, code: string, taxes = presentTaxes(call)): DeclaredRate[] {
  const rates = taxes.rates.filter(({ tax_code }) => tax_code === code);
  const moves = taxes.locations.map(({ effective_from }) => effective_from);
  // One that ends where something else begins has no end of its own, unless somebody named it.
  const cuts = [...moves, ...rates.map(({ valid_from }) => valid_from)].map((day) => shift(day, { days: -1 }));
  return rates
    .filter(({ id }) => originOf(call, id) === id)
    .map((rate) => {
      const { id, valid_from: from, valid_to } = rate;
      return { rate, from, to: namedEnd(call, id) ?? (valid_to && cuts.includes(valid_to) ? null : valid_to) };
    });
}

/** What holds on a day. The rates of one location end where the business moves to the next. */
function heldFrom(call: LedgerCall, declared: readonly DeclaredRate[], day: string): DeclaredRate | undefined {
  const history = taxLocations(call);
  const place = taxLocationOn(history, day);
  return heldOn(
    declared.filter(({ from }) => taxLocationOn(history, from) === place),
    day,
  );
}

/**
 * Sets what a code comes to from a day on, until a last one if it is named: then what held before holds again. One that begins on
 * the same day was a mistake. Where the rate before says what is asked for, that one goes on, with its review.
 */
export function addTaxRate(call: LedgerCall, { code, ppm, mode, from, to = null }: NewTaxRate): string {
  const { book, tenant } = call;
  const standard = STANDARD_CODES[code];
  if (standard && !findTaxCode(call, code)) saveTaxCode(call, { code, name: 'Standard rate', tax_type: standard });
  const taxCode = needTaxCode(call, code);
  if (to !== null && to < from) refuse(422, 'TAX_RATE_PERIOD', "A rate can't end before it starts.");
  checkLocation(call, from, to ?? untilMoved(call, from));
  if (ppm > 0 && taxCode.tax_type === 'sales') checkRegistration(call, from);

  const sameDay = declaredRates(call, code).find((one) => one.from === from)?.rate;
  if (sameDay) withdrawTaxRate(call, sameDay);
  const declared = declaredRates(call, code);
  const overlapping = declared.find((one) =>
    one.from < from ? one.to !== null && one.to >= from && !(to && to < one.to) : to !== null && one.from <= to,
  );
  if (overlapping) {
    refuse(422, 'TAX_RATE_OVERLAP', [
      'This would overlap the {code} rate that starts on {date}. Choose other days, or withdraw that rate first.',
      { code, date: overlapping.from },
    ]);
  }
  const held = heldFrom(call, declared, from)?.rate;
  const goesOn = held && saysSame(held, { ppm, mode }) ? held : undefined;
  const id = goesOn?.id ?? insertRate(call, { tax_code_id: taxCode.id ?? null, ppm, mode, from });
  book.run('UPDATE tax_rates SET valid_to = ? WHERE id = ?', [to, id]);
  nameEnd(call, id, to);
  layOutRates(call, code);
  // One tap sets the standard rate for sales (STD) and purchases (STDP). Whoever takes it back means both.
  const twin = goesOn && code === 'STD' && ratesOf(call, 'STDP').find(({ valid_from }) => valid_from === from);
  if (twin && isUntried(twin) && twin.rate_ppm === sameDay?.rate_ppm) withdrawTaxRate(call, twin);
  wake(tenant.id, 'tax');
  return id;
}

function insertRate(
  { book, tenant }: LedgerCall,
  { tax_code_id, ppm, mode, from }: Omit<NewTaxRate, 'code'> & { readonly tax_code_id: SqlValue },
): string {
  const id = uuidv7();
  // `rate_bps` is the column of older releases, which counted in basis points.
  const terms = { rate_bps: 0, rate_ppm: ppm, mode, valid_from: from, valid_to: null };
  insert(book, 'tax_rates', { id, tenant_id: tenant.id, tax_code_id, ...terms });
  return id;
}

/** Gives each declared rate the days on which it holds. What holds again after another one gets rows of its own for that. */
function layOutRates(call: LedgerCall, code: string): void {
  const { book } = call;
  const declared = declaredRates(call, code);
  const begins = declared.flatMap(({ from, to }) => (to ? [from, shift(to, { days: 1 })] : [from]));
  const days = [...new Set([...begins, ...taxLocations(call).map(({ effective_from }) => effective_from)])].sort();
  const resumed = ratesOf(call, code).filter(({ id }) => originOf(call, id) !== id);
  for (const { id } of resumed) book.run('DELETE FROM tax_rates WHERE id = ?', [id]);
  let last: { id: string; of: string } | undefined;
  for (const [at, day] of days.entries()) {
    const held = heldFrom(call, declared, day);
    const next = days[at + 1];
    const until = next ? shift(next, { days: -1 }) : null;
    if (held && held.rate.id !== last?.of) {
      const { id: of, tax_code_id, rate_ppm, mode } = held.rate;
      const isFirst = held.from === day;
      const id = isFirst ? of : insertRate(call, { tax_code_id, ppm: Number(rate_ppm), mode, from: day });
      if (!isFirst) insert(book, 'server_resumed_rates', { id, of_id: of });
      last = { id, of };
    }
    if (!held) last = undefined;
    else book.run('UPDATE tax_rates SET valid_to = ? WHERE id = ?', [until, last?.id ?? null]);
  }
}

/** Takes back a rate by which nothing was taxed. The one before it holds again, unless the business has moved since. */
export function withdrawTaxRate(call: LedgerCall, rate: TaxRate): void {
  const { tax_code: code, id } = rate;
  for (const one of ratesOf(call, code)) if (originOf(call, one.id) === id) needUnused(rate, taxedBy(call, one));
  keepReplacedTaxes(call);
  layOutAnew(call, [code], () => dropTaxRate(call, rate));
  wake(call.tenant.id, 'tax');
}

/** Takes a rate or a move away, and gives the other rates the days on which they hold without it. */
export function layOutAnew(call: LedgerCall, codes: readonly string[], take: () => void): void {
  const declared = codes.flatMap((code) => declaredRates(call, code));
  take();
  // Without it, none of them would seem to end where it began.
  for (const one of declared) call.book.run('UPDATE tax_rates SET valid_to = ? WHERE id = ?', [one.to, one.rate.id]);
  for (const code of codes) layOutRates(call, code);
}

/** Refuses to withdraw what holds again by itself: another rate can take its place. */
export function needDeclared(call: LedgerCall, { id, tax_code: code, valid_from: date }: TaxRate): void {
  if (originOf(call, id) === id) return;
  refuse(409, 'TAX_RATE_RESUMED', [
    'From {date} the former {code} rate holds again. Set another one from that day instead.',
    { code, date },
  ]);
}

function needUnused({ tax_code: code, valid_from: date }: TaxRate, number: string | undefined): void {
  if (!number) return;
  refuse(409, 'TAX_RATE_EXISTS', [
    '{number} was taxed by the {code} rate that starts on {date}. Take it back first, or choose another day.',
    { number, code, date },
  ]);
}

/** Refuses to let a rate for purchases go that one bears. Another one for the same day may take its place all the same. */
export function needNothingBought(call: LedgerCall, rate: TaxRate): void {
  if (findTaxCode(call, rate.tax_code)?.tax_type !== 'purchase') return;
  const isByRate = nearestTo(rate, everyTaxRate(call));
  const bought = call.book.all(
    `SELECT bill_no AS number, total_minor - tax_minor AS net, tax_minor AS tax FROM purchases
     WHERE tenant_id = ?1 AND purchase_date BETWEEN ?2 AND ?3 AND status <> 'void' AND sync_state <> 'deleted'
     UNION ALL SELECT expense_no, details ->> 'net_minor', details ->> 'tax_minor'
     FROM expenses e JOIN server_document_details d ON d.id = e.id
     WHERE tenant_id = ?1 AND expense_date BETWEEN ?2 AND ?3 AND sync_state <> 'deleted'
     UNION ALL SELECT number, value ->> 'net_minor', value ->> 'tax_minor' FROM server_documents, json_each(content, '$.lines')
     WHERE tenant_id = ?1 AND kind = 'bill' AND document_date BETWEEN ?2 AND ?3 AND status NOT IN ('draft', 'void')
       AND value ->> 'tax_code' = ?4`,
    [call.tenant.id, rate.valid_from, rate.valid_to ?? FOREVER, rate.tax_code],
  );
  const found = bought.find(({ net, tax }) => isByRate({ net: BigInt(Number(net)), tax: BigInt(Number(tax)) }));
  needUnused(rate, found && String(found.number));
}

/** The last day before the business moves; null where that isn't planned. */
function untilMoved(call: LedgerCall, from: string): string | null {
  const moves = taxLocations(call).map(({ effective_from }) => effective_from);
  const [next] = moves.filter((day) => day > call.today && day > from).sort();
  return next ? shift(next, { days: -1 }) : null;
}

/** Ends every rate that has begun by this day and would go on after it. */
export function endTaxRates({ book, tenant }: LedgerCall, lastDay: string): void {
  book.run(
    'UPDATE tax_rates SET valid_to = ?2 WHERE tenant_id = ?1 AND valid_from <= ?2 AND COALESCE(valid_to, ?3) > ?2',
    [tenant.id, lastDay, FOREVER],
  );
  wake(tenant.id, 'tax');
}

export const dropTaxRate = ({ book }: LedgerCall, { id }: TaxRate): void =>
  void book.run('DELETE FROM tax_rates WHERE id = ?', [id]);

/**
 * The number of a sale or an invoice in the books that was taxed by this very rate. A till that hadn't heard of it went on with
 * another one.
 */
export function taxedBy(call: LedgerCall, rate: TaxRate): string | undefined {
  const isByRate = nearestTo(
    rate,
    everyTaxRate(call).filter(({ tax_code }) => tax_code === rate.tax_code),
  );
  return taxedUnder(call, rate).find((document) => taxedLines(call, document).some(isByRate))?.number as string;
}

/** Tells whether a tax comes closer to one rate than to others. */
function nearestTo(rate: TaxRate, others: readonly TaxRate[]) {
  const offBy = ({ rate_ppm }: TaxRate, { net, tax }: Taxed) => magnitude(net * BigInt(rate_ppm) - tax * 1_000_000n);
  return (line: Taxed) => line.tax > 0n && others.every((one) => offBy(rate, line) <= offBy(one, line));
}

interface Taxed {
  readonly net: bigint;
  readonly tax: bigint;
}

const taxedLines = (call: LedgerCall, document: SqlRow): Taxed[] =>
  document.lines === null
    ? soldLines(call, document).map((line) => ({ net: line.taxedMinor ?? line.netMinor, tax: line.taxMinor }))
    : JSON.parse(String(document.lines)).map(([net, tax]: [number, number]) => ({
        net: BigInt(net),
        tax: BigInt(tax),
      }));

/** The sales and invoices of the rate's days that bear tax under its code. */
const taxedUnder = ({ book, tenant }: LedgerCall, rate: TaxRate): SqlRow[] =>
  Number(rate.rate_ppm) === 0
    ? []
    : book.all(
        `SELECT invoice_no AS number, s.id, discount_minor, tax_minor, total_minor, NULL AS lines
         FROM sales s LEFT JOIN server_document_details d ON d.id = s.id
         WHERE tenant_id = ?1 AND sale_date BETWEEN ?2 AND ?3 AND status <> 'void' AND sync_state <> 'deleted' AND tax_minor > 0
           AND (d.details -> 'tax_snapshot' IS NULL
             OR ?4 IN (SELECT value ->> 'code' FROM json_each(d.details, '$.tax_snapshot.lines')))
         UNION ALL
         SELECT number, id, 0, 0, 0, (SELECT json_group_array(json_array(value -> 'net_minor', value -> 'tax_minor'))
           FROM json_each(content, '$.lines') WHERE value ->> 'tax_code' = ?4)
         FROM server_documents
         WHERE tenant_id = ?1 AND kind = 'invoice' AND document_date BETWEEN ?2 AND ?3 AND status NOT IN ('draft', 'void')
           AND ?4 IN (SELECT value ->> 'tax_code' FROM json_each(content, '$.lines') WHERE value ->> 'tax_minor' > 0)`,
        [tenant.id, rate.valid_from, rate.valid_to ?? FOREVER, rate.tax_code],
      );

/** What was sold under a code stays on the accounts of its type. */
function checkType(call: LedgerCall, code: string, known: string, type: NewTaxCode['tax_type']): void {
  const rates = taxRates(call).filter(({ tax_code }) => tax_code === code);
  const isStandard = STANDARD_CODES[code] === known && rates.length > 0;
  if (isStandard || rates.some((rate) => taxedUnder(call, rate).length > 0)) {
    refuse(409, 'TAX_CODE_IN_USE', ['{code} has rates for {type} tax. Choose another code.', { code, type: [known] }]);
  }
  if (type !== 'sales') return;
  for (const { rate_ppm, valid_from } of rates) if (Number(rate_ppm) > 0) checkRegistration(call, valid_from);
}

function checkHead(call: LedgerCall, id: string | null | undefined, type: string): void {
  if (!id) return;
  const { name, type: own } = liveAccount(call, id);
  if (own !== type)
    refuse(422, 'TAX_ACCOUNT_TYPE', [
      '{name} is no {type} account.',
      { name: String(name), type: [type.toLowerCase()] },
    ]);
}
