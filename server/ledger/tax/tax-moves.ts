import { taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import { insert } from '../../../packages/database/insert.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import type { LedgerCall } from '../feed.ts';
import { needLatest } from '../versions.ts';
import { keepReplacedTaxes } from './held-taxes.ts';
import { addTaxRate, dropTaxRate, endTaxRates, taxedBy } from './set-tax-rates.ts';
import { REGISTRATIONS, type TaxLocation, taxLocations } from './tax-locations.ts';
import { type TaxRate, taxRates } from './tax-rates.ts';
import { endWithholdingRules } from './withholding-rules.ts';

/** Keeps what a new business said of its taxes at sign-up. */
export function startTaxes(call: LedgerCall): void {
  const { countryCode, subdivision, registrationStatus } = call.tenant;
  if (!countryCode) return;
  const location: TaxLocation = {
    country_code: countryCode,
    subdivision: subdivision ?? '',
    registration_status: REGISTRATIONS.find((status) => status === registrationStatus) ?? 'unconfigured',
    // The documents of the fiscal year that is under way are entered too, wherever it began.
    effective_from: `${Number(call.today.slice(0, 4)) - 1}-01-01`,
  };
  insert(call.book, 'server_tax_locations', { ...location, reason: null });
  setUntaxed(call, location);
}

/**
 * Moves the business. The rules of the old location end the day before; those of the new one are to be set up. What was to
 * change from that day on gives way, as long as nothing was taxed by it.
 */
export function moveTaxLocation(call: Call, { reason, revision, ...location }: TaxLocation & Revised) {
  const history = taxLocations(call);
  const [latest] = history;
  const { effective_from: from } = location;
  needLatest('the tax location', latest?.revision ?? 0, revision, 'TAX_LOCATION_STALE');
  // Who sets the rate first and the registration after it needn't set the rate again.
  const isSameTax = ({ valid_from }: TaxRate) => {
    const place = taxLocationOn(history, valid_from);
    return place?.country_code === location.country_code && [place, location].every(mayCharge);
  };
  const ended = taxRates(call).filter((rate) => rate.valid_from >= from && !isSameTax(rate));
  for (const rate of ended) {
    const number = taxedBy(call, rate);
    if (!number) continue;
    refuse(422, 'TAX_LOCATION_PERIOD', [
      '{number} was taxed by the {code} rule that starts on {date}. Take it back first, or choose a later day for the change.',
      { number, code: rate.tax_code, date: rate.valid_from },
    ]);
  }
  if (latest) keepReplacedTaxes(call);
  for (const rate of ended) dropTaxRate(call, rate);
  endTaxRates(call, shift(from, { days: -1 }));
  endWithholdingRules(call, from);
  // The new revision is one that nobody has seen yet.
  insert(call.book, 'server_tax_locations', { ...location, reason });
  call.book.run('DELETE FROM server_tax_locations WHERE effective_from > ?', [from]);
  setUntaxed(call, location);
  recordChange(call, {
    entity: 'tax_location',
    id: call.tenant.id,
    action: 'update',
    ...(latest && { before: told(latest) }),
    after: { ...told(location), reason },
  });
  return {
    replaced_from: history.findLast(({ effective_from }) => effective_from > from)?.effective_from ?? null,
    untaxed_sales: mayCharge(location) ? countUntaxed(call, from, history) : 0,
  };
}

const mayCharge = ({ registration_status }: TaxLocation) => registration_status !== 'not_registered';

/** What was sold since without tax by a business that wasn't registered then: the tax is owed all the same. */
const countUntaxed = ({ book, tenant }: Call, from: string, history: readonly TaxLocation[]): number =>
  book
    .all(
      `SELECT day, COUNT(*) AS count FROM (
         SELECT sale_date AS day FROM sales WHERE tenant_id = ?1 AND status <> 'void' AND sync_state <> 'deleted' AND tax_minor = 0
         UNION ALL SELECT document_date FROM server_documents WHERE tenant_id = ?1 AND kind = 'invoice'
           AND status NOT IN ('draft', 'void') AND content ->> 'tax_minor' = 0)
       WHERE day >= ?2 GROUP BY day`,
      [tenant.id, from],
    )
    .filter(({ day }) => taxLocationOn(history, String(day))?.registration_status === 'not_registered')
    .reduce((sum, { count }) => sum + Number(count), 0);

interface Revised {
  readonly reason: string;
  /** The latest one that the person saw; 0 when there was none. */
  readonly revision: number;
}

/** Who isn't registered charges nothing, and can sell at once. */
function setUntaxed(call: LedgerCall, { registration_status, effective_from: from }: TaxLocation): void {
  if (registration_status !== 'not_registered') return;
  for (const code of ['STD', 'STDP']) addTaxRate(call, { code, ppm: 0, mode: 'exclusive', from });
}

const told = ({ country_code, subdivision, registration_status, effective_from }: TaxLocation) => ({
  country_code,
  subdivision,
  registration_status,
  effective_from,
});
