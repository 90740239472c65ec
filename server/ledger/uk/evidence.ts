import { taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { businessDay } from '../../../packages/shared/business-day.ts';
import { isUnderUKLaw } from '../../../packages/shared/countries.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { administers } from '../../../public/shared/roles.ts';
import { recordChange } from '../../business/audit.ts';
import { id, Misfit, record, whole } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall, Reader } from '../../http/route.ts';
import { bodyDigest } from '../../http/submissions.ts';
import type { Migration } from '../../store/migrations.ts';
import { taxLocations } from '../tax/tax-locations.ts';
import { needSame } from '../versions.ts';

/**
 * What a business in the United Kingdom keeps to account for its company, its VAT and its year. It is one book of evidence with
 * many streams; each accepted write is the next revision of its stream and never changes. Nothing is filed from here.
 *
 * ```ts
 * get('/compliance/uk-vat/profile', (call) => {
 *   needUK(call);
 *   const latest = latestEvidence(call, 'profile');
 *   return { revision: latest?.revision ?? 0, … };
 * }),
 *
 * post('/compliance/uk-vat/profile', { body: evidenceBody }, (call) => {
 *   needUK(call);
 *   const stream = { stream: 'profile', kind: 'profile', stale: 'UK_VAT_STALE' };
 *   return tellEvidence(recordEvidence(call, stream, call.body, (latest) => {
 *     const profile = readBody(readProfile, call.body.data); // refuses what can't be kept; its tidied values go nowhere
 *     return { payload: { ...call.body.data, exceptions: … } };
 *   }));
 * }),
 * ```
 *
 * The function that makes the payload runs once, in the transaction of the write: it may post documents too, and is not called
 * for a request that comes again. **Keep `data` in the payload exactly as it was sent**, not trimmed, sorted or rewritten: the page
 * lets go of its stored request only when the answer holds what it sent.
 */
export interface Evidence {
  readonly id: string;
  readonly stream: string;
  /** 1 for the first of its stream, and one more each time. */
  readonly revision: number;
  readonly kind: string;
  readonly stage: string | null;
  /** The journal entry that it is about, or that it posted. */
  readonly source_entry_id: string | null;
  readonly created_by: string;
  readonly created_at: string;
  readonly payload: Payload;
}

export type Payload = Readonly<Record<string, unknown>>;

export const ukEvidenceMigration: Migration = {
  id: '2026-12-28 uk evidence',
  sql: `
    CREATE TABLE server_uk_evidence (
      seq INTEGER PRIMARY KEY,
      id TEXT NOT NULL UNIQUE,
      stream TEXT NOT NULL,
      revision INTEGER NOT NULL,
      kind TEXT NOT NULL,
      stage TEXT,
      source_entry_id TEXT,
      created_by TEXT NOT NULL,
      created_at TEXT NOT NULL,
      payload TEXT NOT NULL,
      asked TEXT NOT NULL,
      UNIQUE (stream, revision)
    );
    CREATE INDEX server_uk_evidence_of_entry ON server_uk_evidence (source_entry_id);
    CREATE VIEW server_uk_latest_evidence AS SELECT * FROM server_uk_evidence e
      WHERE revision = (SELECT MAX(revision) FROM server_uk_evidence WHERE stream = e.stream);`,
};

/** Only owners and administrators may go on, and only in a business that is taxed in the United Kingdom today. */
export function needUK(call: Pick<ReadCall, 'role' | 'book' | 'now'>): void {
  if (!administers(call.role)) {
    refuse(403, 'FORBIDDEN', 'Only the owner or an administrator works with the UK records of the business.');
  }
  if (!isUnderUKLaw(taxLocationOn(taxLocations(call), ukToday(call)))) {
    refuse(409, 'UK_COUNTRY_REQUIRED', 'This business is not taxed in the United Kingdom today.');
  }
}

/** The day in London. */
export const ukToday = ({ now }: Pick<ReadCall, 'now'>): string => businessDay(now, 'Europe/London');

/** A member of a body that is kept as it was sent. */
export const asSent: Reader<Payload> = (value) => {
  if (!isRecord(value)) throw new Misfit('must be a record');
  return value;
};

