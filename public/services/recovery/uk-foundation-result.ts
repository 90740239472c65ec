import { isRecord } from '../../../packages/shared/record.ts';
import {
  type Check,
  is,
  judge,
  next,
  type ResultRules,
  sender,
  sent,
  sentId,
  shows,
} from './submission-results/proof.ts';
import { contains, type SubsetRule } from './submission-results/subset.ts';

const PATH = '/compliance/uk-company';
const MASK = '*'.repeat(6);
const WITHOUT_SPACES = new Set(['company_number', 'identifier']);

/** The profile promises no filing and no approval. */
const NOTHING_CLAIMED = {
  vat_return_ready: is(false),
  companies_house_filing_ready: is(false),
  corporation_tax_return_ready: is(false),
  statutory_approval: is(false),
  government_connection: is('not_configured'),
};

/** Texts are saved trimmed, and an empty one as none. Of a tax reference the answer shows the last four characters. */
const COMPANY_RULE: SubsetRule = {
  savedAs: new Map([['utr', 'utr_masked']]),
  same(saved, sent, name) {
    if (sent === undefined) return true;
    if (sent !== null && typeof sent !== 'string') return saved === sent;
    const text = sent?.trim() ?? '';
    if (name === 'utr') return saved === (text ? MASK + text.slice(-4) : null);
    if (text === '') return saved === null || saved === '';
    return saved === (WITHOUT_SPACES.has(name) ? text.replace(/\s/g, '').toUpperCase() : text);
  },
};

const savedSection: Check = (profile, { body: { section, data } }) => {
  const saved = isRecord(profile) && typeof section === 'string' ? profile[section] : undefined;
  return isRecord(saved) && contains(saved, data, COMPANY_RULE);
};

export const UK_COMPANY_RESULTS = {
  [PATH]: shows({
    configured: is(true),
    event_id: sentId('id'),
    revision: next('expected_revision'),
    section: sent(),
    entered_by: sender,
    profile: savedSection,
    readiness: shows(NOTHING_CLAIMED),
    ...NOTHING_CLAIMED,
  }),
} satisfies ResultRules;

/** True when the answer proves that this very change of the UK company's profile was saved by this person. */
export function ukFoundationResultMatches(body: unknown, result: unknown, actor: string): boolean {
  return judge(UK_COMPANY_RESULTS, { path: PATH, body, answer: result, user: () => actor });
}
