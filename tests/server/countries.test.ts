/*
 * Runs a newly signed-up business through its first day in one country after another, and checks
 * that sign-up, settings, printed papers, phone matching, search and typed expenses agree with
 * that country's entry in COUNTRIES. A row of DAYS gives the local spelling and COUNTRIES the
 * reference one, so a mismatch between the two shows up as a failed match. A second test sets an
 * old tax number in the settings, restarts the server and reads the number back from the
 * letterhead.
 */
import { expect } from 'vitest';
import { COUNTRIES, type CountryCode } from '../../packages/shared/countries.ts';
import { documentIdentity } from '../../public/services/papers/letterhead.ts';
import { TAX_COUNTRY_CATALOGUE } from '../../public/services/taxes/tax-country-catalogue.ts';
import { readInstruction } from '../../public/shared/instructions/read-instruction.ts';
import { payBlockOf } from '../../public/shared/pay-block.ts';
import { openSqlite } from '../../server/sqlite.ts';
import { test } from './harness.ts';

/** A first day everywhere: a number as people there write it, what their papers say, and what their small change comes to. */
const DAYS: Readonly<Record<CountryCode, readonly string[]>> = {
  PK: ['0300 1234567', 'NTN: 1234567-8', 'paid 750 rupees for tea', '750', '2025-07-01'],
  AE: ['050 123 4567', 'TRN: 100123456700003', 'paid 750 fils for tea', '7.50', '2026-01-01'],
  SA: ['0501234567', 'VAT No: 300123456700003', 'paid 1 riyal 50 halalas for tea', '1.50', '2026-01-01'],
  BH: ['3612 3456', 'VAT No: 200123456700002', 'paid 750fils for tea', '0.750', '2026-01-01'],
  KW: ['50123456', 'Tax No: 12-3', 'paid 2 dinars 750 fils for tea', '2.750', '2026-01-01'],
  OM: ['9212-3456', 'VATIN: OM1100012345', 'paid 500 baisa for tea', '0.500', '2026-01-01'],
  QA: ['3312 3456', 'Tax No: 12-3', 'paid 7 riyals for tea', '7', '2026-01-01'],
  GB: ['07400 123456', 'VAT No: GB 123 4567 82', 'paid 50p for tea', '0.50', '2025-04-01'],
};

test.for(Object.entries(DAYS))('a business has its first day in %s', async ([code, day], { server }) => {
  const [phone, registration = '', sentence = '', amount, yearBegins] = day;
  const { mobileExample, ibanExample, currency, salesTax, timeZone, yearEnd } = COUNTRIES[code as CountryCode];
  const owner = await server.signUp({ country_code: code });
  expect(await owner.get('/auth/me')).toMatchObject({ currency, timezone: timeZone });
  // GST is the one name that differs here: the catalogue has to call it Sales tax. A country
  // without a catalogue entry must have null as its salesTax.
  expect(TAX_COUNTRY_CATALOGUE[code]?.tax_name ?? null).toBe(salesTax === 'GST' ? 'Sales tax' : salesTax);

  // As the sign-up sends it, and then the profile.
  await owner.put('/settings', { tax_id: registration.split(': ')[1], fiscal_year_end: yearEnd });
  expect(await owner.get('/fiscal-periods')).toMatchObject([{ startDate: yearBegins }]);
  const settings = await owner.put('/settings', { payment_iban: ibanExample });
  expect(documentIdentity(settings).registration).toEqual([registration]);
  expect(payBlockOf(settings, '5', currency)).toContain(ibanExample);
  // Raises the last digit by one, with 9 turning into 0. An IBAN's check digits catch a change of
  // one digit, so the length and country still fit but the number must be refused.
  const mistyped = ibanExample.replace(/\d(?=\D*$)/, (digit) => String((Number(digit) + 1) % 10));
  await expect(owner.put('/settings', { payment_iban: mistyped })).rejects.toMatchObject({ status: 422 });

  const { id } = await owner.post('/customers', { name: 'Noor', phone });
  // The customer was saved with the local spelling and this is the spelling from COUNTRIES, so the
  // duplicate is found only if both are brought to one form.
  const twice = { name: 'Noor’s shop', phone: mobileExample, duplicate_check: true };
  await expect(owner.post('/customers', twice)).rejects.toMatchObject({ code: 'PARTY_DUPLICATE' });
  const { results } = await owner.post('/import/customers', { rows: [{ name: twice.name, phone: twice.phone }] });
  expect(results).toMatchObject([{ code: 'PARTY_ALIKE' }]);
  // The second search leaves off the last three characters, so an unfinished number has to find
  // the customer too.
  for (const typed of [mobileExample, mobileExample.slice(0, -3)]) {
    const { results: found } = await owner.get(`/search?q=${encodeURIComponent(typed)}`);
    expect(found, typed).toMatchObject([{ id, kind: 'customers' }]);
  }
  const { url } = await owner.get(`/whatsapp/customer/ledger-statement/${id}`);
  expect(url).toBe(`https://wa.me/${mobileExample.replace(/\D/g, '')}`);

  const { command } = readInstruction(sentence, { today: '2026-03-10', currency });
  expect(command).toMatchObject({ operation: 'expense.create', total: amount });
});

test('a number that an earlier release had asked for as NTN is the tax number where there is one', async ({
  server,
}) => {
  const shops = await Promise.all(['AE', 'PK'].map((country_code) => server.signUp({ country_code })));
  const paths = await Promise.all(shops.map((owner) => server.bookOf(owner)));
  for (const owner of shops) await owner.put('/settings', { tax_id: '', ntn: '1001', strn: '' });
  // Without its row in server_migrations the step counts as not done, so the restarted server
  // carries it out on the settings saved above.
  await server.restart(async () => {
    for (const path of paths) {
      const book = openSqlite(path);
      book.run("DELETE FROM server_migrations WHERE id = '2027-01-02 one tax number'");
      book.close();
    }
  });
  const papers = await Promise.all(shops.map(async (owner) => documentIdentity(await owner.get('/settings'))));
  expect(papers.map(({ registration }) => registration)).toEqual([['TRN: 1001'], ['NTN: 1001']]);
});
