/*
 * Compares what a device holds with what the server holds and checks the report that comes out.
 * The fixtures are one sound sale, payment and journal entry, and each case alters a copy of them
 * on one side. Differences between sound records become findings that ask for a review, while
 * evidence that is malformed or contradicts itself makes the comparison throw, so no report exists
 * for it.
 */
import { expect, test } from 'vitest';
import {
  installReconciliationEvidence,
  type RecoveryRecord,
} from '../../../public/services/sync/sync-reconciliation-evidence.ts';

const { compare } = installReconciliationEvidence();

const stock = { products: 1, digest: 'a'.repeat(64) };
/**
 * The quantity is left out because the two sides write it differently: qty_scaled '15000' on the
 * device is qty '1.5' on the server, a scale of 10,000.
 */
const item = { line_no: 1, product_id: 'rice', unit_price_minor: '100', line_total_minor: '150', cogs_minor: '90' };
const sale = {
  type: 'sale',
  id: 's',
  total_minor: '150',
  currency: 'PKR',
  sale_date: '2026-03-10',
  customer_id: null,
  items: [{ ...item, qty_scaled: '15000' }],
};
const payment = {
  type: 'payment',
  id: 'p',
  amount_minor: '50',
  currency: 'PKR',
  payment_date: '2026-03-10',
  party_id: 'ali',
  allocations: [{ sale_id: 's', amount_minor: '50' }],
};
const lines = [
  { line_no: 1, account_id: 'cash', party_id: null, debit_minor: '50', credit_minor: '0' },
  { line_no: 2, account_id: 'sales', party_id: null, debit_minor: '0', credit_minor: '50' },
];
const entry = {
  type: 'journal_entry',
  id: 'j',
  entry_date: '2026-03-10',
  currency: 'PKR',
  source_type: 'sale',
  source_id: 's',
  ...{
    lines,
    aging_context: {
      functional_currency: 'PKR',
      functional_lines: lines.map(({ line_no, debit_minor, credit_minor }) => ({
        line_no,
        currency: 'PKR',
        debit: debit_minor,
        credit: credit_minor,
      })),
    },
  },
};
const all = [sale, payment, entry];

/**
 * The extra fields go to the device's snapshot alone, which is how a case sets another shop,
 * version or stock against an unchanged server.
 */
const run = (device: readonly object[], server: readonly object[], more: object = {}) =>
  compare(
    { version: 2, tenantId: 'shop', records: device as RecoveryRecord[], stock, ...more },
    { tenantId: 'shop', complete: true, records: server as RecoveryRecord[], stock },
  );

test('the same records on both sides match, however the server writes quantities and orders lines', () => {
  const server = [{ ...sale, items: [{ ...item, qty: '1.5' }] }, payment, { ...entry, lines: [...lines].reverse() }];
  // Even a full match claims no more than equal identities and selected fields; financial
  // acceptance stays unproven.
  expect(run(all, server)).toEqual({
    version: 2,
    tenantId: 'shop',
    checked: 3,
    present: 3,
    findings: [],
    replayed: 0,
    status: 'IDENTITIES_AND_SELECTED_FIELDS_MATCH',
    financialAcceptance: 'NOT_PROVEN',
  });
});

const differing = (fields: string[]) => ({ status: 'FIELDS_DIFFER', fields });

// A null customer is a value of its own, so it differs from 'ali'; a null day is missing evidence
// and gets the weaker status.
test.each<[string, readonly object[], readonly object[], object]>([
  ['another amount', [sale], [{ ...sale, total_minor: '151' }], differing(['total_minor'])],
  ['a customer on one side', [sale], [{ ...sale, customer_id: 'ali' }], differing(['customer_id'])],
  ['another quantity', [sale], [{ ...sale, items: [{ ...item, qty: '2' }] }], differing(['detail_evidence'])],
  [
    'a missing day',
    [sale],
    [{ ...sale, sale_date: null }],
    { status: 'INCOMPLETE_FIELDS_REVIEW', fields: ['sale_date'] },
  ],
  ['only the shell knows it', [{ type: 'sale', id: 's' }], [sale], { status: 'IDENTITY_ONLY_REVIEW' }],
  ['no id', [{ type: 'sale', id: null }], [], { status: 'NO_STABLE_ID' }],
  ['another kind', [{ type: 'quote', id: 'q' }], [], { status: 'UNSUPPORTED_REVIEW' }],
  ['not on the server', [sale], [], { status: 'MISSING_ON_SERVER' }],
  ['not on the device', [], [sale], { status: 'MISSING_ON_DEVICE' }],
])('%s needs a review', (_, device, server, finding) => {
  const report = run(device, server);
  expect(report.findings).toEqual([expect.objectContaining(finding)]);
  // A record found on both sides but differing isn't counted as present. Checked counts the
  // device's records, so it is 0 where only the server has the sale.
  expect(report).toMatchObject({ status: 'REVIEW_REQUIRED', present: 0, checked: device.length });
});

// Some rows are subtle: 1.00005 at a scale of 10,000 would be 10000.5, which isn't whole; an
// allocation may not name both a sale and an invoice; and a journal line may not carry a debit and
// a credit at once.
test.each<[string, readonly object[], readonly object[], object?]>([
  ['different shops', [], [], { tenantId: 'other' }],
  ['Unsupported recovery snapshot version', [], [], { version: 3 }],
  ['Server snapshot contains duplicate identities', [], [sale, sale]],
  ['Local snapshot contains duplicate identities', [sale, sale], [sale]],
  ['Recovery money must be exact strings', [{ ...sale, total_minor: '-1' }], [sale]],
  ['Recovery quantity must be an exact decimal string', [sale], [{ ...sale, items: [{ ...item, qty: '1.00005' }] }]],
  [
    'Recovery allocation target is ambiguous',
    [payment],
    [{ ...payment, allocations: [{ sale_id: 's', invoice_id: 'i', amount_minor: '50' }] }],
  ],
  ['exactly one positive debit or credit', [entry], [{ ...entry, lines: [{ ...lines[0], credit_minor: '50' }] }]],
  ['Journal evidence is unbalanced', [entry], [{ ...entry, lines: lines.slice(0, 1) }]],
])('unusable evidence: %s', (message, device, server, more) => {
  expect(() => run(device, server, more)).toThrow(message);
});

test('other stock is found by its digest alone', () => {
  // The product count is still 1 on both sides, so only the digest can give the difference away.
  const other = run([], [], { stock: { ...stock, digest: 'b'.repeat(64) } });
  expect(other.findings).toEqual([{ type: 'stock', id: null, ...differing(['quantity_digest']) }]);
  // An older snapshot of version 1 carries no stock, and that by itself is no finding.
  expect(run([], [], { version: 1, stock: undefined }).findings).toEqual([]);
});
