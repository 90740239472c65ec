/*
 * Gives a test business its tax setup through the API in the order location, codes, rates,
 * reviews, so that tests can start from rates that are already reviewed.
 */
import type { Caller } from './harness.ts';

export const inPunjab = { country_code: 'PK', subdivision: 'Lahore, Punjab', reason: 'Registered with the FBR' };

/** Registers the business from a day on, with one reviewed rule of each code. */
export async function register(owner: Caller, rates: Readonly<Record<string, string>>, from = '2026-03-10') {
  // The revision that was read goes back with the change; a business without history sends 0.
  const { history } = await owner.get('/tax/location');
  await owner.post('/tax/location', {
    ...inPunjab,
    registration_status: 'registered',
    effective_from: from,
    revision: history[0]?.revision ?? 0,
  });
  for (const [tax_code, rate_percent] of Object.entries(rates)) {
    // A code that starts with STD gets a rate but is not created here.
    if (!tax_code.startsWith('STD')) await owner.post('/tax/codes', { code: tax_code, name: '', tax_type: 'sales' });
    await owner.post('/tax/rates', { tax_code, rate_percent, valid_from: from });
  }
  await reviewAll(owner, from);
}

export async function reviewAll(owner: Caller, date = '2026-03-10') {
  // One page of at most 100 rows is reviewed. Each review returns the digest and review id just
  // read, null where there is none.
  const { rows } = await owner.get(`/tax/rate-reviews?date=${date}&limit=100`);
  for (const row of rows) {
    await owner.post('/tax/rate-reviews', {
      rate_id: row.rate_id,
      tax_date: date,
      snapshot_digest: row.snapshot_digest,
      expected_review_id: row.review?.id ?? null,
      source_type: 'authority',
      source_reference: 'Sales Tax Act 1990, section 3',
      source_url: null,
      review_note: 'Checked',
      confirmed: true,
    });
  }
}
