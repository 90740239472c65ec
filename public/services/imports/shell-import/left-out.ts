import { html } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { isOffline } from '../../../core/state.ts';
import { OPENINGS } from '../list-headings.ts';
import type { ImportKind } from './kind.ts';
import { importKind } from './kinds.ts';

/** A debt or a price under a heading that nobody knows would stay behind unseen. */
export function leftOut(kind: string, [head = [], ...data]: readonly (readonly string[])[]): string {
  const known: Partial<ImportKind> = importKind(kind) ?? { headings: OPENINGS };
  const { headings, columns = [], online = [] } = known;
  const unread = [...(known.unread ?? []), ...(isOffline() ? online : [])];
  const fields = headings ? Object.keys(headings) : columns;
  const read = [...fields, ...columns, ...SENT_BACK].filter((name) => !unread.includes(name));
  const left = head.filter((name, at) => !read.includes(name.trim()) && data.some((row) => row[at]?.trim()));
  if (left.length === 0) return '';
  const names = left.map((name) => name.trim() || '—').join(', ');
  const missing = fields.filter((name) => !head.includes(name) && !unread.includes(name));
  const values = { columns: names, missing: missing.map((name) => name.replaceAll('_', ' ')).join(', ') };
  // Our own lists have every column under its name, and what is owed now is no opening balance.
  const isNamed = missing.length === 0 || head.some((name) => name.trim().endsWith('_now'));
  return html`<p>${inMarkup([isNamed ? 'Not imported: {columns}.' : LEFT_OUT, values])}</p>`;
}

const LEFT_OUT =
  'Not imported: {columns}. Is one of these columns among them: {missing}? Then write that name above it and choose the file again.';
/** What a file of refused rows, or our own list of people, has besides. */
const SENT_BACK = ['row', 'error', 'external_id'];
