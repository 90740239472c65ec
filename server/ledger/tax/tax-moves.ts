import { insert } from '../../../packages/database/insert.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import type { LedgerCall } from '../feed.ts';
import { needLatest } from '../versions.ts';
import { REGISTRATIONS, type TaxLocation, taxLocations } from './tax-locations.ts';
import { addTaxRate, dropTaxRate, endTaxRates, isUntried, taxRates } from './tax-rates.ts';
import { endWithholdingRules } from './withholding-rules.ts';

/** Keeps what a new business said of its taxes at sign-up. */
export function startTaxes(call: LedgerCall): void {
  const { countryCode, subdivision, registrationStatus } = call.tenant;
  if (!countryCode) return;
  keepLocation(call, {
    country_code: countryCode,
    subdivision: subdivision ?? '',
    registration_status: REGISTRATIONS.find((status) => status === registrationStatus) ?? 'unconfigured',
    // The documents of the fiscal year that is under way are entered too, wherever it began.
    effective_from: `${Number(call.today.slice(0, 4)) - 1}-01-01`,
  });
}

/** Moves the business. The rules of the old location end the day before; those of the new one are to be set up. */
export function moveTaxLocation(call: Call, { reason, revision, ...location }: TaxLocation & Revised): void {
  const [latest] = taxLocations(call);
  const { effective_from } = location;
  needLatest('the tax location', latest?.revision ?? 0, revision, 'TAX_LOCATION_STALE');
  if (latest && effective_from < latest.effective_from) {
    refuse(422, 'TAX_LOCATION_PERIOD', [
      'The last change applies from {date}. Choose that day or a later one.',
      { date: latest.effective_from },
    ]);
  }
  const later = taxRates(call).filter(({ valid_from }) => valid_from >= effective_from);
  const tried = later.find((rate) => !isUntried(rate));
  if (tried) {
    refuse(422, 'TAX_LOCATION_PERIOD', [
      'The {code} rule of the present location starts on {date}. Choose a later day for the change.',
      { code: tried.tax_code, date: tried.valid_from },
    ]);
  }
  // Who sets the rate first and the registration after it needn't set the rate again.
  const isSameTax = location.country_code === latest?.country_code && location.registration_status !== 'not_registered';
  if (!isSameTax) for (const rate of later) dropTaxRate(call, rate);
  endTaxRates(call, shift(effective_from, { days: -1 }));
  endWithholdingRules(call, effective_from);
  keepLocation(call, location, reason);
  recordChange(call, {
    entity: 'tax_location',
    id: call.tenant.id,
    action: 'update',
    ...(latest && { before: told(latest) }),
    after: { ...told(location), reason },
  });
}

interface Revised {
  readonly reason: string;
  /** The latest one that the person saw; 0 when there was none. */
  readonly revision: number;
}

function keepLocation(call: LedgerCall, location: TaxLocation, reason: string | null = null): void {
  insert(call.book, 'server_tax_locations', { ...location, reason });
  if (location.registration_status !== 'not_registered') return;
  // Who isn't registered charges nothing, and can sell at once.
  const nothing = { ppm: 0, mode: 'exclusive', from: location.effective_from } as const;
  for (const code of ['STD', 'STDP']) addTaxRate(call, { code, ...nothing });
}

const told = ({ country_code, subdivision, registration_status, effective_from }: TaxLocation) => ({
  country_code,
  subdivision,
  registration_status,
  effective_from,
});
