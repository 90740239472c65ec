import { expect, test } from 'vitest';
import { csvText } from '../../../public/services/files/csv-text.ts';

test('the text of a spreadsheet is read in either form of Unicode, and letters of one country are refused', () => {
  const utf16 = Buffer.from('\uFEFFname\tprice\nچائے\t5', 'utf16le');
  const bytes = (buffer: Uint8Array) => new Uint8Array(buffer).buffer;
  expect(csvText(bytes(utf16))).toBe('name\tprice\nچائے\t5');
  expect(csvText(bytes(Buffer.from(utf16).swap16()))).toBe('name\tprice\nچائے\t5');
  expect(csvText(bytes(Buffer.from('چائے')))).toBe('چائے');
  expect(() => csvText(bytes(Buffer.from([0xe3, 0x21])))).toThrow('Save it in the spreadsheet as "CSV UTF-8"');
});
