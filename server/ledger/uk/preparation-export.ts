/*
 * Writes the copies of a prepared case that are handed on, as JSON or as a page, and finds them
 * again later. The export step stores its text under the id of the revision being recorded and
 * gets the digest back. A later request looks for that stored text first, and the copy is written
 * anew only where none is kept. Both ways use one writer, which shows members the whole working
 * and other readers only the reviewed presentation.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { ExportFormat, ExportScope } from '../../../public/shared/uk/preparation-steps.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { sha256Of } from './digest.ts';
import { type Evidence, latestEvidence, type Payload, readRow, tellEvidence, UNFILED } from './evidence.ts';
import { compareSources, streamOf } from './preparation.ts';
import type { DeclaredPeriod, PreparationKind } from './preparation-kind.ts';
import { printed } from './printed-working.ts';
import { writeWorkingPage } from './working-page.ts';

/** The copies that people handed on, to the byte: a later release may write the same working in another way. */
export const ukExportsMigration: Migration = {
  id: '2026-12-28 uk exports',
  sql: `
    CREATE TABLE server_uk_exports (
      evidence_id TEXT NOT NULL,
      format TEXT NOT NULL,
      scope TEXT NOT NULL,
      content TEXT NOT NULL,
      PRIMARY KEY (evidence_id, format, scope)
    );`,
};

export interface Copy {
  readonly format: ExportFormat;
  readonly scope: ExportScope;
}

/** Writes the copy of a revision and keeps it. Gives its digest. */
export function keepExport(call: Call, evidence: Evidence, { format, scope }: Copy): string {
  const content = writeCopy(evidence, { format, scope });
  // This row goes in before the evidence row that it names, because that row's payload needs the
  // digest. The table has no foreign key, so the order works.
  insert(call.book, 'server_uk_exports', { evidence_id: evidence.id, format, scope, content });
  return sha256Of(content);
}

const MEDIA_TYPES = { json: 'application/json', html: 'text/html' } as const;

/** The copy of the latest revision, or of an earlier one. */
export function exportCase(
  call: ReadCall,
  kind: PreparationKind,
  periodId: string,
  { format, scope, revision }: Copy & { readonly revision?: number | undefined },
) {
  const { stream } = streamOf(kind, periodId);
  const evidence = revision === undefined ? latestEvidence(call, stream) : findRevision(call, stream, revision);
  if (!evidence) refuse(404, 'UK_PREPARATION_EMPTY', 'There is no such revision of this period.');
  const kept = call.book.get(
    'SELECT content FROM server_uk_exports WHERE evidence_id = ? AND format = ? AND scope = ?',
    [evidence.id, format, scope],
  );
  // A kept copy is found only under the format and scope that were exported: if revision 7 was
  // exported as JSON for members, its HTML is still written here.
  const content = kept ? String(kept.content) : writeCopy(evidence, { format, scope });
  // Together with scope and format this gives `uk-ct-2026-03-31-revision-4-members.json`, for
  // example.
  const name = `uk-${kind.kind}-${(evidence.payload.period as DeclaredPeriod).end}-revision-${evidence.revision}`;
  // A revision asked for by number counts as historical even when it is the latest. The sources
  // are compared only where no number was given.
  return tellEvidence({
    content,
    sha256: sha256Of(content),
    media_type: `${MEDIA_TYPES[format]};charset=utf-8`,
    filename: `${name}-${scope}.${format}`,
    // A working whose sources have changed is marked, so that nobody takes it for today's.
    historical: revision !== undefined || compareSources(call, kind, evidence).problem !== undefined,
  });
}

const findRevision = ({ book }: ReadCall, stream: string, revision: number): Evidence | undefined => {
  const row = book.get('SELECT * FROM server_uk_evidence WHERE stream = ? AND revision = ?', [stream, revision]);
  return row && readRow(row);
};

const TITLES = {
  accounts: 'UK statutory accounts preparation',
  ct: 'UK Corporation Tax working',
} as const;

const SCOPES = {
  members: 'Private member review',
  public: 'Public review copy — legal review required',
  filleted: 'Filleted review copy — legal review required',
} as const;

const NOTICE =
  'A working for private review. It is no filing, holds no opinion of an auditor and was accepted by no government service.';

function writeCopy({ kind, revision, stage, payload }: Evidence, { format, scope }: Copy): string {
  // `export` is left out because it holds the digest of this very text and joins the payload only
  // afterwards. A revision written again thus shows nothing that its kept copy couldn't have held.
  const { legal_name, period, export: _, ...working } = payload;
  const title = TITLES[kind as keyof typeof TITLES];
  const head = { title, copy: SCOPES[scope], company: legal_name, period, stage, revision };
  const content = scope === 'members' ? working : copyFor(scope, payload);
  if (format === 'html') return writeWorkingPage({ ...head, period: daysOf(payload) }, printed(content), NOTICE);
  return JSON.stringify(
    { ...head, notice: NOTICE, ...UNFILED, independently_verified: false, working: content },
    null,
    2,
  );
}

const daysOf = ({ period }: Payload) => {
  const { start, end } = period as DeclaredPeriod;
  return `${start} to ${end}`;
};

/** The part of the accounts that was reviewed for other eyes. */
function copyFor(scope: 'public' | 'filleted', { presentation }: Payload): Payload {
  // Without a reviewed entry for this scope the copy is refused. In the export step that happens
  // before the copy or the revision is inserted, so the stage isn't recorded either.
  const reviewed = (presentation as Readonly<Record<string, Payload>> | undefined)?.[scope];
  return (
    reviewed ??
    refuse(409, 'UK_COPY_NOT_REVIEWED', 'Nobody has reviewed what this copy may show. Record it in the draft.')
  );
}
