/*
 * Tests the letterhead from the settings a business entered to the identity on its documents:
 * cleaning the fields, passing them to PDF data and HTML, limiting and scaling the logo, and
 * keeping a copy per business. The last test runs the reviewed identity from end to end. Its steps
 * depend on their order, because the online review stores the copy that the offline and
 * broken-network steps read.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { esc } from '../../../public/core/markup.ts';
import {
  createIdentityCache,
  currentLetterhead,
  documentIdentity,
  embedLogo,
  identityHeaderHtml,
  safeLogo,
  withPdfIdentity,
} from '../../../public/services/papers/letterhead.ts';
import { reviewedDocumentIdentity } from '../../../public/services/papers/reviewed-letterhead.ts';
import { ApiError } from '../../../public/shared/api-error.ts';
import { businessKey } from '../../../public/shared/storage-keys.ts';
import { fakePlatform } from '../../fakes/platform.ts';

afterEach(() => void vi.unstubAllGlobals());

const PNG = 'data:image/png;base64,';
/**
 * The outer blanks, the line break and the repeated spaces in the name collapse to 'Karim & Sons',
 * and the blank website leaves no contact line behind.
 */
const shop = {
  business_name: '  Karim\n &   Sons ',
  legal_name: 'Karim & Sons',
  address: 'Main Bazaar',
  phone: '042 111',
  website: ' ',
  ntn: '12-3',
  registration_number: '77',
};

test('a letterhead holds what the business entered, and nothing else', () => {
  const identity = documentIdentity(shop);
  expect(identity).toEqual({
    name: 'Karim & Sons',
    legalName: 'Karim & Sons',
    logo: '',
    contact: ['Main Bazaar', 'Tel: 042 111'],
    registration: ['NTN: 12-3', 'Reg. No: 77'],
    footer: '',
  });
  const british = { country_code: 'GB', tax_id: 'GB 123 4567 82' };
  expect(documentIdentity(british).registration).toEqual(['VAT No: GB 123 4567 82']);
  const lines = ['Main Bazaar', 'Tel: 042 111', 'NTN: 12-3 · Reg. No: 77'];
  expect(withPdfIdentity({ business: 'Till' }, identity)).toMatchObject({
    business: 'Karim & Sons',
    identity: { lines },
  });
  // Settings without a name keep the title that the PDF data already had.
  expect(withPdfIdentity({ business: 'Till' }, documentIdentity({})).business).toBe('Till');
  expect(identityHeaderHtml(identity, esc)).toContain('<h1>Karim &amp; Sons</h1><p><bdi>Main Bazaar</bdi></p>');
  expect(identityHeaderHtml(identity, esc)).toContain('NTN: 12-3  ·  Reg. No: 77');

  // The name of the signed-in business stands in when there are no settings, and a name from the
  // settings wins over it. With neither, the name is empty and nothing is thrown.
  vi.stubGlobal('__ZARLEN_ME__', { businessName: 'Signed-in shop' });
  expect([currentLetterhead(null).name, currentLetterhead(shop).name]).toEqual(['Signed-in shop', 'Karim & Sons']);
  vi.stubGlobal('__ZARLEN_ME__', null);
  expect(currentLetterhead({}).name).toBe('');
});

// The limit counts the whole data URL with its prefix: 350,000 characters pass, 350,001 do not. A
// line break or a quote in the payload is refused; a quote would end an HTML attribute early. The
// title shows the index of the case, since some of these logos are far too long to print.
test.each([
  [`${PNG}${'A'.repeat(350_000 - PNG.length)}`, true],
  [`${PNG}${'A'.repeat(350_001 - PNG.length)}`, false],
  ['data:image/jpeg;base64,AA==', true],
  ['data:image/jpg;base64,AA==', false],
  ['data:image/gif;base64,AA==', false],
  [`${PNG}AA\nAA`, false],
  [`${PNG}AA==" onerror="alert(1)`, false],
])('only a picture that every document can draw is a logo (%#)', (logo, isLogo) => {
  expect(safeLogo(logo)).toBe(isLogo ? logo : '');
});

