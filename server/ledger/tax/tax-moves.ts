import { isDeepStrictEqual } from 'node:util';
import { isUntaxed, taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import { insert } from '../../../packages/database/insert.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { shift } from '../accounts/periods.ts';
import type { LedgerCall } from '../feed.ts';
import { wake } from '../sync/listeners.ts';
import { needLatest } from '../versions.ts';
import { type HeldTaxes, keepReplacedTaxes, presentTaxes, replacedTaxes } from './held-taxes.ts';
import {
  addTaxRate,
  declaredRates,
  dropTaxRate,
  endTaxRates,
  layOutAnew,
  STANDARD_CODES,
  taxedBy,
} from './set-tax-rates.ts';
import { REGISTRATIONS, type TaxLocation, taxLocations } from './tax-locations.ts';
import { FOREVER, reviewedRates, type TaxRate, taxRates } from './tax-rates.ts';
import { endWithholdingRules, resumeWithholdingRules } from './withholding-rules.ts';

/**
 * Gives businesses a rate of 0 that hadn't confirmed their registration in an earlier release: they had none, and couldn't
 * sell.
 */
export const untaxedMigration: Migration = {
  id: '2026-12-30 untaxed until confirmed',
  run(file) {
    const place = file.get('SELECT * FROM server_tax_locations ORDER BY revision DESC LIMIT 1');
    const tenantId = file.get('SELECT tenant_id FROM accounts LIMIT 1')?.tenant_id;
    if (!tenantId || place?.registration_status !== 'unconfigured') return;
    for (const [code, type] of Object.entries(STANDARD_CODES)) {
      const isCode = 'tenant_id = ? AND code = ?';
      const known = file.get(`SELECT id FROM tax_codes WHERE ${isCode}`, [tenantId, code]);
      const tax_code_id = known?.id ?? uuidv7();
      if (!known) {
        const row = {
          id: tax_code_id,
          code,
          name: 'Standard rate',
          tax_type: type,
          recoverable: Number(type === 'purchase'),
        };
        insert(file, 'tax_codes', { ...row, tenant_id: tenantId });
      }
      const isRated = 'tax_code_id = ? AND COALESCE(valid_to, ?) >= ?';
      const from = String(place.effective_from);
      if (file.get(`SELECT 1 FROM tax_rates WHERE ${isRated}`, [tax_code_id, FOREVER, from])) continue;
      const rate = { id: uuidv7(), tenant_id: tenantId, tax_code_id, rate_bps: 0, rate_ppm: 0, mode: 'exclusive' };
      insert(file, 'tax_rates', { ...rate, valid_from: from, valid_to: null });
    }
  },
};

const LONG_AGO = '2000-01-01';

/** Businesses that signed up as not registered have never been: this holds for purchases of all days before the sign-up, too. */
export const neverRegisteredMigration: Migration = {
  id: '2026-12-31 never registered',
  run(file) {
    const first = file.get('SELECT * FROM server_tax_locations ORDER BY effective_from, revision LIMIT 1');
    if (!first || first.reason !== null || first.registration_status === 'registered') return;
    const from = String(first.effective_from);
    // Who registered from that very day on has rates of 0 from there that belong to the registration.
    const isReplaced = file.get('SELECT 1 FROM server_tax_locations WHERE effective_from = ? AND revision <> ?', [
      from,
      first.revision as number,
    ]);
    if (from <= LONG_AGO || isReplaced) return;
    file.run('UPDATE server_tax_locations SET effective_from = ? WHERE revision = ?', [
      LONG_AGO,
      first.revision as number,
    ]);
    file.run('UPDATE tax_rates SET valid_from = ? WHERE valid_from = ? AND rate_ppm = 0', [LONG_AGO, from]);
  },
};

/** Keeps what a new business said of its taxes at sign-up. */
export function startTaxes(call: LedgerCall): void {
  const { countryCode, subdivision, registrationStatus } = call.tenant;
  if (!countryCode) return;
  const location: TaxLocation = {
    country_code: countryCode,
    subdivision: subdivision ?? '',
    registration_status: REGISTRATIONS.find((status) => status === registrationStatus) ?? 'unconfigured',
    // A registered business may enter documents of its whole fiscal year, which can have begun last year. Who isn't registered
    // has never been.
    effective_from: registrationStatus === 'registered' ? `${Number(call.today.slice(0, 4)) - 1}-01-01` : LONG_AGO,
  };
  insert(call.book, 'server_tax_locations', { ...location, reason: null });
  setUntaxed(call, location);
}

/** The rate that a registered owner named at sign-up, who answers for it: without one the first sale would be refused. */
export function startCharging(call: LedgerCall, ppm: number): void {
  const from = taxLocations(call)[0]?.effective_from;
  if (!from) return;
  const id = addTaxRate(call, { code: 'STD', ppm, mode: 'exclusive', from });
  const digest = reviewedRates(call).find(({ rate }) => rate.id === id)?.digest ?? '';
  insert(call.book, 'server_tax_reviews', {
    id: uuidv7(),
    rate_id: id,
    revision: 1,
    digest,
    reviewed_at: call.now.toISOString(),
    source_type: 'internal',
    source_reference: 'Sign-up',
    review_note: 'The owner named this rate at sign-up.',
  });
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
  const before = taxLocationOn(history, shift(from, { days: -1 }));
  const stays = latest && before && latest !== before && isSamePlace(before, location);
  // Who sets the rate first and the registration after it needn't set the rate again. What was set up for a move goes with it.
  const isSameTax = ({ valid_from }: TaxRate) => {
    const place = taxLocationOn(history, valid_from);
    if (stays && place?.effective_from === valid_from) return false;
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
  if (stays) {
    stayAt(call, before, { from, revision: latest.revision + 1 });
  } else {
    endTaxRates(call, shift(from, { days: -1 }));
    endWithholdingRules(call, from);
    // Goes in before the later ones are deleted: it would get the number of one of them, which pages may have seen.
    insert(call.book, 'server_tax_locations', { ...location, reason });
    call.book.run('DELETE FROM server_tax_locations WHERE effective_from > ?', [from]);
    setUntaxed(call, location);
  }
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

const isSamePlace = (one: TaxLocation, other: TaxLocation) =>
  one.country_code === other.country_code &&
  one.subdivision === other.subdivision &&
  one.registration_status === other.registration_status;

/** The move of a day was a mistake: what held until then goes on, as if nobody had declared it. */
function stayAt(
  call: LedgerCall,
  { revision: known }: { readonly revision: number },
  { from, revision }: { readonly from: string; readonly revision: number },
): void {
  const { book, tenant } = call;
  const replaced = replacedTaxes(call);
  const at = replaced.findIndex(({ locations }) => locations.every(({ effective_from: day }) => day < from));
  const before = replaced[at] ?? presentTaxes(call);
  const has = ({ rates }: HeldTaxes, id: string) => rates.some((rate) => rate.id === id);
  // What is gone though the business stayed where it was, somebody has withdrawn.
  const isWithdrawn = (id: string) =>
    replaced.slice(0, at).some((taxes, place) => {
      const next = replaced[place - 1];
      return next && has(taxes, id) && !has(next, id) && isDeepStrictEqual(taxes.locations, next.locations);
    });
  const present = presentTaxes(call);
  const codes = [...new Set([...before.rates, ...present.rates].map(({ tax_code }) => tax_code))];
  const ended = codes
    .flatMap((code) => declaredRates(call, code, before))
    .filter(({ rate }) => !has(present, rate.id) && !isWithdrawn(rate.id));
  layOutAnew(call, codes, () => {
    book.run('DELETE FROM server_tax_locations WHERE effective_from >= ?', [from]);
    book.run('UPDATE server_tax_locations SET revision = ? WHERE revision = ?', [revision, known]);
    for (const { rate, to: valid_to } of ended) {
      const { id, tax_code_id, rate_ppm, mode, valid_from } = rate;
      const terms = { tax_code_id, rate_bps: 0, rate_ppm: Number(rate_ppm), mode, valid_from, valid_to };
      insert(book, 'tax_rates', { id, tenant_id: tenant.id, ...terms });
    }
  });
  resumeWithholdingRules(
    call,
    present.locations.flatMap(({ effective_from: day }) => (day >= from ? [day] : [])),
  );
  wake(tenant.id, 'tax');
}

const mayCharge = (location: TaxLocation) => !isUntaxed(location);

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
    .filter(({ day }) => isUntaxed(taxLocationOn(history, String(day))))
    .reduce((sum, { count }) => sum + Number(count), 0);

interface Revised {
  readonly reason: string;
  /** The latest one that the person saw; 0 when there was none. */
  readonly revision: number;
}

/** Gives a business that isn't registered a rate of 0, so that it can sell at once. */
function setUntaxed(call: LedgerCall, location: TaxLocation): void {
  if (mayCharge(location)) return;
  for (const code of ['STD', 'STDP'])
    addTaxRate(call, { code, ppm: 0, mode: 'exclusive', from: location.effective_from });
}

const told = ({ country_code, subdivision, registration_status, effective_from }: TaxLocation) => ({
  country_code,
  subdivision,
  registration_status,
  effective_from,
});
