/*
 * Checks that tax, cash and integration answers are reduced to the fields a page needs and refused
 * when they contradict themselves or the request. Tax and cash reports are read against a currency
 * and a month, which taxCashMonth turns into first and last days. Integration lists are read into
 * new objects, and a field that looks like a credential refuses the whole list.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import {
  integrationTime,
  readCredentials,
  readDeliveries,
  readEndpoints,
  readIntegrationHealth,
} from '../../../public/services/integration-management-contract.ts';
import { readTaxCashFlow, readTaxCashTax, taxCashMonth } from '../../../public/services/tax-cash-contract.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';
import { cashFlow, credential, delivery, endpoint, health, taxSummary } from './good-answers.ts';
import { type Refused, refusal } from './refusal.ts';

beforeAll(() => {
  installPageMoney('PKR');
});

describe('tax and cash', () => {
  // Worked out while the tests are collected, before beforeAll, so it must not depend on the page
  // money.
  const march = taxCashMonth('2026-03');
  const taxWith = (change: object) => readTaxCashTax({ ...taxSummary, ...change }, 'PKR', march);
  const cashWith = (change: object) => readTaxCashFlow({ ...cashFlow, ...change }, 'PKR', march);
  const [rate] = taxSummary.output.rates;

  test('are read for whole months, and hold what the report shows and no more', () => {
    // February ends on the 29th in the leap year 2024 and on the 28th in 2023, and December must
    // not run over into the next year.
    expect(['2024-02', '2023-02', '2024-12'].map((month) => taxCashMonth(month).to)).toEqual([
      '2024-02-29',
      '2023-02-28',
      '2024-12-31',
    ]);
    expect(taxWith({ internal: 1 })).toEqual(taxSummary);
    expect(taxWith({ tax_country: 'pk' }).tax_country).toBeNull();
    // The status has to follow from the difference: 0.01 with false is consistent, while the table
    // refuses either change made alone.
    expect(taxWith({ output_difference: '0.01', reconciled: false }).reconciled).toBe(false);
    expect(cashWith({ internal: 1 })).toEqual(cashFlow);
  });

  const otherReport = 'Report currency, dates or reconciliation status do not match';
  // The first report is wrong twice, in its currency and in a null net tax. The sentence about the
  // currency must win, so that check comes before the figures are read.
  test.each<Refused>([
    ['Choose a valid month', () => taxCashMonth('2024-13')],
    ['Choose a valid month', () => taxCashMonth('2024-1')],
    [otherReport, () => readTaxCashTax({ ...taxSummary, net_tax: null }, 'USD', march)],
    [otherReport, () => readTaxCashFlow(cashFlow, 'PKR', taxCashMonth('2026-04'))],
    ['Tax reconciliation status is inconsistent', () => taxWith({ output_difference: '0.01' })],
    ['Tax reconciliation status is inconsistent', () => taxWith({ reconciled: false })],
    ['Tax rate identity is unavailable', () => taxWith({ output: { ...taxSummary.output, rates: [rate, rate] } })],
    [
      'Tax rate identity is unavailable',
      () => taxWith({ input: { ...taxSummary.input, rates: [{ ...rate, rate_bps: '17.5' }] } }),
    ],
    ['Cash flow reconciliation status is inconsistent', () => cashWith({ reconciled: false })],
  ])('%s', (sentence, read) => {
    expect(refusal(read)?.message).toBe(sentence);
  });
});

describe('integrations', () => {
  test('are read without anything secret', () => {
    expect(readEndpoints([{ ...endpoint, description: null }])).toEqual([
      {
        id: endpoint.id,
        address: 'https://shop.example:8443/hooks',
        description: '',
        event_types: ['sale.posted'],
        active: true,
        payload_mode: 'identity',
        created_at: endpoint.created_at,
      },
    ]);
    // 700 is not an HTTP status and becomes null. The error text may name internal addresses, so
    // just the fact of an error is passed on. toMatchObject ignores extra fields, which is why the
    // absence of last_error is checked separately.
    const [failed] = readDeliveries([{ ...delivery, last_status_code: 700, last_error: 'Timed out at 10.0.0.1' }]);
    expect(failed).toMatchObject({ last_status_code: null, has_error: true });
    expect(failed).not.toHaveProperty('last_error');
    // The version is checked to be readable and then dropped from the result.
    const { schema_version: _, ...counters } = health;
    expect(readIntegrationHealth(health)).toEqual(counters);
    expect(integrationTime('2025-01-31T10:00:00.123+05:00')).toBe('2025-01-31T10:00:00.123+05:00');
  });

  const secret = 'Integration list contains unexpected identity or credential data';
  // The name of the field decides, whatever its value, and case, hyphens and underscores make no
  // difference. Times must be real and complete: 30 February, hour 25, missing seconds and four
  // digits of a fraction are refused, while three digits with an offset are accepted above and
  // returned unchanged.
  test.each<Refused>([
    [secret, () => readCredentials([credential, credential])],
    ...['accessToken', 'api_key', 'API-KEY', 'clientSecret'].map(
      (name): Refused => [secret, () => readCredentials([{ ...credential, [name]: 'x' }])],
    ),
    ['Integration identity is invalid', () => readCredentials([{ ...credential, id: '7' }])],
    ['Webhook address is invalid', () => readEndpoints([{ ...endpoint, url: 'ftp://shop.example' }])],
    ['Webhook address is invalid', () => readEndpoints([{ ...endpoint, url: '/hooks' }])],
    ['Webhook status is unavailable', () => readEndpoints([{ ...endpoint, payload_mode: 'none' }])],
    ['Webhook delivery confirmation is unavailable', () => readDeliveries([{ ...delivery, delivered_at: null }])],
    ['Integration counter is unavailable', () => readIntegrationHealth({ ...health, webhooks: {} })],
    ['Integration health version is unavailable', () => readIntegrationHealth({ ...health, schema_version: 2 })],
    ['Integration text is unavailable', () => integrationTime(undefined, true)],
    ...['2025-02-30T10:00:00Z', '2025-01-31T10:00Z', '2025-01-31T10:00:00.1234Z', '2025-01-31T25:00:00Z'].map(
      (time): Refused => ['Integration time is invalid', () => integrationTime(time)],
    ),
  ])('%s', (sentence, read) => {
    expect(refusal(read)?.message).toBe(sentence);
  });
});
