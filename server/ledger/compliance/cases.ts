/*
 * Keeps compliance cases as a chain of versions: each stage is inserted as a new row with the next
 * revision, and the view server_compliance_cases shows the highest one of each case. recordStage
 * is the way in for a new stage. It answers a repeated request first, then checks revision, order
 * of states, fields and the demands of that kind, and only then inserts. Filing evidence goes on
 * to affect the late taxes afterwards. keepRecorded carries the versions over when the books are
 * replaced.
 */
import { insert, insertAll } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { recordChange } from '../../business/audit.ts';
import { readBody } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { bodyDigest } from '../../http/submissions.ts';
import type { Migration } from '../../store/migrations.ts';
import { findMaster } from '../masters.ts';
import { readParty } from '../parties.ts';
import { wake } from '../sync/listeners.ts';
import { outliveFilings, settleLateTax } from '../tax/late-tax.ts';
import { needSame } from '../versions.ts';
import { eraseContact, needNoHold } from './erase-contact.ts';
import { leaveOutLater } from './filed-as-prepared.ts';
import { type CaseData, findWorkflow, nextStates, readCaseData, type Workflow } from './workflows.ts';

/** Matters that a business has to be able to account for. Every recorded stage is a version that never changes. */
export const complianceMigration: Migration = {
  id: '2026-12-28 compliance cases',
  sql: `
    CREATE TABLE server_compliance_versions (
      seq INTEGER PRIMARY KEY,
      id TEXT NOT NULL UNIQUE,
      case_id TEXT NOT NULL,
      revision INTEGER NOT NULL,
      kind TEXT NOT NULL,
      state TEXT NOT NULL,
      data TEXT NOT NULL,
      asked TEXT NOT NULL,
      created_by TEXT NOT NULL,
      created_at TEXT NOT NULL,
      UNIQUE (case_id, revision)
    );
    CREATE VIEW server_compliance_cases AS SELECT * FROM server_compliance_versions v
      WHERE revision = (SELECT MAX(revision) FROM server_compliance_versions WHERE case_id = v.case_id);`,
};

/** A stage as somebody records it, on the version that they saw. */
export interface Stage {
  /**
   * Names the version, not the case. The sender chooses it, so a request that is sent twice can be
   * recognized.
   */
  readonly id: string;
  readonly case_id: string;
  readonly kind: string;
  /**
   * The revision the person last saw, or 0 to open a new case.
   */
  readonly expected_revision: number;
  readonly state: string;
  readonly data: CaseData;
}

/**
 * Pages by seq, newest first, so a case moves to the front with each new stage. One row more than
 * the limit is read to learn whether another page follows. With a limit of 2 and rows 9, 7 and 4,
 * it gives 9 and 7 with the cursor "7", and the next page starts below 7, at 4.
 */
export function listCases({ book }: Pick<ReadCall, 'book'>, limit: number, before = Number.MAX_SAFE_INTEGER) {
  const rows = book.all(
    `SELECT c.*, p.display_name FROM server_compliance_cases c LEFT JOIN parties p ON p.id = c.data ->> 'party_id'
     WHERE c.seq < ? ORDER BY c.seq DESC LIMIT ?`,
    [before, limit + 1],
  );
  return {
    rows: rows.slice(0, limit).map((row) => ({ ...tellVersion(row), party_name: row.display_name })),
    next_cursor: rows[limit] ? String(rows[limit - 1]?.seq) : null,
  };
}

export const readCase = (call: Pick<ReadCall, 'book'>, id: string) =>
  tellVersion(findCase(call, id) ?? refuse(404, 'CASE_NOT_FOUND', 'There is no such compliance record.'));

const VERSIONS_ON_A_PAGE = 25;

