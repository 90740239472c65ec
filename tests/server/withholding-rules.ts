import type { Answer, Client } from './harness.ts';

/** A section as the law has it, with a rate that is easy to follow. */
export const FILER = {
  section: '153(1)(a)',
  filer_status: 'filer',
  rate_percent: '5.5',
  threshold_minor: '7500000',
  valid_from: '2026-01-01',
  valid_to: null,
  is_exempt: false,
};

/** Adds a rule with its review. */
export async function addRule(owner: Client, terms: object = {}): Promise<string> {
  const rule = await owner.post('/tax/withholding-rules', { ...FILER, ...terms });
  const { rows } = await owner.get(`/tax/withholding-reviews?date=${rule.valid_from}`);
  const { snapshot_digest } = rows.find(({ rule_id }: Answer) => rule_id === rule.id);
  await owner.post('/tax/withholding-reviews', {
    rule_id: rule.id,
    snapshot_digest,
    expected_review_id: null,
    confirmed: true,
    source_url: null,
    source_type: 'authority',
    source_reference: 'Ordinance 2001',
    review_note: 'Goods',
  });
  return rule.id;
}
