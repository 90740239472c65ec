/*
 * Runs a posting through the handler of its own route inside `rehearse`, and reads from the
 * journal what it brought. The highest rowid found before the handler runs is the border: whatever
 * lies above it counts as the work of this posting, for the totals as for the lines. A refusal
 * with a status below 500 becomes a warning in the result, and any other error is thrown on.
 */
import type { SuggestedLine } from '../../../public/shared/instructions/review.ts';
import { rehearse } from '../../business/rehearse.ts';
import { refusalOf } from '../../http/errors.ts';
import { readBody } from '../../http/read.ts';
import type { Call, Route } from '../../http/route.ts';
import { moneyWriter } from '../amounts.ts';
import type { Posting, Preparation, Rehearsed } from './preparation.ts';

/**
 * Posts by the very route to which the form will send it, reads the entries that this brings, and takes it all back. So
 * the person sees what will be posted, and not what somebody thinks would be.
 */
export function rehearsePosting(
  routes: readonly Route[],
  { method = 'POST', path, params = {}, body }: Posting,
  { call, date, usual }: Pick<Preparation, 'date' | 'usual'> & { readonly call: Call },
): Rehearsed {
  const route = routes.find((one) => one.method === method && one.path === path);
  if (!route) throw new Error(`There is no route for ${method} ${path}`);
  // The handler receives this very array, so whatever it pushes can be read here once it has
  // returned.
  const warnings: Call['warnings'] = [];
  try {
    const post = () => {
      // An empty journal has no highest rowid; zero then lets all entries count as new.
      const before = Number(call.book.get('SELECT MAX(rowid) AS last FROM journal_entries')?.last ?? 0);
      const handle = route.handle as (call: object) => unknown;
      // The form asks whether a date that is far ahead is meant.
      const headers = { ...call.headers, idempotencyKey: undefined, confirmedDate: date };
      // The body goes through the route's own reader, so a field that the route would refuse is
      // refused here too.
      const sent = route.body ? readBody(route.body, body) : undefined;
      const answer = handle({ ...call, headers, params, query: undefined, body: sent, warnings, isRehearsal: true });
      const told = warnings.flatMap(({ message }) => message ?? []);
      // Totals and lines must be read inside `post`, while the entries still stand; after
      // `rehearse` there is nothing left to read.
      return { answer, entry: { ...totalsOf(call, before), lines: readLines(call, before, usual), warnings: told } };
    };
    return rehearse(call.book, post);
  } catch (error) {
    const { status, message } = refusalOf(error);
    if (status >= 500) throw error;
    return { entry: { warnings: [message] } };
  }
}

function readLines(call: Call, before: number, usual: ReadonlySet<string>): SuggestedLine[] {
  const money = moneyWriter(call);
  // Each line carries a debit or a credit, and the empty side is a bare '0' instead of formatted
  // money.
  const side = (minor: unknown) => (Number(minor) === 0 ? '0' : money(minor));
  return call.book
    .all(
      `SELECT a.id, a.code, a.name, p.display_name AS party, l.debit_minor, l.credit_minor
       FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id
         JOIN accounts a ON a.id = l.account_id LEFT JOIN parties p ON p.id = l.party_id
       WHERE e.rowid > ? ORDER BY e.rowid, l.line_no`,
      [before],
    )
    .map(({ id, code, name, party, debit_minor, credit_minor }) => ({
      code: String(code),
      name: String(name),
      ...(party !== null && { party: String(party) }),
      debit: side(debit_minor),
      credit: side(credit_minor),
      state: usual.has(String(id)) ? 'suggested' : 'verified',
    }));
}

/**
 * The sums travel as text, so large amounts keep all their digits, and COALESCE gives zero where
 * nothing was entered.
 */
function totalsOf(call: Call, before: number) {
  const totals = call.book.get(
    `SELECT CAST(COALESCE(SUM(l.debit_minor), 0) AS TEXT) AS debit, CAST(COALESCE(SUM(l.credit_minor), 0) AS TEXT) AS credit
     FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id WHERE e.rowid > ?`,
    [before],
  );
  const money = moneyWriter(call);
  return { total_debit: money(totals?.debit), total_credit: money(totals?.credit) };
}
