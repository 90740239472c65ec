import { insert } from '../../../packages/database/insert.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { bodyDigest } from '../../http/submissions.ts';
import type { LedgerCall } from '../feed.ts';
import { needSame } from '../versions.ts';

/** The kinds of records, by the last segment of the path that makes them. */
const RECORD_KINDS = {
  'country-reviews': 'country_reviews',
  dispensers: 'dispensers',
  medicines: 'medicines',
  receipts: 'receipts',
  'batch-events': 'batch_events',
  writeoffs: 'writeoffs',
} as const;
export type RecordKind = (typeof RECORD_KINDS)[keyof typeof RECORD_KINDS];

export type Content = Readonly<Record<string, unknown>>;

/**
 * Keeps a record under the id that the page gave it, before `work` does what it stands for. The same one that comes again does
 * nothing; another one under its id is refused.
 */
export function keepRecord<Body extends { readonly id: string }>(
  call: Call,
  kind: RecordKind,
  body: Body,
  { content = body, work }: { readonly content?: Content; work?(): unknown } = {},
) {
  const { id } = body;
  const fingerprint = Buffer.from(bodyDigest(body), 'base64url').toString('hex');
  const known = findRecord(call, id);
  if (known) needSame(known.kind === kind && known.fingerprint === fingerprint);
  else {
    insert(call.book, 'server_pharmacy_records', {
      id,
      kind,
      fingerprint,
      content: JSON.stringify(content),
      recorded_at: call.now.toISOString(),
      recorded_by: call.session.personId,
    });
    work?.();
  }
  return tellRecord(call, kind, id, known !== undefined);
}

/** A record as the page proves it. */
export function tellRecord(call: LedgerCall, kind: string, id: string, replayed = true) {
  const row = findRecord(call, id);
  if (row?.kind !== kind) refuse(404, 'PHARMACY_RECORD_NOT_FOUND', 'There is no such pharmacy record.');
  const { fingerprint: request_fingerprint } = row;
  return {
    kind,
    id,
    replayed,
    request_fingerprint,
    currency: call.tenant.currency,
    record: { ...contentOf(row.content), id, request_fingerprint },
  };
}

const findRecord = ({ book }: LedgerCall, id: string) =>
  book.get('SELECT * FROM server_pharmacy_records WHERE id = ?', [id]);

export function contentOf(text: unknown): Content {
  const content: unknown = JSON.parse(String(text));
  return isRecord(content) ? content : {};
}
