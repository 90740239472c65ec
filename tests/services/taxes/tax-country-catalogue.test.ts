/*
 * Checks the catalogue that gives each country its tax rules, and the helpers that fit those rules
 * to a province, a typed rate and a date. A country's plan is built first; for Pakistan the region
 * then decides the rule for services, and a rule without a usable rate carries a sentence in its
 * blocked field. Rates are kept as text, both as a percentage and in parts per million.
 */
import { expect, test } from 'vitest';
import {
  countryTaxPlan,
  countryUsesWithholding,
  locationOn,
  matchRegion,
  percentPpm,
  provincialRule,
  TAX_COUNTRY_CATALOGUE,
  type TaxPlanChoice,
  taxReturnTitle,
} from '../../../public/services/taxes/tax-country-catalogue.ts';

test('a percentage is exact or it is none', () => {
  // One percent is 10,000 parts, so 17.5 becomes 175000.
  expect([' 16 ', '17.5', '100', '0'].map(percentPpm)).toEqual(['160000', '175000', '1000000', '0']);
  // Four decimals are the finest step: 1.23456 would be 12345.6 parts, and nothing is rounded.
  // Empty text is null, not 0, so a rate left blank can't pass for a zero rate.
  for (const text of ['100.0001', '18.', '', null, 'region', '1.23456', '-1']) expect(percentPpm(text)).toBeNull();
});

const ratesOf = (country: string) =>
  countryTaxPlan(country)
    .rules.map(({ code, rate_ppm }) => `${code} ${rate_ppm}`)
    .join(', ');

test('each country has its own rules, and every rate in them can be read', () => {
  // The services rate is null because no province was chosen. Kuwait and Qatar are listed without
  // rules, which differs from a country that isn't listed.
  expect(Object.keys(TAX_COUNTRY_CATALOGUE).map((country) => `${country}: ${ratesOf(country)}`)).toEqual([
    'PK: STD 180000, STDP 180000, SVC null, ZERO 0, EXEMPT 0',
    'AE: STD 50000, STDP 50000, ZERO 0, EXEMPT 0',
    'SA: STD 150000, STDP 150000, ZERO 0, EXEMPT 0',
    'BH: STD 100000, STDP 100000, ZERO 0, EXEMPT 0',
    'OM: STD 50000, STDP 50000, ZERO 0, EXEMPT 0',
    'GB: STD 200000, STDP 200000, ZERO 0, EXEMPT 0',
    'KW: ',
    'QA: ',
  ]);
  expect(countryTaxPlan('AE').rules[2]).toMatchObject({
    authority: 'Federal Tax Authority (FTA)',
    reference: 'Zero-rated supplies under the VAT law named above',
  });
  expect(countryTaxPlan('KW')).toMatchObject({ supported: true, none: expect.stringMatching(/^Kuwait has not/) });
  expect(countryTaxPlan('FR')).toEqual({ country: 'FR', supported: false, rules: [] });
});

test('the province sets the tax on services', () => {
  // The typed 99 is there to be ignored: Sindh keeps its own 15, and without a province the rule
  // stays blocked.
  const services = (region?: string) =>
    countryTaxPlan('PK', { region, services_rate_percent: '99' }).rules.find(({ code }) => code === 'SVC');
  expect(services()).toMatchObject({ rate_ppm: null, blocked: 'Choose the province for sales tax on services.' });
  expect(services('sindh')).toMatchObject({
    name: 'Sales tax on services (Sindh)',
    rate_percent: '15',
    rate_ppm: '150000',
    payable_account: { code: '2105', name: 'Sales tax on services payable (SRB)' },
    reference: expect.stringMatching(/^Sindh Sales Tax/),
    blocked: null,
  });
  expect(services('islamabad')?.payable_account?.name).toBe(
    'Sales tax on services payable (Federal Board of Revenue (FBR), Islamabad Capital Territory)',
  );
});

// Serving meals puts the provincial services rate in place of the standard one, so the rule is
// blocked until a province is known. Outside Pakistan, as the Emirates show, the standard rule
// stays as it was.
test('a restaurant sells its dishes under the tax on services, at the tables and at the till', () => {
  const standard = (choice: TaxPlanChoice, country = 'PK') =>
    countryTaxPlan(country, { ...choice, servesMeals: true }).rules.find(({ code }) => code === 'STD');
  expect(standard({ region: 'punjab' })).toMatchObject({ name: 'Sales tax on meals (Punjab)', rate_ppm: '160000' });
  expect(standard({})).toMatchObject({ rate_ppm: null, blocked: 'Choose the province for sales tax on services.' });
  expect(standard({}, 'AE')).toMatchObject({ name: 'VAT standard rate', rate_ppm: '50000' });
});

test.each([
  ['15.5', '155000', null],
  [' ', null, 'Enter the Punjab services rate from Punjab Revenue Authority (PRA); it is not pre-filled.'],
  ['abc', null, 'Enter the services rate as a percentage, such as 15 or 15.5.'],
])('without a confirmed rate the owner enters it: "%s"', (typed, rate_ppm, blocked) => {
  const rule = TAX_COUNTRY_CATALOGUE.PK?.rules.find(({ region }) => region);
  const punjab = matchRegion('PK', 'Lahore, Punjab');
  if (!rule || !punjab) throw new Error('Punjab is missing');
  // The catalogue's rate for Punjab is blanked, since the typed one would otherwise not be used.
  expect(provincialRule(rule, { ...punjab, rate_percent: null }, typed)).toMatchObject({ rate_ppm, blocked });
});

// The region is found inside free text and under other spellings. A city alone isn't enough, as
// Karachi shows, and a province counts only within its own country.
test.each([
  ['PK', 'Lahore, Punjab', 'punjab'],
  ['PK', 'KP', 'kp'],
  ['PK', 'Peshawar KPK', 'kp'],
  ['PK', 'Baluchistan', 'balochistan'],
  ['PK', 'Islamabad (ICT)', 'islamabad'],
  ['PK', 'District Karachi', undefined],
  ['PK', '', undefined],
  ['GB', 'Punjab', undefined],
])('%s, "%s" lies in %s', (country, subdivision, key) => {
  expect(matchRegion(country, subdivision)?.key).toBe(key);
});

test('countries that are not listed get the general words', () => {
  expect(['PK', 'GB', 'QA', 'US', null].map(taxReturnTitle)).toEqual([
    'Sales tax return',
    'VAT return',
    'Tax report',
    'Tax return',
    'Tax return',
  ]);
  // A country outside the catalogue is taken to use withholding, while a listed one such as GB can
  // say no.
  expect(['PK', 'US', 'GB', 'KW'].map(countryUsesWithholding)).toEqual([true, true, false, false]);
});

test('a location holds from its first day', () => {
  const from = (effective_from: string) => ({ effective_from, registration_status: 'registered' });
  const history = [from('2026-07-01'), from('2026-01-01')];
  // On 30 June the July entry hasn't begun, so the older one holds; the list runs from newest to
  // oldest.
  expect(locationOn(history, '2026-06-30')).toBe(history[1]);
  expect(locationOn(history, '2025-12-31')).toBeNull();
  expect(locationOn(null, '2026-06-30')).toBeNull();
});
