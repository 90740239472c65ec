/*
 * Checks the two answers of the advisor. classify reads an owner's description and gives a type of
 * business, the words that led to it and the other types that fit. heads gives the account heads
 * of a type, each one either found in the given chart or offered with a free code.
 */
import { describe, expect, test } from 'vitest';
import { businessAdvisor as advisor } from '../../../public/services/rights/business-advisor.ts';

describe('the words of an owner give the kind of business', () => {
  // Each row gives the description, the type, the matched words and the other types. The matched
  // words belong to the chosen type: in “pizza and mobile repair” the repair decides, and pizza
  // shows up just as restaurant among the others. The last row has full-width capitals and a
  // separate accent, and still matches.
  test.each([
    ['medical store', 'pharmacy', ['medical store'], []],
    ['Travel Agency', 'service', ['travel agency'], []],
    ['kiryana ki dukaan', 'retail', ['kiryana', 'dukaan'], []],
    ['repair shop', 'workshop', ['repair shop'], []],
    ['pizza and mobile repair', 'workshop', ['mobile repair'], ['restaurant']],
    ['pharmacy and restaurant', 'pharmacy', ['pharmacy'], ['restaurant']],
    ['rent a car service', 'rental', ['rent a car'], ['service']],
    ['Bakery & Sweets', 'retail', ['bakery', 'sweets'], []],
    ['superstore', 'retail', ['superstore'], []],
    ['ہماری میڈیکل سٹور ہے۔', 'pharmacy', ['میڈیکل سٹور'], []],
    ['ＣＡＦＥ\u0301', 'restaurant', ['café'], []],
  ])('%s: %s', (description, type, matched, others) => {
    const advice = advisor.classify(description);
    expect(advice).toMatchObject({ type, matched, label: advisor.label(type), reason: null });
    expect(advice.alternatives.map((other) => other.type)).toEqual(others);
  });

  test.each([
    [undefined, 'empty'],
    [' … !?', 'empty'],
    ['we trade', 'unmatched'],
  ])('%s: %s', (description, reason) => {
    expect(advisor.classify(description)).toEqual({ type: null, matched: [], alternatives: [], reason });
  });
});

describe('the account heads of a business', () => {
  const account = (code: string, name = code) => ({ code, name });
  const codes = (type: string, chart?: { code: string; name: string }[]) =>
    advisor.heads(type, chart).map(({ code }) => code);

  test('get free codes, each once', () => {
    const common = ['3200', '6640', '6650', '6660', '6670'];
    expect(codes('retail')).toEqual(['6600', '6610', '6620', '6630', ...common]);
    // 6600 is taken, so the first head moves to 6610. 6615 lies between the steps of ten and
    // blocks none of them, so 6620 comes next.
    expect(codes('retail', [account('6600'), account('6615')]).slice(0, 2)).toEqual(['6610', '6620']);
    expect(codes('other')).toEqual(['3200', '6600', '6610', '6620', '6630']);
  });

  test('are found in the chart under their other names', () => {
    const chart = [account('5100', 'REPAIRS & Maintenance'), account('5200', 'Mobile load')];
    const present = advisor.heads('other', chart).filter((head) => head.present);
    // A head that is in the chart carries the account itself and no code, since there is nothing
    // to add.
    expect(present.map((head) => [head.key, head.present, head.code])).toEqual([
      ['repairs', chart[0], null],
      ['phone', chart[1], null],
    ]);
  });

  test('have no code when the band is full', () => {
    // Codes 1400, 1410 and so on up to 1490 take each step of ten in the band.
    const chart = Array.from({ length: 10 }, (_, at) => account(String(1400 + 10 * at)));
    const retention = advisor.heads('contractor', chart).find(({ key }) => key === 'retention');
    expect(retention).toMatchObject({ present: null, code: null });
  });

  test.each(advisor.types)('of a $id have keys of their own: they are ticked by key', ({ id }) => {
    const keys = advisor.heads(id).map(({ key }) => key);
    // An empty list would pass the check for duplicates below, so a minimum of six heads is asked
    // for first.
    expect(keys.length).toBeGreaterThan(5);
    expect(new Set(keys).size).toBe(keys.length);
  });
});
