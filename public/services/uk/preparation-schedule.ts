/*
 * Builds the `schedule` tool on top of `rowList`. Each row draws one control for each column and
 * hands `rowList` a function that reads them later, so `read` gives what stands in the controls at
 * that moment.
 */
import { element } from '../../core/element.ts';
import type { Platform } from '../../platform/platform.ts';
import { fieldsOf, refuse } from '../answers/answer-reading.ts';
import { exactPence, rowList } from './accounts-fields.ts';
import type { Column, Fields, PreparationTools, Row, RowControl } from './preparation-tools.ts';

/** Makes the `schedule` of the tools: rows that people add and remove, each with the same required fields. */
export function scheduleWith(tools: () => PreparationTools, { random }: Platform): PreparationTools['schedule'] {
  return (parent, label, columns, { saved, most = 100, ids = false, help } = {}) => {
    // The tools are asked for only now, because the object they come in is still being made when
    // `scheduleWith` is called.
    const { section, grid, button } = tools();
    const el = section(parent, label);
    const rows = rowList<Row>(tools(), el, { most, full: () => {}, remove: (row) => `Remove ${row}` });
    const add = (kept: Fields = {}) =>
      rows.add(`${label} row`, (row) => {
        // A saved row keeps its id through every edit, and a new one gets a random id. Without
        // `ids` it is left out of what is read.
        const id = String(kept.id ?? random.uuid());
        const helping = element('div', {});
        // The place for help goes in before the fields, but is filled after them, since help looks
        // up their controls.
        row.append(helping);
        const fields = grid(row);
        const controls = columns.map((column) => [column.key, controlOf(tools(), fields, column, kept)] as const);
        const byKey = new Map<string, RowControl>(controls);
        help?.(helping, (key) => byKey.get(key) ?? refuse(`The schedule has no column ${key}`));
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
  if (choices) return tools.select(parent, label, choices, kept[key], true);
  const control = tools.field(parent, label, type === 'date' ? type : 'text', kept[key], true);
  if (type === 'pence') exactPence(control);
  if (type === 'id') {
    // Spaces around the id are allowed because reading the row trims them.
    control.setAttribute('pattern', String.raw`\s*[\da-fA-F]{8}(-[\da-fA-F]{4}){3}-[\da-fA-F]{12}\s*`);
    control.title = 'A UUID, such as 0193a1f2-7c1e-7000-8000-5b2d6f0a9c41';
  }
  return control;
}
