import { type Rows, type TaxLocationRow, taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import type { CountryCode } from '../../../packages/shared/countries.ts';
import { percentUnits } from '../../../packages/shared/exact-text.ts';

/**
 * What a business in a country usually charges. It only pre-fills a set-up that the owner confirms.
 * The UK VAT return has rates of its own: `VAT_TREATMENTS` in `server/ledger/uk/vat-facts.ts`.
 */
export interface TaxCountryEntry {
  readonly tax_name: string | null;
  readonly return_title: string;
  /** Withholding at source belongs to the country's set-up. */
  readonly withholding: boolean;
  readonly authority: string | null;
  readonly regions: readonly TaxCountryRegion[] | null;
  readonly rules: readonly TaxCountryRule[];
  /** The sentence for a country without such a tax. */
  readonly none?: string;
}

export interface TaxCountryRule {
  readonly code: string;
  readonly name: string;
  readonly tax_type: 'sales' | 'purchase';
  readonly recoverable?: true;
  /** Exact text; "region" where the province sets it. */
  readonly rate_percent: string;
  readonly purpose: string;
  /** The law that the rate was checked against. */
  readonly reference?: string;
  /** The authority's site. It is stored with each review, so it's left out unless it is beyond doubt. */
  readonly url?: string | undefined;
  readonly region?: true;
  /** Tax that is owed to a province is kept apart. */
  readonly payable_account?: { readonly code: string; readonly name: string };
}

export interface TaxCountryRegion {
  readonly key: string;
  readonly label: string;
  /** Recognises the subdivision of a tax location. */
  readonly match: RegExp;
  readonly authority: string;
  /** Null where the rate isn't confirmed and the owner has to enter it. */
  readonly rate_percent: string | null;
  readonly reference: string;
  readonly url?: string;
}

export interface TaxPlanChoice {
  /** The key of a province. */
  region?: string | null | undefined;
  /** The owner's own rate for services, where the province has none here. */
  services_rate_percent?: string | null | undefined;
  /** A restaurant: what it sells is a service, also the dishes on its shelves. */
  servesMeals?: boolean | undefined;
}

export type CountryTaxPlan =
  | { country: string; supported: false; rules: [] }
  | {
      country: string;
      supported: true;
      tax_name: string | null;
      return_title: string;
      withholding: boolean;
      none: string | null;
      region: string | null;
      rules: PlannedTaxRule[];
    };

export interface PlannedTaxRule extends Omit<TaxCountryRule, 'rate_percent'> {
  readonly rate_percent: string | null;
  /** Parts per million, as digits. */
  readonly rate_ppm: string | null;
  readonly authority: string | null;
  /** Why a rule for services can't be saved yet. */
  readonly blocked?: string | null;
}

/** The day on which the figures were last checked. */
export const TAX_COUNTRY_CATALOGUE_CHECKED = '2026-11-17';

const FBR = 'https://www.fbr.gov.pk';

const PROVINCES: readonly TaxCountryRegion[] = [
  {
    key: 'punjab',
    label: 'Punjab',
    match: /punjab/i,
    authority: 'Punjab Revenue Authority (PRA)',
    rate_percent: '16',
    reference:
      'Punjab Sales Tax on Services Act 2012, standard rate (negative list from the Punjab Finance Act 2025; unchanged by the Punjab Finance Act 2026)',
  },
  {
    key: 'sindh',
    label: 'Sindh',
    match: /sindh/i,
    authority: 'Sindh Revenue Board (SRB)',
    rate_percent: '15',
    reference:
      'Sindh Sales Tax on Services Act 2011, section 8(1) as substituted by the Sindh Finance Act 2025 (standard rate)',
  },
  {
    key: 'kp',
    label: 'Khyber Pakhtunkhwa',
    match: /khyber|pakhtunkhwa|\bkpk?\b/i,
    authority: 'Khyber Pakhtunkhwa Revenue Authority (KPRA)',
    rate_percent: '15',
    reference: 'Khyber Pakhtunkhwa Sales Tax on Services Act 2022, standard rate as amended by the Finance Act 2025',
  },
  {
    key: 'balochistan',
    label: 'Balochistan',
    match: /bal[ou]chistan/i,
    authority: 'Balochistan Revenue Authority (BRA)',
    rate_percent: '15',
    reference: 'Balochistan Sales Tax on Services Act 2015, standard rate retained by the Balochistan Finance Act 2025',
  },
  {
    key: 'islamabad',
    label: 'Islamabad Capital Territory',
    match: /islamabad|capital territory|\bict\b/i,
    authority: 'Federal Board of Revenue (FBR), Islamabad Capital Territory',
    rate_percent: '15',
    reference:
      'Islamabad Capital Territory (Tax on Services) Ordinance 2001, standard rate from 1 July 2025 (Finance Act 2025)',
    url: FBR,
  },
];

type Catalogue = Readonly<Record<CountryCode, TaxCountryEntry> & Record<string, TaxCountryEntry>>;

/** By country code. */
export const TAX_COUNTRY_CATALOGUE: Catalogue = Object.freeze({
  PK: {
    tax_name: 'Sales tax',
    return_title: 'Sales tax return',
    withholding: true,
    authority: 'Federal Board of Revenue (FBR) and the provincial revenue authorities',
    regions: PROVINCES,
    rules: [
      {
        code: 'STD',
        name: 'Sales tax on goods (FBR)',
        tax_type: 'sales',
        rate_percent: '18',
        purpose: 'Sales tax on goods you sell',
        reference: 'Sales Tax Act 1990, section 3 (standard rate)',
        url: FBR,
      },
      {
        code: 'STDP',
        name: 'Input sales tax on goods (FBR)',
        tax_type: 'purchase',
        recoverable: true,
        rate_percent: '18',
        purpose: 'Sales tax your suppliers charge on goods, adjusted against output tax',
        reference: 'Sales Tax Act 1990, sections 3 and 7 (standard rate, input tax adjustment)',
        url: FBR,
      },
      {
        code: 'SVC',
        name: 'Sales tax on services',
        tax_type: 'sales',
        rate_percent: 'region',
        purpose:
          'Provincial sales tax on services you sell, at the standard rate. Some services carry their own scheduled rate (for example telecoms, or restaurants paid by card); set those up separately',
        region: true,
        payable_account: { code: '2105', name: 'Sales tax on services payable' },
      },
      ...untaxedRules('sales tax'),
    ],
  },
  AE: vatCountry({
    rate: '5',
    law: 'Federal Decree-Law No. 8 of 2017 on Value Added Tax, Article 3',
    authority: 'Federal Tax Authority (FTA)',
    url: 'https://tax.gov.ae',
  }),
  SA: vatCountry({
    rate: '15',
    law: 'VAT Implementing Regulations; standard rate 15% from 1 July 2020 (Royal Order A/638)',
    authority: 'Zakat, Tax and Customs Authority (ZATCA)',
    url: 'https://zatca.gov.sa',
  }),
  BH: vatCountry({
    rate: '10',
    law: 'Decree-Law No. 48 of 2018 on VAT, as amended by Law No. 33 of 2021 (10% from 1 January 2022)',
    authority: 'National Bureau for Revenue (NBR)',
    url: 'https://www.nbr.gov.bh',
  }),
  OM: vatCountry({
    rate: '5',
    law: 'Royal Decree No. 121/2020 promulgating the VAT Law (5% from 16 April 2021)',
    authority: 'Oman Tax Authority',
  }),
  GB: vatCountry({
    rate: '20',
    law: 'Value Added Tax Act 1994, section 2 (standard rate)',
    authority: 'HM Revenue & Customs (HMRC)',
    url: 'https://www.gov.uk/vat-rates',
  }),
  KW: untaxedCountry('Kuwait'),
  QA: untaxedCountry('Qatar'),
});

/** A percentage as parts per million in digits; null for what isn't one, an empty text included. */
export function percentPpm(text: string | null | undefined): string | null {
  const ppm = percentUnits(text?.trim(), 4);
  return ppm === undefined ? null : String(ppm);
}

/** The tax location in force on a day. */
export function locationOn<Row extends TaxLocationRow>(history: Rows<Row>, date: string): Row | null {
  return taxLocationOn(history, date) ?? null;
}

/** The province that a tax location's subdivision names. */
export function matchRegion(country: string, subdivision: string | null | undefined): TaxCountryRegion | null {
  const regions = TAX_COUNTRY_CATALOGUE[country]?.regions ?? [];
  return regions.find(({ match }) => match.test(subdivision ?? '')) ?? null;
}

/** The rules that a business in the country would set up, each with its rate or the reason why it has none yet. */
export function countryTaxPlan(country: string, choice: TaxPlanChoice = {}): CountryTaxPlan {
  const entry = TAX_COUNTRY_CATALOGUE[country];
  if (!entry) return { country, supported: false, rules: [] };
  const { tax_name, return_title, withholding, authority, none = null } = entry;
  const province = entry.regions?.find(({ key }) => key === choice.region);
  const rules = choice.servesMeals ? entry.rules.map(mealRule) : entry.rules;
  return {
    country,
    supported: true,
    tax_name,
    return_title,
    withholding,
    none,
    region: province?.key ?? null,
    rules: rules.map((rule) => {
      if (!rule.region) return { ...rule, rate_ppm: percentPpm(rule.rate_percent), authority };
      if (province) return provincialRule(rule, province, choice.services_rate_percent);
      const blocked = 'Choose the province for sales tax on services.';
      return { ...rule, rate_percent: null, rate_ppm: null, authority, blocked };
    }),
  };
}

/** Tills and tables sell dishes at the standard rate. Where provinces tax services, that of a restaurant is theirs. */
function mealRule(rule: TaxCountryRule, _at: number, rules: readonly TaxCountryRule[]): TaxCountryRule {
  const services = rules.find(({ region }) => region);
  if (!services || rule.code !== 'STD') return rule;
  const { tax_type, rate_percent } = services;
  return { code: rule.code, name: 'Sales tax on meals', tax_type, rate_percent, region: true, purpose: MEALS };
}

const MEALS =
  'Provincial sales tax on the dishes and drinks that your restaurant sells, at the tables and at the till. Where a lower rate holds for payments by card, add a tax code of its own for it, and choose that when you take the payment';

/** The rule for services in a province. The owner's rate counts only where the province has none. */
export function provincialRule(
  rule: TaxCountryRule,
  { label, authority, reference, url, rate_percent }: TaxCountryRegion,
  ownRate?: string | null,
): PlannedTaxRule {
  const rate = rate_percent ?? (ownRate?.trim() || null);
  const rate_ppm = percentPpm(rate);
  const account = rule.payable_account;
  const shortAuthority = /\(([^()]*)\)$/.exec(authority)?.[1] ?? authority;
  let blocked: string | null = null;
  if (rate === null) blocked = `Enter the ${label} services rate from ${authority}; it is not pre-filled.`;
  else if (rate_ppm === null) blocked = 'Enter the services rate as a percentage, such as 15 or 15.5.';
  return {
    ...rule,
    name: `${rule.name} (${label})`,
    ...(account && { payable_account: { ...account, name: `${account.name} (${shortAuthority})` } }),
    rate_percent: rate,
    rate_ppm,
    reference,
    url,
    authority,
    blocked,
  };
}

export function taxReturnTitle(country: string | null | undefined): string {
  return TAX_COUNTRY_CATALOGUE[country ?? '']?.return_title ?? 'Tax return';
}

/** Only a listed country can be without withholding. */
export function countryUsesWithholding(country: string | null | undefined): boolean {
  return TAX_COUNTRY_CATALOGUE[country ?? '']?.withholding ?? true;
}

interface VatFacts {
  rate: string;
  law: string;
  authority: string;
  url?: string;
}

function vatCountry({ rate, law, authority, url }: VatFacts): TaxCountryEntry {
  const checked = { rate_percent: rate, reference: law, url };
  return {
    tax_name: 'VAT',
    return_title: 'VAT return',
    withholding: false,
    authority,
    regions: null,
    rules: [
      { code: 'STD', name: 'VAT standard rate', tax_type: 'sales', purpose: 'VAT on your sales', ...checked },
      {
        code: 'STDP',
        name: 'VAT on purchases (recoverable)',
        tax_type: 'purchase',
        recoverable: true,
        purpose: 'VAT your suppliers charge you, claimed back',
        ...checked,
      },
      ...untaxedRules('VAT'),
    ],
  };
}

function untaxedRules(tax: string): TaxCountryRule[] {
  const rule = { tax_type: 'sales', rate_percent: '0' } as const;
  return [
    {
      ...rule,
      code: 'ZERO',
      name: 'Zero-rated',
      purpose: 'Zero-rated sales',
      reference: `Zero-rated supplies under the ${tax} law named above`,
    },
    {
      ...rule,
      code: 'EXEMPT',
      name: 'Exempt',
      purpose: 'Exempt sales',
      reference: `Exempt supplies under the ${tax} law named above`,
    },
  ];
}

function untaxedCountry(name: string): TaxCountryEntry {
  return {
    tax_name: null,
    return_title: 'Tax report',
    withholding: false,
    authority: null,
    regions: null,
    rules: [],
    none: `${name} has not introduced VAT or a general sales tax, so there is nothing to set up.`,
  };
}
