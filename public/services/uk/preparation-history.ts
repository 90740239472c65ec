/*
 * Lists the retained revisions of a case in a section of its own, with the paging left to
 * listHistory, which gets the path for what follows a given revision and the drawing of one row.
 * Each row opens to its origin and its download buttons.
 */
import { element } from '../../core/element.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { inWords } from './fields.ts';
import { historicalExports } from './preparation-export.ts';
import { listHistory } from './recorded-history.ts';
import type { UKFrame } from './workspace-frame.ts';

/** Every revision of a case, from the first on, each with its copies. */
export async function drawHistory(frame: UKFrame, casePath: string): Promise<void> {
  // Appended before the first wait, so the section keeps its place and the catch below has
  // somewhere to write.
  const area = element('section', {});
  frame.work.append(area);
  try {
    await listHistory(frame, area, {
      path: (after) => `${casePath}/history?after_revision=${after}`,
      row(parent, { id, revision, stage, created_at, created_by, source_entry_id: entry, payload }) {
        const facts = [
          `Actor ${created_by} · original event ${id}`,
          `Source digest ${fieldsOf(payload).source_digest}`,
          ...(entry ? [`Original journal ${entry}`] : []),
        ];
        // The journal line appears only for revisions that have a source entry.
        frame.entry(
          parent,
          `Revision ${revision} · ${inWords(stage)} · ${created_at}`,
          ...facts.map((fact) => element('p', { class: 'uk-code' }, fact)),
          ...historicalExports(frame, casePath, Number(revision)),
        );
      },
      empty: 'No retained evidence revisions for this period.',
      more: 'Load more preparation history',
      failed: 'History unavailable.',
    });
  } catch (error) {
    // Says nothing if the section was removed or the frame became inactive while loading.
    if (frame.active() && area.isConnected) frame.note(area, `History unavailable. ${reasonOf(error)}`);
  }
}