test('a logo is shrunk to its box and never enlarged', async () => {
  // Both embedders report the given size, so the result shows the scaling alone. 600 x 100 is
  // multiplied by 120/600 = 0.2 and becomes 120 x 20, 50 x 20 stays as it is, and a picture
  // without any size gives null.
  const sizeOf = async (width: number, height: number) => {
    const draw = async () => ({ width, height });
    const drawn = await embedLogo({ embedPng: draw, embedJpg: draw }, `${PNG}AAAA`);
    return drawn && [drawn.width, drawn.height];
  };
  expect([await sizeOf(600, 100), await sizeOf(50, 20), await sizeOf(0, 0)]).toEqual([[120, 20], [50, 20], null]);
  const damaged = () => Promise.reject(new Error('No picture'));
  expect(await embedLogo({ embedPng: damaged, embedJpg: damaged }, `${PNG}AAAA`)).toBeNull();
});

test('the kept letterhead is read for its own business only', () => {
  const { local } = fakePlatform().storage;
  // tenantId says who asks and keyOf whose storage key is used. Setting them apart lets b open the
  // entry that a stored: it still reads null, so the entry is tied to its business by more than
  // its key.
  const cacheOf = (tenantId: string, keyOf = tenantId) =>
    createIdentityCache(local, (base) => businessKey(base, keyOf), tenantId);
  expect(cacheOf('a').save({ business_name: 'A', phone: null, logo: 'no picture' })).toBe(true);
  expect(cacheOf('a').read()).toEqual({ business_name: 'A', logo: '' });
  expect([cacheOf('b', 'a').read(), cacheOf('b').read()]).toEqual([null, null]);
  expect([cacheOf('').save(shop), cacheOf('a').save(null)]).toEqual([false, false]);
  // A storage that refuses to write makes save answer false instead of throwing.
  local.refuses = 'writes';
  expect(cacheOf('a').save(shop)).toBe(false);
});

test('no document goes out under a name that nobody confirmed', async () => {
  vi.stubGlobal('DodevaVhell', { owns: false });
  const platform = fakePlatform();
  const context = { tenantId: 'a' };
  const session = { context: () => context, generation: () => 1, key: (base: string) => businessKey(base, 'a') };
  vi.stubGlobal('ZarlenTenantSession', session);
  let isCurrent = true;
  const review = (answer: object, offline = false) =>
    reviewedDocumentIdentity({ platform, offline, isCurrent: () => isCurrent, getSettings: async () => answer });

  // This has to come first: nothing is stored yet, so an offline review has no copy to fall back
  // on. The successful review of the shop below stores one.
  await expect(review(shop, true)).rejects.toThrow('This business has no saved letterhead on this device.');
  await expect(review({ business_name: ' ' })).rejects.toThrow('Business identity is unavailable');
  expect(await review(shop)).toMatchObject({ identity: { name: 'Karim & Sons' }, note: '' });
  const kept = await review({}, true);
  expect([kept.identity.name, kept.note]).toEqual(['Karim & Sons', 'Offline · last saved business letterhead']);

  // Failing to reach the server leads to the stored copy, with the same note as when offline. A
  // 403 is an answer from the server, so it is passed on although a copy exists.
  const cut = (error: Error) =>
    reviewedDocumentIdentity({ platform, getSettings: () => Promise.reject(error) }).then(({ note }) => note);
  expect(
    await cut(new ApiError('No answer', { status: 0, code: 'API_UNREACHABLE' })),
    'a network that leads nowhere',
  ).toBe(kept.note);
  await expect(cut(new ApiError('Not yours', { status: 403, code: 'FORBIDDEN' }))).rejects.toThrow('Not yours');

  // The flag flips after the review has begun and before its answer is dealt with, so the check
  // has to come after a wait.
  const late = review(shop);
  isCurrent = false;
  await expect(late).rejects.toThrow('The document has changed');
});
