/*
 * Checks that csvText finds the encoding from the bytes alone and refuses text whose letters were
 * lost or whose decimal commas are ambiguous. The comma cases replace the globals for the session
 * and the money rules, and afterEach removes them so that no stub reaches another case.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { csvText } from '../../../public/services/files/csv-text.ts';

test('the text of a spreadsheet is read in either form of Unicode, and western letters in that of Windows; lost ones are refused', () => {
  const utf16 = Buffer.from('\uFEFFname\tprice\nچائے\t5', 'utf16le');
  // Copying gives a buffer of exactly these bytes: a small Node Buffer can be a view into a larger
  // pool, whose .buffer holds more.
  const bytes = (buffer: Uint8Array) => new Uint8Array(buffer).buffer;
  expect(csvText(bytes(utf16))).toBe('name\tprice\nچائے\t5');
  // swap16 swaps in place, so it works on a copy.
  expect(csvText(bytes(Buffer.from(utf16).swap16()))).toBe('name\tprice\nچائے\t5');
  expect(csvText(bytes(Buffer.from('چائے')))).toBe('چائے');
  expect(csvText(bytes(Buffer.from('Café ½', 'latin1')))).toBe('Café ½');
  // "چائے" in the letters of Windows for Arabic, and where a program had no letters for it.
  for (const lost of [Buffer.from([0x8d, 0xc7, 0xc6, 0xff]), Buffer.from('name\n???? 950g')]) {
    expect(() => csvText(bytes(lost))).toThrow('Save it in the spreadsheet as "CSV UTF-8"');
  }
});

test.for([
  ['BHD', 'name;price\nTea;4,750\n', '4,750 could be 4.750 or 4750.'],
  ['BHD', 'name;price\nTea;1,250.000;4750', undefined],
  ['BHD', 'name,price\nTea,"4,750"', undefined],
  ['PKR', 'name;price\nTea;4,750', undefined],
] as const)('a comma that may be a decimal sign is no thousand: %s %j', ([currency, text, told]) => {
  vi.stubGlobal('ZarlenTenantSession', { context: () => ({ currency }) });
  // With three decimals 4,750 can mean 4.750 or 4750; with two it can't be a decimal.
  vi.stubGlobal('Money', { currencyExponent: () => (currency === 'BHD' ? 3 : 2) });
  const read = () => csvText(new Uint8Array(Buffer.from(text)).buffer);
  if (told) expect(read).toThrow(told);
  else expect(read()).toBe(text);
});
afterEach(() => void vi.unstubAllGlobals());
