import { refuse } from '../../http/refusal.ts';
import { type Caption, FIXED_ASSETS } from './accounts-captions.ts';

/** The frameworks under which a package can be prepared. */
export const FRAMEWORKS = ['FRS_105', 'FRS_102_1A'] as const;
export type Framework = (typeof FRAMEWORKS)[number];

/** Periods from this day on follow the amended standards, and earlier ones that adopt them early. */
const AMENDED_FROM = '2026-01-01';

/** A note that the accounts may need. */
export interface Topic {
  readonly topic: string;
  readonly legal_reference: string;
  /** Where each framework asks for it; one that isn't named here doesn't. */
  readonly standard: Partial<Record<Framework, string>>;
  /** Set for what every company gives. All else hangs on a condition, which somebody assesses. */
  readonly always?: true;
  /** Set for what only the amended standards ask for. */
  readonly amended?: true;
  /** Captions that need the topic: it can't be left out while accounts under them hold something. */
  readonly about?: readonly Caption[];
}

/** Something that the ledger may not say by itself, and that a journal then corrects. */
export interface Gap {
  readonly topic: string;
  readonly standard: Partial<Record<Framework, string>>;
  /** The captions of which an adjustment has to move at least one, by its kind. */
  readonly measurements: Readonly<Record<string, readonly Caption[]>>;
  readonly amended?: true;
}

const REGULATIONS = 'Small Companies Regulations (SI 2008/409), Schedule 1';
/** The amended standard asks for these notes by itself: the accounts have to give a true and fair view. */
const TRUE_AND_FAIR = 'Companies Act 2006, section 393';
const SMALL_NOTES = 'FRS 102 Section 1A, Appendix C';
const MICRO_NOTES = 'FRS 105 Section 6';
const BOTH = { FRS_105: MICRO_NOTES, FRS_102_1A: SMALL_NOTES };
const SMALL = { FRS_102_1A: SMALL_NOTES };

const TOPICS: readonly Topic[] = [
  { topic: 'accounting_policies', legal_reference: REGULATIONS, standard: SMALL, always: true },
  { topic: 'going_concern', legal_reference: TRUE_AND_FAIR, standard: SMALL, always: true, amended: true },
  { topic: 'average_employees', legal_reference: 'Companies Act 2006, section 411', standard: BOTH, always: true },
  { topic: 'fixed_assets', legal_reference: REGULATIONS, standard: SMALL, about: FIXED_ASSETS },
  { topic: 'debtors', legal_reference: REGULATIONS, standard: SMALL },
  { topic: 'creditors_security', legal_reference: REGULATIONS, standard: SMALL },
  { topic: 'current_deferred_tax', legal_reference: TRUE_AND_FAIR, standard: SMALL, amended: true },
  { topic: 'performance_obligations', legal_reference: TRUE_AND_FAIR, standard: SMALL, amended: true },
  { topic: 'dividends', legal_reference: TRUE_AND_FAIR, standard: SMALL, amended: true },
  { topic: 'exceptional_items', legal_reference: REGULATIONS, standard: SMALL },
  { topic: 'commitments_contingencies', legal_reference: REGULATIONS, standard: BOTH },
  { topic: 'off_balance_arrangements', legal_reference: 'Companies Act 2006, section 410A', standard: BOTH },
  { topic: 'director_advances_guarantees', legal_reference: 'Companies Act 2006, section 413', standard: BOTH },
  { topic: 'related_parties', legal_reference: REGULATIONS, standard: SMALL },
  { topic: 'events_after_the_period', legal_reference: REGULATIONS, standard: SMALL },
];

const sections = (micro: number, small: number) => ({
  FRS_105: `FRS 105 Section ${micro}`,
  FRS_102_1A: `FRS 102 Section ${small}`,
});

const GAPS: readonly Gap[] = [
  {
    topic: 'fixed_assets',
    standard: sections(12, 17),
    measurements: { depreciation: FIXED_ASSETS, impairment: FIXED_ASSETS },
  },
  { topic: 'stocks', standard: sections(10, 13), measurements: { stock_write_down: ['stocks'] } },
  { topic: 'doubtful_debts', standard: sections(9, 11), measurements: { bad_debt_allowance: ['debtors'] } },
  {
    topic: 'accruals_and_prepayments',
    standard: sections(2, 2),
    measurements: {
      accrual: ['accruals_and_deferred_income', 'trade_creditors', 'other_liabilities'],
      prepayment: ['prepayments_and_accrued_income', 'debtors', 'other_assets'],
    },
  },
  { topic: 'revenue', standard: sections(18, 23), measurements: { revenue_cut_off: ['turnover'] } },
  { topic: 'provisions', standard: sections(16, 21), measurements: { provision: ['provisions'] } },
  {
    topic: 'deferred_tax',
    standard: { FRS_102_1A: 'FRS 102 Section 29' },
    measurements: { deferred_tax: ['deferred_tax', 'deferred_tax_asset'] },
  },
  // A lease that the lessee has to recognise isn't measured here: it can only be reviewed as needing nothing.
  { topic: 'leases', standard: { FRS_102_1A: 'FRS 102 Section 20' }, measurements: {}, amended: true },
];

export interface Catalogue {
  readonly topics: readonly Topic[];
  readonly gaps: readonly Gap[];
}

/** What the accounts of a period that begins on this day have to tell, and what has to be assessed for them. */
export function catalogueOf(framework: string, start: string, isEarly: boolean): Catalogue {
  const known = FRAMEWORKS.find((one) => one === framework);
  if (!known) {
    refuse(
      409,
      'UK_FRAMEWORK_UNSUPPORTED',
      'Accounts are prepared here under FRS 105 or FRS 102 Section 1A. Choose the framework in UK Company first.',
    );
  }
  const isAmended = isEarly || start >= AMENDED_FROM;
  const applies = ({ standard, amended }: Pick<Topic, 'standard' | 'amended'>) =>
    standard[known] !== undefined && (!amended || isAmended);
  return { topics: TOPICS.filter(applies), gaps: GAPS.filter(applies) };
}

/** The condition on which a topic hangs, as the draft keeps its assessment. Each topic has its own. */
export const predicateOf = ({ topic, always }: Topic): string | undefined => (always ? undefined : `has_${topic}`);

/** The catalogue as the editor draws it. */
export function tellCatalogue(framework: string, start: string, isEarly: boolean) {
  const { topics, gaps } = catalogueOf(framework, start, isEarly);
  const paragraph = ({ standard }: Pick<Topic, 'standard'>) => standard[framework as Framework] ?? '';
  return {
    catalogue: topics.map((one) => {
      const predicate = predicateOf(one);
      return {
        topic: one.topic,
        standard_paragraph: paragraph(one),
        legal_reference: one.legal_reference,
        ...(predicate && { predicate }),
      };
    }),
    recognition: {
      gaps: gaps.map((one) => ({
        topic: one.topic,
        standard_paragraph: paragraph(one),
        supported_measurements: Object.keys(one.measurements),
      })),
    },
  };
}
