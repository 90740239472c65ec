import type { Platform } from '../../platform/platform.ts';
import { fieldsOf } from '../values/answer-reading.ts';
import { rowList } from './accounts-fields.ts';
import type { Column, Fields, PreparationTools, Row } from './preparation-tools.ts';

/** Makes the `schedule` of the tools: rows that people add and remove, each with the same required fields. */
export function scheduleWith(tools: () => PreparationTools, { random }: Platform): PreparationTools['schedule'] {
  return (parent, label, columns, { saved, most = 100, ids = false } = {}) => {
    const { section, grid, button } = tools();
    const el = section(parent, label);
    const rows = rowList<Row>(tools(), el, { most, full: () => {}, remove: (row) => `Remove ${row}` });
    const add = (kept: Fields = {}) =>
      rows.add(`${label} row`, (row) => {
        const id = String(kept.id ?? random.uuid());
        const fields = grid(row);
        const controls = columns.map((column) => [column.key, controlOf(tools(), fields, column, kept)] as const);
        return () => ({
          ...(ids && { id }),
          ...Object.fromEntries(controls.map(([key, control]) => [key, control.value.trim()])),
        });
      });
    for (const kept of Array.isArray(saved) ? saved : []) add(fieldsOf(kept));
    el.append(button(`Add ${label} row`, () => add()));
    return { el, read: rows.read };
  };
}

function controlOf(tools: PreparationTools, parent: Element, { key, label, type, choices }: Column, kept: Fields) {
  return choices
    ? tools.select(parent, label, choices, kept[key], true)
    : tools.field(parent, label, type ?? 'text', kept[key], true);
}