/** The body of a write that only records evidence. */
export const evidenceBody = record({ id, expected_revision: whole(), data: asSent });

/** The stream that a write continues. */
export interface Stream {
  readonly stream: string;
  readonly kind: string;
  /** What its workspace calls a write on an older revision than the latest. */
  readonly stale: string;
}

/** A write as the page sends it. What the page names `revision`, as with a draft, is none of this stream's. */
export interface EvidenceRequest {
  /** Chosen by the page; the same for every repeat. */
  readonly id: string;
  readonly expected_revision: number;
}

export type NewEvidence = Pick<Evidence, 'payload'> & Partial<Pick<Evidence, 'stage' | 'source_entry_id'>>;

/** Adds the next revision of a stream. A request that comes again gets what it wrote; another one under its id is refused. */
export function recordEvidence(
  call: Call,
  { stream, kind, stale }: Stream,
  request: EvidenceRequest,
  make: (latest: Evidence | undefined) => NewEvidence,
): Evidence {
  const { id: requestId, expected_revision: seen } = request;
  const asked = bodyDigest([stream, kind, request]);
  const known = call.book.get('SELECT * FROM server_uk_evidence WHERE id = ?', [requestId]);
  if (known) {
    needSame(known.asked === asked);
    return readRow(known);
  }

  const latest = latestEvidence(call, stream);
  if ((latest?.revision ?? 0) !== seen) {
    refuse(409, stale, 'Somebody else changed this record meanwhile. Compare the latest revision before you save.');
  }
  const { payload, stage = null, source_entry_id = null } = make(latest);
  insert(call.book, 'server_uk_evidence', {
    id: requestId,
    stream,
    kind,
    stage,
    source_entry_id,
    asked,
    revision: seen + 1,
    created_by: call.session.personId,
    created_at: call.now.toISOString(),
    payload: JSON.stringify(payload),
  });
  recordChange(call, {
    entity: 'uk_evidence',
    id: requestId,
    action: latest ? 'update' : 'create',
    reference: stream,
    after: { revision: seen + 1, ...(stage && { stage }) },
  });
  return findEvidence(call, requestId) as Evidence;
}

/** Evidence as the workspaces are told it: always with the word that nothing was filed. */
export const tellEvidence = <Told extends object>(told: Told) => ({ ...told, ...UNFILED });

export const UNFILED = { filing_ready: false, external_submission_performed: false } as const;

type Reading = Pick<ReadCall, 'book'>;

export const latestEvidence = ({ book }: Reading, stream: string): Evidence | undefined =>
  readRowOf(book.get('SELECT * FROM server_uk_evidence WHERE stream = ? ORDER BY revision DESC LIMIT 1', [stream]));

export const findEvidence = ({ book }: Reading, evidenceId: string): Evidence | undefined =>
  readRowOf(book.get('SELECT * FROM server_uk_evidence WHERE id = ?', [evidenceId]));

const REVISIONS_ON_A_PAGE = 25;

/** The revisions of a stream after this one, oldest first. `next_revision` is the `after_revision` of the next page. */
export function evidenceHistory({ book }: Reading, stream: string, after = 0) {
  const rows = book.all(
    'SELECT * FROM server_uk_evidence WHERE stream = ? AND revision > ? ORDER BY revision LIMIT ?',
    [stream, after, REVISIONS_ON_A_PAGE + 1],
  );
  const page = rows.slice(0, REVISIONS_ON_A_PAGE).map(readRow);
  return { rows: page, next_revision: rows[REVISIONS_ON_A_PAGE] ? (page.at(-1)?.revision ?? null) : null };
}

const readRowOf = (row: SqlRow | undefined) => row && readRow(row);

const textOrNull = (value: unknown) => (value === null || value === undefined ? null : String(value));

/** For rows that are selected from `server_uk_evidence` or `server_uk_latest_evidence` in another way. */
export const readRow = (row: SqlRow): Evidence => ({
  id: String(row.id),
  stream: String(row.stream),
  revision: Number(row.revision),
  kind: String(row.kind),
  stage: textOrNull(row.stage),
  source_entry_id: textOrNull(row.source_entry_id),
  created_by: String(row.created_by),
  created_at: String(row.created_at),
  payload: JSON.parse(String(row.payload)) as Payload,
});
