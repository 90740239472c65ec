import { type Fields, fieldsOf, isText } from '../answers/answer-reading.ts';
import type { UKChoices } from './fields.ts';
import { inWords } from './fields.ts';
import { offerChoices } from './offer-choices.ts';
import type { VatView } from './vat-view.ts';

/** How a form speaks of a supply and its lines. */
interface SupplyWords {
  readonly date: string;
  /** What the labels of the evidence begin with. */
  readonly prefix: string;
  readonly territories: UKChoices;
  readonly natures: UKChoices;
  readonly policies: UKChoices;
  /** Stands for no rule until the reviewed ones are loaded. */
  readonly noRule: string;
  /** Evidence of what is posted already: it may stay a draft, and says of each treatment whether the boxes know it. */
  readonly isPosted: boolean;
}

const GREAT_BRITAIN = ['GB', 'Great Britain'] as const;
const [GOODS, SERVICES] = [['goods', 'Goods'] as const, ['services', 'Services'] as const];
const POLICIES: UKChoices = [
  ['normal_supply', 'Ordinary supply base'],
  ['exclude_non_supply', 'Exclude: not consideration for a supply'],
  ['include_business_supply', 'Include: evidenced business supply outside UK VAT'],
];
const NO_POLICY = ['', 'Choose the reviewed base policy'] as const;

const BEFORE_POSTING = {
  territories: [
    GREAT_BRITAIN,
    ['NI', 'Northern Ireland — unsupported here'],
    ['international', 'International — unsupported here'],
  ],
  natures: [GOODS, SERVICES, ['mixed', 'Mixed supply — unsupported here']],
  isPosted: false,
} as const;

export const SALE_SUPPLY: SupplyWords = {
  ...BEFORE_POSTING,
  date: 'Sale/accounting date',
  prefix: 'VAT sale',
  policies: [
    NO_POLICY,
    ['normal_supply', 'Ordinary supply base'],
    ['exclude_non_supply', 'Exclude: not consideration for supply'],
    ['include_business_supply', 'Include: reviewed business supply outside UK VAT'],
  ],
  noRule: 'Load and choose the applicable reviewed rule',
};

export const DRAFT_SUPPLY: SupplyWords = {
  ...BEFORE_POSTING,
  date: 'Original invoice/source date',
  prefix: 'VAT posting',
  policies: [NO_POLICY, ...POLICIES],
  noRule: 'No reviewed rule selected',
};

export const SOURCE_SUPPLY: SupplyWords = {
  date: 'Invoice/source date (review against evidence)',
  prefix: 'VAT source',
  territories: [GREAT_BRITAIN, ['NI', 'Northern Ireland'], ['international', 'International']],
  natures: [GOODS, SERVICES, ['mixed', 'Mixed supply — review required']],
  policies: POLICIES,
  noRule: 'No reviewed rule selected',
  isPosted: true,
};

/** What is said of a supply as a whole: when, where and what it was. `kept` is what was said before. */
export function supplyFacts(view: VatView, words: SupplyWords, grid: Element, kept: Fields = {}) {
  const date = view.field(grid, words.date, 'date', kept.invoice_date, true);
  const taxPoint = view.field(grid, 'Reviewed VAT tax point', 'date', kept.tax_point, true);
  const country = view.field(grid, 'Supply country (two-letter code)', 'text', kept.supply_country, true);
  country.maxLength = 2;
  country.pattern = '[A-Z]{2}';
  country.title = 'Two capital letters, such as GB';
  const territory = view.select(
    grid,
    'Supply territory',
    [['', 'Choose territory'], ...words.territories],
    kept.territory,
  );
  const nature = view.select(
    grid,
    'Supply nature',
    [['', 'Choose goods or services'], ...words.natures],
    kept.supply_nature,
  );
  const status = words.isPosted
    ? view.select(
        grid,
        'Source evidence state',
        [
          ['draft', 'Draft — unresolved evidence'],
          ['reviewed', 'Reviewed source — not statutory approval'],
        ],
        kept.status,
      )
    : undefined;

  return {
    date,
    taxPoint,
    /** Why it is so, and the paper that proves it, at the end of the parent. Gives the reader of all that was said. */
    explain(parent: Element): () => Fields {
      const reason = view.field(parent, 'VAT treatment and tax-point reason', 'textarea', kept.reason, true);
      const evidence = view.evidence(parent, words.prefix, kept);
      return () => ({
        invoice_date: date.value,
        tax_point: taxPoint.value,
        supply_country: country.value.trim().toUpperCase(),
        territory: territory.value,
        supply_nature: nature.value,
        status: status?.value ?? 'reviewed',
        reason: reason.value.trim(),
        ...evidence(),
      });
    },
  };
}

/** Treatments that are counted in the boxes of an ordinary supply; all others need a closer look. */
const ORDINARY: readonly string[] = ['standard_20', 'reduced_5', 'zero_rated', 'exempt', 'outside_scope'];

/** How one line counts. `name` begins the labels of its fields. */
export function lineFacts(view: VatView, words: SupplyWords, parent: Element, name: string, kept: Fields = {}) {
  const about = (key: string) => {
    if (!words.isPosted || ORDINARY.includes(key)) return inWords(key);
    return `${inWords(key)} — ${key === 'unknown' ? 'unresolved' : 'unsupported'}`;
  };
  const treatments = view.profile().treatments.map((key) => [key, about(key)] as const);
  const treatment = view.select(parent, `${name} VAT treatment`, treatments, kept.treatment ?? 'unknown');
  const policy = view.select(parent, `${name} base policy`, words.policies, kept.base_policy);
  const rule = view.select(parent, `${name} reviewed rule`, [], '', !words.isPosted);
  const keptRule = isText(kept.rate_review_id) ? kept.rate_review_id : '';
  offerChoices(
    rule,
    [['', words.noRule], ...(keptRule ? [[keptRule, 'Retained original reviewed rule'] as const] : [])],
    keptRule,
  );
  return {
    rule,
    read: (): Fields => ({
      treatment: treatment.value,
      base_policy: policy.value,
      rate_review_id: rule.value || null,
    }),
  };
}

/** The line that was said under this key, in what was kept. */
export const keptLine = (kept: Fields, key: string, value: unknown): Fields | undefined =>
  Array.isArray(kept.lines) ? kept.lines.map(fieldsOf).find((line) => line[key] === value) : undefined;