/** What a case said from a version on, oldest first. */
export function caseHistory(call: Pick<ReadCall, 'book'>, id: string, after: number) {
  // Called for its refusal: an unknown case gets a 404 instead of an empty history.
  readCase(call, id);
  const rows = call.book.all(
    'SELECT * FROM server_compliance_versions WHERE case_id = ? AND revision > ? ORDER BY revision LIMIT ?',
    [id, after, VERSIONS_ON_A_PAGE + 1],
  );
  const versions = rows.slice(0, VERSIONS_ON_A_PAGE).map(tellVersion);
  // The last revision shown, to be passed as `after` next time. A case with 30 versions, read from
  // 0, gives 1 to 25 and then 25 as the cursor.
  return { case_id: id, versions, next_revision: rows[VERSIONS_ON_A_PAGE] ? versions.at(-1)?.revision : null };
}

/** What was recorded stays so, whichever books take the place of these. Gives what puts it into them. */
export function keepRecorded({ book }: Pick<ReadCall, 'book'>): () => void {
  // Read at once, while the old books are still there; the returned function runs when the new
  // ones are in place. The seq is dropped, so each row gets a new number there, and the order of
  // reading keeps them in sequence.
  const versions = book
    .all('SELECT * FROM server_compliance_versions ORDER BY seq')
    .map(({ seq: _, ...version }) => version);
  return () => {
    // Has to be read before the insert. Afterwards all ids would be there, and no filing would
    // count as one that these books lacked.
    const there = new Set(book.all('SELECT id FROM server_compliance_versions').map(({ id }) => id));
    insertAll(book, 'server_compliance_versions', {}, versions, 'ON CONFLICT DO NOTHING');
    const later = versions.filter(({ id, state }) => state === 'filed' && !there.has(id));
    outliveFilings(
      book,
      later.map(({ case_id }) => String(case_id)),
    );
  };
}

/** Erasing somebody's contact details is a stage of its own: it needs the password, and has another address. */
export const isErasure = ({ kind, state, data }: Pick<Stage, 'kind' | 'state' | 'data'>): boolean =>
  kind === 'privacy_request' && state === 'fulfilled' && data.request_type === 'erase_contact';

export function recordStage(call: Call, stage: Stage) {
  const { id, case_id, kind, expected_revision, state } = stage;
  const asked = bodyDigest(stage);
  // Comes before the check of the revision: a request that is repeated after it succeeded still
  // carries the old revision, and would be refused as stale. The digest covers the whole stage as
  // it was sent.
  const known = call.book.get('SELECT * FROM server_compliance_versions WHERE id = ?', [id]);
  if (known) {
    needSame(known.asked === asked);
    return tellVersion(known);
  }

  const workflow = findWorkflow(kind);
  const row = findCase(call, case_id);
  const latest = row && tellVersion(row);
  // A case that doesn't exist counts as revision 0. If the latest is 3, only a stage that expects
  // 3 passes, and it becomes 4.
  if ((latest?.revision ?? 0) !== expected_revision) {
    refuse(409, 'COMPLIANCE_STALE', 'Somebody else recorded a stage of this case meanwhile.');
  }
  const next = latest ? nextStates(workflow, latest.state) : [workflow.initial_state];
  if (latest && latest.kind !== kind) refuseOther();
  if (!next.includes(state)) refuse(422, 'COMPLIANCE_STAGE', 'This stage does not follow the present one.');
  const data = readBody((given) => readCaseData(workflow, state, given as CaseData), stage.data);
  // Fixed fields are compared by identity, so they have to be plain values such as text or
  // numbers; a list parsed from JSON never equals another.
  if (latest && workflow.fixed?.some((key) => latest.payload[key] !== data[key])) refuseOther();
  // Gets the data as read, not as sent. A check may also act: that of a privacy request erases the
  // contact details.
  CHECKS[kind]?.(call, { ...stage, data }, workflow);

  insert(call.book, 'server_compliance_versions', {
    id,
    case_id,
    kind,
    state,
    asked,
    revision: expected_revision + 1,
    data: JSON.stringify(data),
    created_by: call.session.personId,
    created_at: call.now.toISOString(),
  });
  // The version has to be in the table by now. When no last entry was kept for the working digest,
  // leaveOutLater looks for the first version that records this digest, which may be this one.
  if (kind === 'filing_evidence') {
    if (state === 'filed') leaveOutLater(call, data);
    if (state === 'withdrawn') settleLateTax(call.book);
    // Devices read which tax returns are filed together with the taxes.
    wake(call.tenant.id, 'tax');
  }
  recordChange(call, {
    entity: 'compliance_case',
    id: case_id,
    action: latest ? 'update' : 'create',
    reference: workflow.label,
    ...(latest && { before: { state: latest.state } }),
    after: { state },
  });
  return readCase(call, case_id);
}

