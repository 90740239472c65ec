/*
 * Reads a stocked shop's party lists, invoice, bill and advance from a test server and passes each
 * answer through the parsers the pages use. Those parsers take the raw answer together with what
 * the caller expects of it, and throw when the two disagree. Each test signs up its own owner and
 * fills the shop first, because the ids it asks for come from the map that openFullShop returns,
 * keyed by route.
 */
import { expect } from 'vitest';
import { renderAccountingPdf } from '../../public/services/papers/accounting-pdf.ts';
import { type TradeSelection, tradePaper } from '../../public/services/papers/trade-document.ts';
import { readAdvance } from '../../public/services/parties/advance-contract.ts';
import {
  PARTY_LISTS,
  type PartyList,
  type PartyRecords,
  pathOfList,
  readPartyRecords,
} from '../../public/services/parties/party-records.ts';
import { installPageMoney } from '../shared/money/fixture.ts';
import { openFullShop } from './full-shop.ts';
import { type Client, test } from './harness.ts';

installPageMoney('PKR');

/**
 * The party, page and currency are handed to the parser as well as the request, so the answer is
 * read against what was asked for.
 */
const read = async (owner: Client, list: PartyList, partyId: string, page = 1): Promise<PartyRecords> =>
  readPartyRecords(await owner.get(pathOfList(list, partyId, page)), list, { partyId, currency: 'PKR', page });

test('the page of a customer or supplier reads every list of their papers, and each paper whole', async ({
  server,
}) => {
  const owner = await server.signUp();
  const shop = await openFullShop(owner);
  const papers: unknown[] = [];
  for (const [side, lists] of Object.entries(PARTY_LISTS)) {
    const partyId = shop[`/${side}`] ?? '';
    for (const [name, list] of Object.entries<PartyList>(lists)) {
      const { rows } = await read(owner, list, partyId);
      expect(rows, `${side} ${name}`).not.toEqual([]);
      // Returns and orders have rows but carry no amount, so a reader must allow for its absence.
      if (name === 'returns' || name === 'orders') expect(rows[0]?.amount).toBeUndefined();
    }

    // The kind plus an "s" serves both as the key of the id in the shop and as the route:
    // "invoice" gives /invoices.
    const kind = side === 'customers' ? 'invoice' : 'bill';
    const selection: TradeSelection = { kind, id: shop[`/${kind}s`] ?? '', partyId, party: 'Ayesha', currency: 'PKR' };
    const answer = await owner.get(`/${kind}s/${selection.id}`);
    const { content, due } = tradePaper(answer, selection);
    papers.push([due, content.totals]);
    expect(await renderAccountingPdf({ ...content, business: 'Corner shop' })).toBeInstanceOf(Uint8Array);
    // Only the party differs here, so the refusal comes from comparing the answer with the
    // selection.
    expect(() => tradePaper(answer, { ...selection, partyId: 'another' })).toThrow('does not match this party');
    // Nothing is due on what was taken back.
    const takenBack = tradePaper({ ...answer, status: 'void' }, selection).content;
    // A void paper keeps its total of 150.00 but loses the Paid and Due rows.
    expect(takenBack.totals).toEqual([['Total', '150.00']]);
    expect([content.title, takenBack.title].map((title) => title.endsWith(' (VOID)'))).toEqual([false, true]);
  }
  const totals = [
    ['Total', '150.00'],
    ['Paid', '50.00'],
    ['Due', '100.00'],
  ];
  // One entry per side, customers and suppliers alike: 150.00 less 50.00 paid leaves 100.00 due.
  expect(papers).toEqual([
    ['100.00', totals],
    ['100.00', totals],
  ]);
});

test('a payment that is ahead of its document says what it could settle, on its own side only', async ({ server }) => {
  const owner = await server.signUp();
  const shop = await openFullShop(owner);
  const [paymentId = '', partyId = ''] = [shop['/payments'], shop['/customers']];
  const answer = await owner.get(`/payments/${paymentId}/advance`);
  const mine = { paymentId, partyId, currency: 'PKR', isSupplier: false };
  const advance = readAdvance(answer, mine);
  expect(advance.available).toBe(4000n);
  // Comparing sets ignores order and repeats; a bill among the documents would fail it.
  expect(new Set(advance.documents.map(({ kind }) => kind))).toEqual(new Set(['invoice', 'sale']));
  expect(() => readAdvance(answer, { ...mine, isSupplier: true })).toThrow('Document direction');
  expect(() => readAdvance(answer, { ...mine, partyId: 'another' })).toThrow('does not match this payment');
  // This allocation names an invoice and a sale at once and has no document number. Reading it
  // throws instead of returning a partial advance.
  const part = { id: 'a', invoice_id: 'b', sale_id: 'c', document_no: null, amount_minor: '1' };
  expect(() => readAdvance({ ...answer, allocations: [part] }, mine)).toThrow('Allocation document is unavailable');
});
