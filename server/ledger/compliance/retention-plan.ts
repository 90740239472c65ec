/*
 * Lists one page of parties that have a contact field filled in and whose last activity falls on
 * or before a cut-off day. The policy in force on `asOf` sets that day, and the query, built at
 * load from CONTACTS, takes the latest of postings, documents and first record for a party. An
 * entry names the contact fields that are filled, not what they hold. `next_cursor` goes back in
 * as `after` to get the next page.
 */
import { CONTACTS } from '../../../packages/shared/contact-fields.ts';
import type { ReadCall } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import { partyBalances } from '../parties.ts';
import { OF_RECORD } from '../sync/told.ts';

const ON_A_PAGE = 100;

/** Postings and documents count, and at first that the record was made. */
const LAST_ACTIVITY = `
  WITH posted AS (
    SELECT l.party_id, MAX(e.entry_date) AS day FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
    WHERE l.party_id IS NOT NULL GROUP BY l.party_id
  ), named AS (
    SELECT party_id, document_date AS day FROM server_documents
    UNION ALL SELECT customer_id, sale_date FROM sales
    UNION ALL SELECT supplier_id, purchase_date FROM purchases
    UNION ALL SELECT d.details ->> 'party_id', e.expense_date FROM expenses e JOIN server_document_details d ON d.id = e.id
  ), written AS (
    SELECT party_id, MAX(day) AS day FROM named WHERE party_id IS NOT NULL GROUP BY party_id
  )
  SELECT p.id, p.party_type, p.display_name, ${CONTACTS.map((field) => `p.${field}`)},
    max(COALESCE(posted.day, ''), COALESCE(written.day, ''), COALESCE((SELECT substr(received_at, 1, 10) FROM server_feed
      WHERE ${OF_RECORD} = 'party' AND entity_id = p.id ORDER BY seq LIMIT 1), '')) AS last_activity
  FROM parties p LEFT JOIN posted ON posted.party_id = p.id LEFT JOIN written ON written.party_id = p.id
  WHERE p.tenant_id = ?1 AND p.sync_state <> 'deleted' AND p.id > ?2
    AND (${CONTACTS.map((field) => `p.${field} <> ''`).join(' OR ')})`;

/**
 * Whose contact details the business still keeps though nothing has happened for as long as its policy allows. Without a policy,
 * everybody is listed with their last day. Nothing is erased by it.
 */
export function readRetentionPlan(call: ReadCall, asOf: string, after = '') {
  const { book, tenant } = call;
  // Days are compared as ISO text, so a policy without an end is given the last day that sorts
  // after all real ones.
  const policy = book.get(
    `SELECT case_id, data ->> 'retain_months' AS retain_months, data ->> 'source_reference' AS source_reference
     FROM server_compliance_cases WHERE kind = 'retention_policy' AND state <> 'withdrawn'
       AND ?1 BETWEEN data ->> 'effective_from' AND COALESCE(data ->> 'effective_to', '9999-12-31')`,
    [asOf],
  );
  // With 24 months and 2026-03-10 the cut-off is 2024-03-10. Without a policy nothing is
  // subtracted and it stays `asOf`.
  const quietSince = shift(asOf, { months: 0 - Number(policy?.retain_months ?? 0) });
  // One row more than a page is asked for: a 101st row is not shown and only proves that another
  // page follows. Paging by id needs this order.
  const rows = book.all(`SELECT * FROM (${LAST_ACTIVITY}) WHERE last_activity <= ?3 ORDER BY id LIMIT ?4`, [
    tenant.id,
    after,
    quietSince,
    ON_A_PAGE + 1,
  ]);
  const balances = { customer: partyBalances(call, 'customer'), supplier: partyBalances(call, 'supplier') };
  // Whatever isn't named here lands in `kept`, so a column added to LAST_ACTIVITY must be taken
  // out by name or it is reported as a contact field.
  const contacts = rows.slice(0, ON_A_PAGE).map(({ id, party_type, display_name, last_activity, ...kept }) => ({
    id,
    party_type,
    name: display_name,
    last_activity: last_activity || null,
    kept: Object.keys(kept).filter((field) => kept[field]),
    has_balance: Boolean(balances[party_type === 'customer' ? 'customer' : 'supplier'].get(String(id))),
  }));
  return {
    as_of: asOf,
    policy: policy ?? null,
    quiet_since: quietSince,
    contacts,
    next_cursor: rows[ON_A_PAGE] ? String(contacts.at(-1)?.id) : null,
  };
}
