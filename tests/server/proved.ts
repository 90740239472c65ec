import { expect } from 'vitest';
import { confirmResult } from '../../public/services/recovery/submission-results/confirm-result.ts';
import { installPageMoney } from '../shared/money/fixture.ts';
import type { Answer, Client } from './harness.ts';

installPageMoney('PKR');

/** Posts a write whose answer must prove it, as the pages ask for; and the same one again, which must change nothing. */
export async function proved(client: Client, path: string, body: object): Promise<Answer> {
  const { id: user } = await client.get('/auth/me');
  const answer = await client.post(path, body);
  const before = await client.get('/ledger/trial-balance');
  const again = await client.post(path, body);
  for (const one of [answer, again]) confirmResult(one, { path, body }, () => user);
  expect(await client.get('/ledger/trial-balance')).toEqual(before);
  expect(before.balanced).toBe(true);
  return answer;
}

/** Posts once what a repeat without its key would do again. The answer must prove it, as the pages ask for. */
export async function shown(client: Client, path: string, body: object): Promise<Answer> {
  const { id: user } = await client.get('/auth/me');
  const answer = await client.post(path, body);
  confirmResult(answer, { path, body }, () => user);
  return answer;
}

/** What stands on these accounts, debits above zero. */
export async function balances(client: Client, ...codes: string[]): Promise<string[]> {
  const { rows } = await client.get('/ledger/trial-balance');
  return codes.map((code) => {
    const { net_debit, net_credit } = rows.find((row: Answer) => row.code === code) ?? {};
    const isNothing = !net_debit || (Number(net_debit) === 0 && Number(net_credit) === 0);
    return isNothing ? '0' : Number(net_credit) > 0 ? `-${net_credit}` : net_debit;
  });
}

/** Customers, suppliers and the stock must come to what the accounts say that stand for them. */
export async function expectAgreement(client: Client): Promise<void> {
  const minor = (amounts: unknown[]) => amounts.reduce<number>((sum, one) => sum + Math.round(Number(one) * 100), 0);
  const on = async (...codes: string[]) => minor(await balances(client, ...codes));
  const totalOf = async (path: string, field: string) =>
    minor((await client.get(path)).map((row: Answer) => row[field]));
  expect({
    customers: await totalOf('/customers', 'balance'),
    suppliers: await totalOf('/suppliers', 'balance'),
    stock: await totalOf('/locations', 'value'),
  }).toEqual({
    customers: await on('1100', '2150', '2170'),
    suppliers: 0 - (await on('2000', '1160')),
    stock: await on('1200'),
  });
}
