/*
 * Checks that `fromItsSide` puts a right-to-left mark before a mostly Arabic message that begins
 * with Latin letters, adds no second one, and leaves other messages unchanged.
 */
import { expect, test } from 'vitest';
import { fromItsSide } from '../../public/core/messages.ts';

test('a message in Arabic letters is read from the right, whatever name it begins with', () => {
  const arabic = 'Sharjah Trading · كشف حساب العميل: Ayesha. عليكم لنا AED 50.00.\nINV-7 · AED 50.00';
  const marked = `\u200f${arabic}`;
  expect([arabic, marked].map(fromItsSide)).toEqual([marked, marked]);
  const english = 'Sharjah Trading · Hello عائشہ, you owe us AED 50.00.';
  expect([english, 'السلام علیکم Ayesha'].map(fromItsSide)).toEqual([english, 'السلام علیکم Ayesha']);
});
