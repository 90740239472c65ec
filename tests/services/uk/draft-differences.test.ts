/*
 * Pins down the shape of a comparison of two drafts: nested objects are entered key by key, lists
 * lose the entries both sides share, and equal fields are left out.
 */
import { expect, test } from 'vitest';
import { draftDifferences } from '../../../public/services/uk/draft-differences.ts';

test('of two drafts only what differs is shown, on both sides', () => {
  const [loan, rent] = [{ topic: 'loan' }, { topic: 'rent' }];
  const saved = { early: false, notes: [loan, rent], schedules: { assets: [loan], dividends: [] }, reviewer: 'Ada' };
  const typed = {
    ...saved,
    notes: [loan, { topic: 'rent', text: 'Less' }],
    schedules: { assets: [loan], dividends: [rent] },
  };
  expect(draftDifferences(saved, typed)).toEqual({
    notes: { saved: [rent], typed: [{ topic: 'rent', text: 'Less' }] },
    schedules: { dividends: { saved: [], typed: [rent] } },
  });
  // No difference gives undefined, not an empty object.
  expect(draftDifferences(saved, { ...saved })).toBeUndefined();
  // A value missing on one side is shown as null.
  expect(draftDifferences(saved, { ...saved, reviewer: undefined })).toEqual({
    reviewer: { saved: 'Ada', typed: null },
  });
});
