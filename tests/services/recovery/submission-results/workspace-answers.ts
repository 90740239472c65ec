/*
 * Holds workspace writes as data: a path, the body that was sent, an answer that proves it and the
 * answer fields that may vary. Fragments shared by several answers are declared first and spread
 * into the entries, so changing one fragment changes each entry that uses it. The same id
 * constants stand in body, path and answer, which is how an answer is tied to its request. Many
 * values come back in another form than they were sent: the company number ' sc 12' returns as
 * 'SC12', a null trading name as an empty string, and ' 1234567890 ' as '******7890'.
 */
import { archive, B, C, D, day, digest, E, F, P, type ProvenWrite, Q, USER } from './answers.ts';

/**
 * Spread into the tax and accounts answers. The posted VAT answers carry the pair twice, once at
 * the top and once inside `evidence`, since `evidence` spreads it too. No entry lists either flag
 * as free, so a changed flag that was still accepted would fail the test at both levels.
 */
const unfiled = { filing_ready: false, external_submission_performed: false };

// Pharmacy
const pharmacy = (kind: string, record: Record<string, unknown>) => ({
  kind,
  id: B,
  replayed: false,
  request_fingerprint: digest('a'),
  record: { id: B, request_fingerprint: digest('a'), ...record },
});
/**
 * The receipt sends these fields at the top of its body and gets them back under `record.terms`,
 * so the id appears three times in that answer: at the top, in `record` and in `terms`. Amounts
 * there return with fixed decimals, '2.5' as '2.5000' and '10' as '10.00', and must match by
 * value. The totals agree as well: 2.5 at 10 with no tax makes the expected 25.
 */
const batch = { id: B, medicine_id: C, batch_no: 'L-7', movement_date: day };

// Consolidation
const group = {
  title: 'Group',
  policy: 'Full',
  ownership_basis: 'All shares',
  chart: [{ code: '1000', type: 'asset' }],
  members: [{ tenant_id: C, share: 100 }],
};
/**
 * Both consolidation entries list `created_by` and `created_at` as free, so who saved the record
 * and when is no part of the proof. The UK fragments below also carry `created_by`, but their
 * entries don't free it, so there it has to be the signed-in user. In the papers entry the
 * elimination comes back with its keys in another order, which must not matter, and its two
 * digests differ, so that swapping them would show.
 */
const saved = { id: B, created_by: USER, created_at: '2024-03-01T10:00:00Z' };

// Rentals
const movement = { id: B, contract_id: P, reason: 'Key', currency: 'PKR' };

// UK preparation
const proof = { reviewer: 'A. Khan', source_reference: 'File 7', evidence_sha256: digest('e') };
/**
 * `id` repeats the id in the body, while `case_id` repeats the one in the path. The revision is
 * one above the `expected_revision` of 2 that `preparation` sends, so 3 is the only number that
 * fits. Each entry adds its own `kind`, `stage` and `source_entry_id`. The last is null for
 * drafts, transitions and reviews, and equals the id that was sent once something is posted.
 */
const caseRecord = { id: B, created_by: USER, revision: 3, ...unfiled, independently_verified: false, case_id: P };
/**
 * Body for each write that is answered with `caseRecord`; the two must stay one revision apart.
 * Text inside `data` may carry blanks at its ends: the transition sends ' A. Khan ' and 'B. Ali ',
 * and its review history returns both trimmed.
 */
const preparation = (data: Record<string, unknown>) => ({ id: B, expected_revision: 2, data });
/**
 * Common part of the payload for a provision and a settlement. The entries spread it and then add
 * a key that is also called `posting`, which repeats the data that was sent together with a `kind`
 * following from the path. The working digest has to be the one that was sent and the approver the
 * signed-in user, while `after_source_digest` is first known from the answer and is therefore
 * free.
 */
const posting = { working_digest: digest('b'), approval: { actor_id: USER }, after_source_digest: digest('c') };

// UK VAT
const evidence = { id: B, created_by: USER, ...unfiled };
/**
 * First evidence for a freshly posted document, hence revision 1. The posted entry is named three
 * times, in `posted_entry_id` around this object and in `source_entry_id` and `stream` within it,
 * and all must agree. Evidence on an existing journal builds its stream from the path id instead,
 * and a review builds it from its two dates, as in `review:from:to`.
 */
const newEvidence = { ...evidence, kind: 'source', revision: 1, source_entry_id: E, stream: `source:${E}` };
/**
 * A VAT line as it is answered; `rate_review_id` was not sent and comes back as null. The line
 * reaches its request through `line_key`: 'k1' leads to a binding, which names the document line
 * for a bill and the supplied line number for a sale. The return entry writes its line out by
 * hand, where -125 on the line is the negative of 125 in `return_basis`.
 */
