import { insert } from '../../packages/database/insert.ts';
import type { SqliteLike, SqlRow } from '../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { refusalOf } from '../http/errors.ts';
import { Refusal, refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import { answerAnew, refusedWith } from '../http/submissions.ts';
import { type Brought, movesAlike, warnOfEmptyCash, watchMoney } from '../ledger/money/moved-money.ts';
import { wake } from '../ledger/sync/listeners.ts';
import type { Migration } from '../store/migrations.ts';
import { correctedBy, tellCorrected } from './asked-correction.ts';
import { anyNameOf, recordChange } from './audit.ts';
import { rehearse } from './rehearse.ts';
import { permissionsOf } from './roles.ts';

/**
 * Returns and reversals change what is in the books already. Whoever may not approve such a correction asks for it, and
 * it waits, exactly as it was sent, for somebody who may:
 *
 * ```ts
 * post('/returns', { body }, correction('/returns', (call) => …)),
 * ```
 *
 * `mayPost` says who posts at once, where that isn't whoever may approve.
 */
export function correction<
  C extends Call & { readonly params: object; readonly body: unknown },
  Answer extends Outcome,
>(
  path: string,
  handle: (call: C) => Answer,
  mayPost = ({ role }: C): boolean => mayCorrect(role),
): (call: C) => Answer | Held {
  WORKS.set(path, handle as unknown as Work);
  return (call) => {
    if (mayPost(call)) {
      const posted = handle(call);
      if (!posted.replayed && GIVES_BACK.includes(path)) needFirst(call.book, requestOf(call, path));
      return posted;
    }
    // What can't be posted is refused now, not when a manager comes to approve it.
    const { value: outcome, brought } = rehearse(call.book, () => watchMoney(call, () => handle(call)));
    // It is in the books already, perhaps because somebody approved it.
    return outcome.replayed ? outcome : hold(call, path, { ...outcome, brought });
  };
}

/** Where a second request may be meant, and still pays twice if it is the same one. */
const GIVES_BACK = ['/returns', '/purchase-returns', '/customers/:id/refund', '/suppliers/:id/refund', '/credit-notes'];

type Work = (call: Call & { readonly params: unknown; readonly body: unknown }) => object;

/** What can be asked for, by its path. */
const WORKS = new Map<string, Work>();

export const mayCorrect = (role: string): boolean => permissionsOf(role).includes('correction.approve');

/** Who asked for a correction is told that it waits. */
export interface Held {
  readonly pending_approval: true;
  readonly approval_id: unknown;
  readonly message: string;
}

/** What a correction answers, as far as it matters here. */
interface Outcome {
  readonly replayed?: boolean;
  /** An amount as text. */
  readonly total?: unknown;
}

function requestOf({ session, body, ...call }: Call & { params: object; body: unknown }, work: string) {
  const params = call.params as Readonly<Record<string, string>>;
  return {
    work,
    path: work.replace(/:(\w+)/g, (_, name: string) => encodeURIComponent(params[name] ?? '')),
    params: JSON.stringify(params),
    body: JSON.stringify(body),
    requested_by: session.personId,
  };
}

function hold(
  call: Call & { params: object; body: unknown },
  work: string,
  { total, brought }: Outcome & { readonly brought: Brought },
): Held {
  const { book, session, now } = call;
  const request = requestOf(call, work);
  // What is taken back, or the record's own id, tells a repeat from a second correction that is the same.
  const isNamed = 'id' in call.params || (call.body as { id?: string } | undefined)?.id !== undefined;
  const known = isNamed ? findPending(book, request) : undefined;
  const id = known ?? uuidv7();
  if (!known && (takesBack(work) || GIVES_BACK.includes(work))) needFirst(book, request);
  if (!known) {
    const created_at = now.toISOString();
    const worth = typeof total === 'string' ? total : null;
    insert(book, 'server_approvals', {
      id,
      ...request,
      requested_role: session.role,
      created_at,
      total: worth,
      brought: JSON.stringify(brought),
    });
    wake(call.tenant.id, 'approval');
  }
  return {
    pending_approval: true,
    approval_id: id,
    message:
      'Sent for approval. A manager, admin or owner must approve this before it is posted; nothing has changed in the books yet.',
  };
}

/** A sale or a purchase needs approval only where it takes the place of another one. */
const takesBack = (work: string): boolean => work.endsWith('/reverse') || work === '/sales' || work === '/purchases';

/**
 * A document is taken back once. Money or goods may go back in parts, but who asks for a second part knows of the first: where
 * somebody else has asked, it would be given twice.
 */
function needFirst(book: SqliteLike, request: ReturnType<typeof requestOf>): void {
  const [subject, goods] = [correctedBy(request), goodsOf(request)];
  const isReversal = takesBack(request.work);
  const isSame = (other: SqlRow) =>
    correctedBy(other) === subject && (isReversal || !goods || goodsOf(other)?.some((one) => goods.includes(one)));
  // What somebody has to their credit goes back with the payment that brought it, too.
  const party = request.work.endsWith('/refund') ? subject : null;
  const isWaiting = book
    .all(
      `SELECT path, params, body, requested_by FROM server_approvals WHERE status = 'pending' AND (path = ?
         OR work = '/payments/:id/reverse' AND params ->> 'id' IN (SELECT id FROM payments WHERE party_id = ?))`,
      [request.path, party],
    )
    .filter(({ requested_by }) => isReversal || requested_by !== request.requested_by)
    .some((other) => other.path !== request.path || isSame(other));
  if (!isWaiting) return;
  const number = String(anyNameOf(book, subject) ?? '');
  if (isReversal) {
    refuse(409, 'APPROVAL_WAITING', ['The reversal of {number} waits for approval already.', { number }]);
  }
  refuse(409, 'APPROVAL_WAITING', [
    'The same was asked for {name} before, and waits for approval. Have that decided first, so that nothing is given back twice.',
    { name: number },
  ]);
}

/** The products that come back, where a request names some. */
const goodsOf = ({ body }: SqlRow): string[] | undefined =>
  JSON.parse(String(body)).items?.map((item: { product_id: string }) => item.product_id);

const findPending = (
  book: SqliteLike,
  { path, body, requested_by }: Readonly<Record<'path' | 'body' | 'requested_by', string>>,
) =>
  book.get("SELECT id FROM server_approvals WHERE status = 'pending' AND path = ? AND body = ? AND requested_by = ?", [
    path,
    body,
    requested_by,
  ])?.id;

export const approvalsMigrations: readonly Migration[] = [
  {
    id: '2026-12-27 approvals tell what they are worth',
    sql: 'ALTER TABLE server_approvals ADD COLUMN total TEXT',
  },
  {
    id: '2027-01-01 approvals tell what they bring',
    sql: 'ALTER TABLE server_approvals ADD COLUMN brought TEXT',
  },
];

/** The corrections that wait, the oldest first. */
export const listApprovals = (call: Call) =>
  call.book.all("SELECT * FROM server_approvals WHERE status = 'pending' ORDER BY created_at, id").map((row) => ({
    ...tellRequest(call, row),
    requested_by_name: call.people.find({ id: String(row.requested_by) })?.email ?? null,
    requested_role: row.requested_role,
    last_error: row.last_error,
    own: row.requested_by === call.session.personId,
  }));

/** How many requests would count between two days: once these are closed, whoever asked has to enter them again. */
export const countAsked = ({ book }: Pick<Call, 'book'>, start: string, end: string): number =>
  Number(
    book.get(
      "SELECT COUNT(*) AS n FROM server_approvals WHERE status = 'pending' AND brought ->> '$.date' BETWEEN ? AND ?",
      [start, end],
    )?.n,
  );

/** For so long people hear what became of their correction. */
const DECISION_DAYS = 7;

/** What the caller has asked for: it waits, or was decided lately. The latest comes first. */
export function listOwnRequests(call: Call) {
  const since = new Date(call.now.getTime() - DECISION_DAYS * 86_400_000).toISOString();
  return call.book
    .all(
      `SELECT * FROM server_approvals
       WHERE requested_by = ? AND status <> 'withdrawn' AND (status = 'pending' OR decided_at > ?) ORDER BY created_at DESC, id`,
      [call.session.personId, since],
    )
    .map((row) => ({ ...tellRequest(call, row), rejection_reason: row.reason }));
}

const tellRequest = (call: Call, row: SqlRow) => ({
  id: row.id,
  method: 'POST',
  path: row.path,
  body: JSON.parse(String(row.body)),
  ...tellCorrected(call, row),
  currency: call.tenant.currency,
  created_at: row.created_at,
  status: row.status,
});

const PAYMENTS_SINCE =
  'What was paid for this has changed since it was asked. Reject it, so that whoever asked looks at it again.';

/** What whoever decides reads where the books have changed meanwhile: they have neither a date nor payments to choose. */
const CHANGED_SINCE: Readonly<Record<string, string>> = {
  PERIOD_CLOSED:
    'The period for which this was asked is closed. Reject it, so that it is entered again with a date in an open period.',
  PAYMENTS_CHANGED: PAYMENTS_SINCE,
  HAS_PAYMENTS: PAYMENTS_SINCE,
  COUNTED_SINCE:
    'These goods were counted since it was asked. Reject it, so that whoever asked says whether the stock stays as it was counted.',
};

/** Posts what was asked for, once. A correction that is refused goes on waiting, and says why. */
export function approve(call: Call, id: string, readDate?: string | null): unknown {
  const held = readApproval(call, id);
  if (held.status === 'approved') return JSON.parse(String(held.answer));
  if (held.status !== 'pending') refuse(409, 'APPROVAL_DECIDED', 'This request was decided already.');
  const work = WORKS.get(String(held.work));
  if (!work) refuse(409, 'APPROVAL_OUTDATED', 'This request can no longer be posted. Reject it and enter it again.');
  let now: Brought | undefined;
  try {
    return call.write(() => {
      // Whoever approves reads the day on which it counts, whatever it was when it was asked for.
      const body = { ...JSON.parse(String(held.body)), expected_reversal_date: undefined };
      const params = JSON.parse(String(held.params));
      // Goods that a customer brought back lie there since it was asked, and were counted with the others.
      const headers = { ...call.headers, waitedMs: call.now.getTime() - Date.parse(String(held.created_at)) };
      const { value: answer, brought } = watchMoney(call, () =>
        warnOfEmptyCash(call, () => work({ ...call, headers, params, body })),
      );
      now = brought;
      needAsRead(held, brought, readDate);
      const told = JSON.stringify(answer);
      decide(call, id, { status: 'approved', answer: told });
      answerAnew(call.book, waitingFor(held), { status: 200, answer: told });
      return answer;
    });
  } catch (error) {
    const refusal = refusalOf(error);
    const since = refusal.code && CHANGED_SINCE[refusal.code];
    const told = since ? new Refusal(409, refusal.code, since) : refusal;
    call.book.run('UPDATE server_approvals SET last_error = ? WHERE id = ?', [told.message, id]);
    // The next approval is of what is read from now on.
    if (now && refusal.code === READ_AGAIN) {
      call.book.run('UPDATE server_approvals SET brought = ? WHERE id = ?', [JSON.stringify(now), id]);
    }
    throw told === refusal ? error : told;
  }
}

const READ_AGAIN = 'APPROVAL_READ_AGAIN';

/** An approval does what both have read: who asked, and who approves. Earlier releases didn't keep what a request brings. */
function needAsRead({ brought }: SqlRow, now: Brought, readDate: string | null | undefined): void {
  const asked: Brought | undefined = brought ? JSON.parse(String(brought)) : undefined;
  if (asked && !movesAlike(asked, now)) refuse(409, 'PAYMENTS_CHANGED', PAYMENTS_SINCE);
  const isRead = JSON.stringify(asked) === JSON.stringify(now) && (readDate === undefined || readDate === now.date);
  if (isRead) return;
  refuse(409, READ_AGAIN, 'Read below what this does now, and on which day it counts. Then approve it again.');
}

export function reject(call: Call, id: string, reason: string): object {
  const held = readApproval(call, id);
  if (held.status !== 'pending') refuse(409, 'APPROVAL_DECIDED', 'This request was decided already.');
  decide(call, id, { status: 'rejected', reason });
  const refusal = new Refusal(409, 'APPROVAL_REJECTED', [
    'This was rejected, and nothing was posted: {reason}',
    { reason },
  ]);
  answerAnew(call.book, waitingFor(held), refusedWith(refusal));
  return { id, status: 'rejected' };
}

/** Whoever asked for the wrong thing takes it back, and can ask for the right one. */
export function withdraw(call: Call, id: string): object {
  const held = call.book.get('SELECT * FROM server_approvals WHERE id = ? AND requested_by = ?', [
    id,
    call.session.personId,
  ]);
  if (!held) refuse(404, 'APPROVAL_NOT_FOUND', 'There is no such request.');
  if (held.status === 'pending') {
    decide(call, id, { status: 'withdrawn' });
    const refusal = new Refusal(409, 'APPROVAL_WITHDRAWN', 'You have taken this request back, and nothing was posted.');
    answerAnew(call.book, waitingFor(held), refusedWith(refusal));
  } else if (held.status !== 'withdrawn') {
    refuse(409, 'APPROVAL_DECIDED', 'This request was decided already.');
  }
  return { id, status: 'withdrawn' };
}

/** Whoever asked may never have got the answer that it waits, and sends the same request again. */
const waitingFor = ({ id, path, requested_by }: SqlRow) => ({
  personId: String(requested_by),
  path: String(path),
  said: `"approval_id":"${id}"`,
});

function readApproval({ book, session }: Call, id: string): SqlRow {
  const held = book.get('SELECT * FROM server_approvals WHERE id = ?', [id]);
  if (!held) refuse(404, 'APPROVAL_NOT_FOUND', 'There is no such request.');
  // They may have been made a manager since.
  if (held.requested_by === session.personId) refuse(403, 'OWN_REQUEST', 'Somebody else decides about your request.');
  return held;
}

function decide(
  call: Call,
  id: string,
  { status, answer = null, reason = null }: { status: string; answer?: string | null; reason?: string | null },
): void {
  call.book.run(
    `UPDATE server_approvals SET status = ?, answer = ?, reason = ?, decided_by = ?, decided_at = ?, last_error = NULL
     WHERE id = ?`,
    [status, answer, reason, call.session.personId, call.now.toISOString(), id],
  );
  recordChange(call, { entity: 'correction', id, action: 'approve', after: { status } });
  wake(call.tenant.id, 'approval');
}
