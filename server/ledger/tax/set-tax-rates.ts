import { insert } from '../../../packages/database/insert.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { refuse } from '../../http/refusal.ts';
import { liveAccount } from '../accounts/accounts.ts';
import { shift } from '../accounts/periods.ts';
import type { LedgerCall } from '../feed.ts';
import { wake } from '../sync/listeners.ts';
import { keepReplacedTaxes } from './held-taxes.ts';
import { taxLocations } from './tax-locations.ts';
import {
  checkLocation,
  checkRegistration,
  FOREVER,
  findTaxCode,
  isUntried,
  needTaxCode,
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

/** The rate that holds on these very terms already. One that was asked for without an end may have got that of what is planned. */
export function sameTaxRate(call: LedgerCall, { code, ppm, mode, from, to = null }: NewTaxRate): TaxRate | undefined {
  const ofCode = taxRates(call).filter(({ tax_code }) => tax_code === code);
  const until = to ?? untilPlanned(call, ofCode, from);
  return ofCode.find(
    (rate) =>
      Number(rate.rate_ppm) === ppm && rate.mode === mode && rate.valid_from === from && rate.valid_to === until,
  );
}

/** Sets what a code comes to from a day on. The rate that held until now ends the day before; what is planned stays. */
export function addTaxRate(call: LedgerCall, { code, ppm, mode, from, to: asked = null }: NewTaxRate): string {
  const { book, tenant } = call;
  const standard = STANDARD_CODES[code];
  if (standard && !findTaxCode(call, code)) saveTaxCode(call, { code, name: 'Standard rate', tax_type: standard });
  const taxCode = needTaxCode(call, code);
  if (asked !== null && asked < from) refuse(422, 'TAX_RATE_PERIOD', "A rate can't end before it starts.");
  const ofCode = taxRates(call).filter(({ tax_code }) => tax_code === code);
  checkLocation(call, from, asked ?? untilPlanned(call, [], from));
  if (ppm > 0 && taxCode.tax_type === 'sales') checkRegistration(call, from);

  const sameDay = ofCode.find(({ valid_from }) => valid_from === from);
  const taxed = sameDay && taxedBy(call, sameDay);
  if (taxed) {
    refuse(409, 'TAX_RATE_EXISTS', [
      '{number} was taxed by the {code} rate that starts on {date}. Take it back first, or choose another day.',
      { number: taxed, code, date: from },
    ]);
  }
  const others = ofCode.filter((other) => other !== sameDay);
  const planned = untilPlanned(call, others, from);
  const to = asked ?? planned;
  const open = others.find(
    ({ valid_from, valid_to }) => valid_from < from && (valid_to === null || (!asked && valid_to === planned)),
  );
  const overlapping = others.find(
    (other) => other !== open && other.valid_from <= (to ?? FOREVER) && (other.valid_to ?? FOREVER) >= from,
  );
  if (overlapping) {
    refuse(422, 'TAX_RATE_OVERLAP', [
      'This would overlap the {code} rate that starts on {date}.',
      { code, date: overlapping.valid_from },
    ]);
  }
  if (sameDay && !isUntried(sameDay)) keepReplacedTaxes(call);
  if (sameDay) dropTaxRate(call, sameDay);
  if (open) book.run('UPDATE tax_rates SET valid_to = ? WHERE id = ?', [shift(from, { days: -1 }), open.id]);
  const id = uuidv7();
  insert(book, 'tax_rates', {
    id,
    tenant_id: tenant.id,
    tax_code_id: taxCode.id ?? null,
    // The column of older releases, which counted in basis points.
    rate_bps: 0,
    rate_ppm: ppm,
    mode,
    valid_from: from,
    valid_to: to,
  });
  wake(tenant.id, 'tax');
  return id;
}

/** The last day before the next of these rates, or before the business moves; null where neither is planned. */
function untilPlanned(call: LedgerCall, rates: readonly TaxRate[], from: string): string | null {
  const moves = taxLocations(call).flatMap(({ effective_from: day }) => (day > call.today ? [day] : []));
  const [next] = [...moves, ...rates.map(({ valid_from }) => valid_from)].filter((day) => day > from).sort();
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

/** The number of a sale or an invoice in the books that bears tax by this rate. */
export function taxedBy({ book, tenant }: LedgerCall, rate: TaxRate): string | undefined {
  if (Number(rate.rate_ppm) === 0) return undefined;
  const row = book.get(
    `SELECT invoice_no AS number FROM sales s LEFT JOIN server_document_details d ON d.id = s.id
     WHERE tenant_id = ?1 AND sale_date BETWEEN ?2 AND ?3 AND status <> 'void' AND sync_state <> 'deleted' AND tax_minor > 0
       AND (d.details -> 'tax_snapshot' IS NULL
         OR ?4 IN (SELECT value ->> 'code' FROM json_each(d.details, '$.tax_snapshot.lines')))
     UNION ALL
     SELECT number FROM server_documents
     WHERE tenant_id = ?1 AND kind = 'invoice' AND document_date BETWEEN ?2 AND ?3 AND status NOT IN ('draft', 'void')
       AND ?4 IN (SELECT value ->> 'tax_code' FROM json_each(content, '$.lines') WHERE value ->> 'tax_minor' > 0)
     LIMIT 1`,
    [tenant.id, rate.valid_from, rate.valid_to ?? FOREVER, rate.tax_code],
  );
  return row && String(row.number);
}

/** What was sold under a code stays on the accounts of its type. */
function checkType(call: LedgerCall, code: string, known: string, type: NewTaxCode['tax_type']): void {
  const rates = taxRates(call).filter(({ tax_code }) => tax_code === code);
  const isStandard = STANDARD_CODES[code] === known && rates.length > 0;
  if (isStandard || rates.some((rate) => taxedBy(call, rate))) {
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