const refuseOther = () =>
  refuse(409, 'COMPLIANCE_IDENTITY', 'This case is about another matter. Start a separate case for it.');

/** What a workflow asks beyond its fields. */
const CHECKS: Readonly<Record<string, (call: Call, stage: Stage, workflow: Workflow) => void>> = {
  privacy_request(call, stage, workflow) {
    const { case_id, state, data } = stage;
    // Who was cleared with the books since has nothing left here to tell or to erase.
    const party =
      stage.expected_revision === 0
        ? readParty(call, String(data.party_id))
        : findMaster(call, 'party', String(data.party_id));
    // A state that nothing follows closes the request.
    const isClosing = nextStates(workflow, state).length === 0;
    if (isClosing && data.legal_hold === true) {
      refuse(422, 'LEGAL_HOLD', 'A legal hold applies. Record its end before you close this request.');
    }
    if (
      state === 'fulfilled' &&
      data.request_type === 'access_contact' &&
      !(data.export_digest && data.delivery_reference)
    ) {
      refuse(422, 'INVALID_FIELD', 'Record the export digest and how the answer was delivered first.');
    }
    if (!party || !isErasure(stage)) return;
    // The new version isn't inserted yet, so the view still shows the previous stage of this case.
    // Its own id is left out, or a hold that this stage ends would still block the erasure.
    needNoHold(call, party, case_id);
    eraseContact(call, party);
  },

  filing_evidence({ today }, { state, data }) {
    // The last day itself is still running: a period that ends on the 31st can be filed from the
    // 1st on.
    if (state !== 'filed' || String(data.period_end) < today) return;
    refuse(422, 'PERIOD_RUNNING', 'These days aren’t over yet, so their return can’t be filed. Check the last day.', {
      field: 'period_end',
    });
  },

  retention_policy({ book }, { case_id, state, data }) {
    const { effective_from: from, effective_to: to } = data;
    if (to && String(to) < String(from)) refuse(422, 'INVALID_PERIOD', 'The first day must not come after the last.');
    if (state === 'withdrawn') return;
    // Two periods overlap when each begins no later than the other ends, and a missing end counts
    // as the far future. Days 1 to 10 and 10 to 20 share the 10th and are refused; 11 to 20 would
    // pass.
    const other = book.get(
      `SELECT 1 FROM server_compliance_cases WHERE kind = 'retention_policy' AND state <> 'withdrawn' AND case_id <> ?1
       AND data ->> 'effective_from' <= COALESCE(?3, '9999-12-31') AND COALESCE(data ->> 'effective_to', '9999-12-31') >= ?2`,
      [case_id, String(from), to ? String(to) : null],
    );
    if (other) refuse(409, 'COMPLIANCE_POLICY_OVERLAP', 'Another retention policy holds on some of these days.');
  },
};

const findCase = ({ book }: Pick<ReadCall, 'book'>, id: string) =>
  book.get('SELECT * FROM server_compliance_cases WHERE case_id = ?', [id]);

const tellVersion = ({ id, case_id, kind, state, revision, data, created_by, created_at }: SqlRow) => ({
  id,
  created_by,
  created_at,
  case_id: String(case_id),
  kind: String(kind),
  state: String(state),
  revision: Number(revision),
  /** Always false: the record is what the business says of itself. */
  independently_verified: false,
  payload: JSON.parse(String(data)) as CaseData,
});