const treated = { treatment: 'standard', base_policy: 'net', rate_review_id: null };

/**
 * Names in `free` use dots for nesting and skip list positions, so 'charges.id' covers both
 * charges. Amounts are sent as decimals and answered in minor units: a deposit of '50' becomes
 * '5000', and 100 plus 18.5 tax becomes '11850'. Outgoing movements turn negative, so a refund of
 * '100.00' is '-10000' and a write-off of '3' is '-3'. The contract sends April's charge before
 * March's and gets them back by date. The accounts transition path occurs twice; a lookup by path
 * finds the sign-off, not the export.
 */
export const WORKSPACE_WRITES: ProvenWrite[] = [
  {
    path: '/pharmacy/medicines',
    body: { id: B, name: 'Syrup', status: 'active', additional_sale_restrictions: false },
    answer: pharmacy('medicines', { name: 'Syrup', status: 'active', additional_sale_restrictions: false }),
    free: ['replayed'],
  },
  {
    path: '/pharmacy/receipts',
    body: { ...batch, quantity: '2.5', unit_cost: '10', tax_amount: '0', expected_total: '25' },
    answer: {
      ...pharmacy('receipts', {
        terms: { ...batch, quantity: '2.5000', unit_cost: '10.00', tax_amount: '0.00', expected_total: '25.00' },
      }),
      currency: 'PKR',
    },
    free: ['replayed'],
  },
  {
    path: '/pharmacy/writeoffs',
    body: { id: B, lot_id: C, movement_date: day, reason: 'Broken', quantity: '3', expected_cost: '30.5' },
    answer: {
      ...pharmacy('writeoffs', {
        lot_id: C,
        movement_date: day,
        reason: 'Broken',
        qty_delta: '-3',
        expected_cost_minor: '3050',
      }),
      currency: 'PKR',
    },
    free: ['replayed'],
  },

  {
    path: '/consolidation/groups',
    body: { id: B, ...group },
    answer: { ...saved, ...group },
    free: ['created_by', 'created_at'],
  },
  {
    path: `/consolidation/groups/${P}/papers`,
    body: {
      id: B,
      from: day,
      to: '2024-03-31',
      expected_source_digest: digest('a'),
      expected_report_digest: digest('b'),
      eliminations: [{ code: '1000', debit_minor: '5' }],
      reason: 'Loan',
    },
    answer: {
      ...saved,
      group_id: P,
      from: day,
      to: '2024-03-31',
      source_digest: digest('a'),
      report_digest: digest('b'),
      eliminations: [{ debit_minor: '5', code: '1000' }],
      reason: 'Loan',
      statutory_approval: false,
    },
    free: ['created_by', 'created_at'],
  },

  {
    path: '/rentals',
    body: { kind: 'car', identity: 'LEA-1', description: 'Blue' },
    answer: { id: C, version: 1, kind: 'car', identity: 'LEA-1', description: 'Blue', active: true },
    free: ['id'],
  },
  { path: `/rentals/${P}/archive`, ...archive },
  {
    path: '/contracts',
    body: {
      asset_id: C,
      customer_id: D,
      service_id: E,
      title: 'Car',
      start_date: day,
      end_date: '2024-04-30',
      deposit_amount: '50',
      charges: [
        { from_date: '2024-04-01', to_date: '2024-04-30', amount: '20' },
        { from_date: day, to_date: '2024-03-31', amount: '10' },
      ],
    },
    answer: {
      id: F,
      version: 1,
      asset_id: C,
      customer_id: D,
      service_id: E,
      title: 'Car',
      start_date: day,
      end_date: '2024-04-30',
      status: 'reserved',
      deposit_minor: '5000',
      charges: [
        { id: P, from_date: day, to_date: '2024-03-31', net_minor: '1000' },
        { id: Q, from_date: '2024-04-01', to_date: '2024-04-30', net_minor: '2000' },
      ],
    },
    free: ['id', 'charges.id'],
  },
  {
    path: `/contracts/${P}/status`,
    body: { expected_version: 4, status: 'returned', reason: 'Back', event_date: day },
    answer: { id: P, version: 5, status: 'returned', status_reason: 'Back', return_date: day },
  },
  {
    path: `/contracts/${P}/bill`,
    body: { charge_id: C, expected_net: '100', tax_amount: '18.5', invoice_date: day },
    answer: { contract_id: P, charge_id: C, sale_id: D, invoice_no: 'INV-1', net_minor: '10000', total_minor: '11850' },
    free: ['sale_id', 'invoice_no'],
  },
  {
    path: `/contracts/${P}/deposits`,
    body: {
      id: B,
      kind: 'refund',
      cash_account_id: C,
      liability_account_id: D,
      movement_date: day,
      amount: '100.00',
      reason: 'Key',
    },
    answer: {
      contract_id: P,
      replayed: false,
      held_minor: '0',
      movement: {
        ...movement,
        kind: 'refund',
        reverses_id: null,
        cash_account_id: C,
        liability_account_id: D,
        movement_date: day,
        delta_minor: '-10000',
      },
    },
    free: ['replayed', 'held_minor', 'movement.currency'],
  },
  {
    path: `/contracts/${P}/deposits/${Q}/reverse`,
    body: { id: B, reason: 'Key', expected_reversal_date: day },
    answer: {
      contract_id: P,
      replayed: false,
      held_minor: '0',
      movement: {
        id: B,
        contract_id: P,
        reason: 'Key',
        kind: 'reversal',
        reverses_id: Q,
        movement_date: day,
        delta_minor: '500',
      },
    },
    free: ['replayed', 'held_minor', 'movement.delta_minor'],
  },

  {
    path: '/compliance/uk-company',
    body: {
      id: B,
      expected_revision: 2,
      section: 'company',
      data: { company_number: ' sc 12', trading_name: null, tax: [{ kind: 'ct', utr: ' 1234567890 ' }] },
    },
    answer: {
      configured: true,
      event_id: B,
      revision: 3,
      section: 'company',
      entered_by: USER,
      ...nothingClaimed(),
      readiness: nothingClaimed(),
      profile: {
        company: { company_number: 'SC12', trading_name: '', tax: [{ kind: 'ct', utr_masked: '******7890' }] },
      },
    },
  },

  {
    path: `/compliance/uk-accounts/packages/${P}`,
    body: preparation({ framework: 'FRS 105', notes: '' }),
    answer: {
      ...caseRecord,
      kind: 'accounts',
      stage: 'draft',
      source_entry_id: null,
      payload: { config: { framework: 'FRS 105', notes: '' }, source_digest: digest('a') },
    },
    free: ['payload.source_digest'],
  },
  {
    path: `/compliance/uk-accounts/packages/${P}/transitions`,
    body: preparation({
      ...proof,
      reviewer: ' A. Khan ',
      package_digest: digest('a'),
      stage: 'directors_approved_for_issue',
      actual_director_signoff: true,
      director_name: 'B. Ali ',
      signed_on: day,
    }),
    answer: {
      ...caseRecord,
      kind: 'accounts',
      stage: 'directors_approved_for_issue',
      source_entry_id: null,
      payload: {
        package_digest: digest('a'),
        review_history: [
          {
            ...proof,
            actor_id: USER,
            stage: 'directors_approved_for_issue',
            actual_director_signoff_recorded: true,
            director_name: 'B. Ali',
            signed_on: day,
          },
        ],
      },
    },
  },
  {
    path: `/compliance/uk-accounts/packages/${P}/transitions`,
    body: preparation({ ...proof, package_digest: digest('a'), stage: 'exported', export_format: 'pdf' }),
    answer: {
      ...caseRecord,
      kind: 'accounts',
      stage: 'exported',
      source_entry_id: null,
      payload: {
        package_digest: digest('a'),
        review_history: [{ ...proof, actor_id: USER, stage: 'exported' }],
        export: { format: 'pdf', scope: 'members', sha256: digest('f') },
      },
    },
    free: ['payload.export.sha256'],
  },
  {
    path: `/compliance/uk-ct/computations/${P}/review`,
    body: preparation({ ...proof, working_digest: digest('b') }),
    answer: {
      ...caseRecord,
      kind: 'ct',
      stage: 'reviewed',
      source_entry_id: null,
      payload: { working_digest: digest('b'), review: { ...proof, actor_id: USER } },
    },
  },
  {
    path: `/compliance/uk-ct/computations/${P}/post-provision`,
    body: preparation({
      ...proof,
      working_digest: digest('b'),
      posting_date: day,
      approved_liability_minor: '900',
      rounding_policy: 'down',
    }),
    answer: {
      ...caseRecord,
      kind: 'ct',
      stage: 'provided',
      source_entry_id: B,
      payload: {
        ...posting,
        posting: {
          ...proof,
          kind: 'provision',
          posting_date: day,
          approved_liability_minor: '900',
          rounding_policy: 'down',
        },
      },
    },
    free: ['payload.after_source_digest'],
  },
  {
    path: `/compliance/uk-ct/computations/${P}/settlements`,
    body: preparation({
      ...proof,
      working_digest: digest('b'),
      posting_date: day,
      amount_minor: '900',
      cash_account_id: C,
    }),
    answer: {
      ...caseRecord,
      kind: 'ct',
      stage: 'settled',
      source_entry_id: B,
      payload: {
        ...posting,
        posting: { ...proof, kind: 'settlement', posting_date: day, amount_minor: '900', cash_account_id: C },
      },
    },
    free: ['payload.after_source_digest'],
  },

  {
    path: '/compliance/uk-vat/reviews',
    body: { id: B, expected_revision: 2, data: { from: day, to: '2024-05-31', note: '' } },
    answer: {
      ...evidence,
      revision: 3,
      kind: 'review',
      source_entry_id: null,
      stream: `review:${day}:2024-05-31`,
      payload: { from: day, to: '2024-05-31', note: '' },
    },
  },
  {
    path: `/compliance/uk-vat/journals/${P}`,
    body: { id: B, expected_revision: 0, data: { supply: 'goods' } },
    answer: {
      ...evidence,
      revision: 1,
      kind: 'source',
      source_entry_id: P,
      stream: `source:${P}`,
      payload: { supply: 'goods' },
    },
  },
  {
    path: `/compliance/uk-vat/bills/${P}/post`,
    body: {
      id: B,
      revision: '7',
      data: { tax_point: day, lines: [{ document_line_id: C, treatment: 'standard', base_policy: 'net' }] },
    },
    answer: {
      ...unfiled,
      family: 'bill',
      document_id: P,
      posted_entry_id: E,
      evidence: {
        ...newEvidence,
        payload: {
          tax_point: day,
          posting: {
            family: 'bill',
            document_id: P,
            document_revision: '7',
            request_sha256: digest('a'),
            line_bindings: [{ line_key: 'k1', document_line_id: C }],
          },
          lines: [{ line_key: 'k1', ...treated }],
        },
      },
    },
    free: ['evidence.payload.posting.request_sha256'],
  },
  {
    path: '/compliance/uk-vat/sales',
    body: {
      id: B,
      document: { id: C, currency: 'GBP' },
      data: { tax_point: day, lines: [{ line_no: 1, treatment: 'standard', base_policy: 'net' }] },
    },
    answer: {
      ...unfiled,
      family: 'sale',
      document_id: C,
      posted_entry_id: E,
      evidence: {
        ...newEvidence,
        payload: {
          tax_point: day,
          posting: {
            family: 'sale',
            document_id: C,
            request_sha256: digest('a'),
            document_intent: { id: C, currency: 'GBP' },
            line_bindings: [{ line_key: 'k1', supplied_line_no: 1, document_line_id: D }],
          },
          lines: [{ line_key: 'k1', ...treated, posted_row: { original_line_id: D, original_line_no: 1 } }],
        },
      },
    },
    free: ['evidence.payload.posting.request_sha256'],
  },
  {
    path: '/compliance/uk-vat/returns',
    body: {
      id: B,
      document: { id: C, sale_id: D, items: [{ original_line_id: F, quantity: '1' }] },
      data: { reason: 'Torn' },
    },
    answer: {
      ...unfiled,
      family: 'return',
      document_id: C,
      posted_entry_id: E,
      evidence: {
        ...newEvidence,
        payload: {
          reason: 'Torn',
          source_kind: 'partial_return',
          source_snapshot: { entry: { id: E } },
          original_evidence_id: P,
          posting: {
            family: 'return',
            document_id: C,
            original_sale_id: D,
            request_sha256: digest('a'),
            document_intent: { id: C, sale_id: D, items: [{ original_line_id: F, quantity: '1' }] },
          },
          lines: [
            {
              original_line_key: digest('d'),
              net_minor: '-125',
              tax_minor: '0',
              return_basis: {
                original_line_id: F,
                original_line_key: digest('d'),
                quantity: '1',
                net_minor: '125',
                tax_minor: '0',
              },
            },
          ],
        },
      },
    },
    free: ['evidence.payload.posting.request_sha256', 'evidence.payload.original_evidence_id'],
  },
];

/**
 * Has to stay a function declaration: the list above calls it while the module loads, which works
 * only because declarations are hoisted. A const arrow function in this place would throw before
 * any test ran.
 */
function nothingClaimed() {
  // Gives a new object on each call. The company answer uses two of them, one spread at its top
  // and one under `readiness`, and neither copy is free to change.
  return {
    vat_return_ready: false,
    companies_house_filing_ready: false,
    corporation_tax_return_ready: false,
    statutory_approval: false,
    government_connection: 'not_configured',
  };
}
