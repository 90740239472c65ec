import { element } from '../../core/element.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf, isList } from '../answers/answer-reading.ts';
import type { UKFrame } from './workspace-frame.ts';

export interface RecordedHistory {
  /** `after` is 0 for the first page. */
  path(after: number): string;
  /** Draws one record at the end of the parent. */
  row(parent: HTMLElement, row: Fields): unknown;
  readonly empty: string;
  /** The button for the next page. */
  readonly more: string;
  /** A further page couldn't be read. */
  readonly failed: string;
}

/** Lists what was recorded in a workspace, page by page. Fails with the first page. */
export async function listHistory(
  { get, note, button, say, active }: UKFrame,
  parent: Element,
  { path, row, empty, more, failed }: RecordedHistory,
): Promise<void> {
  const list = element('div', { class: 'uk-history' });
  parent.append(list);

  async function load(after: number): Promise<void> {
    const { rows, next_revision: next } = fieldsOf(await get(path(after)));
    if (!isList(rows)) throw new Error('The history cannot be read.');
    if (!list.isConnected) return;
    for (const known of rows) row(list, fieldsOf(known));
    if (after === 0 && rows.length === 0) note(list, empty);
    if (typeof next !== 'number') return;
    const further = button(more, async () => {
      if (further.disabled) return;
      further.disabled = true;
      try {
        await load(next);
        further.remove();
      } catch (error) {
        if (active()) say(failed, reasonOf(error));
        further.disabled = false;
      }
    });
    list.append(further);
  }
  await load(0);
}
