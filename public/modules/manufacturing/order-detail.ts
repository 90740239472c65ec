/*
 * Shows one production order with its materials and receipts, and starts the reversal of a
 * receipt. renderOrderDetail draws from top to bottom into the same host and then connects the
 * reverse action. That action goes through reviewReversal, which asks the server twice, for a
 * command and then for its terms, before the review dialog opens with the resulting draft.
 */
import { rowAction, rowActions, serveActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { type BadgeTone, badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup, ownText, type Phrase } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { prepareCommand } from '../../services/api.ts';
import { type CompletionDraft, reviewProductionCompletion } from './completion-review.ts';
import { renderOrder } from './order-list.ts';
import type { Material, ProductionOrderDetail, Receipt } from './order-row.ts';

/** One order with the material it takes and with what was finished of it, which can be taken back. */
export function renderOrderDetail(
  page: Page,
  host: HTMLElement,
  { order, materials, receipts }: ProductionOrderDetail,
): void {
  // Goes first, since the headings are added at the end of the host.
  renderOrder(page, host, order);
  const heading = (text: string) => host.insertAdjacentHTML('beforeend', html`<h3>${inMarkup(text)}</h3>`);
  const none = (text: string) => html`<span class="muted">${inMarkup(text)}</span>`;
  heading('Material requirements');
  if (materials.length > 0) MATERIALS.draw(host, { rows: materials });
  else MATERIALS.drawMessage(host, none('No reserved components.'));
  heading('Finished goods receipts');
  if (receipts.length > 0) RECEIPTS.draw(host, { rows: receipts });
  else RECEIPTS.drawMessage(host, none('No finished goods received.'));
  serveActions(page, host, { reverse: (id) => reviewReversal(page, id) });
}

/** The server puts the terms of the reversal together, for the person to review. */
async function reviewReversal(page: Page, id: string): Promise<void> {
  // Sent as text from which the command is made; the same id is given again as the selected entity
  // in the second request, so both name one completion.
  const words = `Reverse production completion ${id}`;
  const { command } = fieldsOf(await prepareCommand('/ai-entry/commands', { text: words }));
  // The page may be left during a wait, so this is repeated after the second request.
  page.assertActive();
  const prepared = fieldsOf(
    await prepareCommand('/ai-entry/commands/prepare', { command, selections: { entity: id } }),
  );
  page.assertActive();
  const draft = fieldsOf(prepared.draft);
  // A draft for another completion is refused even when it is ready.
  if (prepared.status !== 'ready' || draft.completion_id !== id) {
    // Takes one text, a list or nothing: ['a', 'b'] becomes 'a b', and a missing value becomes '',
    // which gives way to the general message.
    const needed = [prepared.requirements ?? []].flat().join(' ');
    throw new Error(needed || 'Review the actual source completion again.');
  }
  await reviewProductionCompletion(draft as unknown as CompletionDraft, page.active, page.redraw);
}

const STATES: Readonly<Record<string, readonly [name: Phrase, tone: BadgeTone]>> = {
  reserved: ['Reserved', 'plain'],
  partial: [['Partial', { meaning: 'handed out' }], 'warn'],
  issued: ['Issued', 'ok'],
};

function stateOf({ status }: Material) {
  // A status without an entry leaves `name` undefined and is shown as it came.
  const [name, tone] = STATES[status] ?? [];
  return name ? badge(name, tone) : ownText(status);
}

const MATERIALS = recordTable<Material>('Material requirements', [
  {
    title: 'Component',
    // The id is encoded because it becomes part of the link.
    cell: ({ id, name }) => safeHtml(html`<a href="#/inventory?id=${encodeURIComponent(id)}">${ownText(name)}</a>`),
  },
  { title: 'Item code', cell: ({ sku }) => sku, isCode: true },
  { title: ['Required', { meaning: 'a quantity' }], cell: ({ required }) => required, isFigure: true },
  { title: 'Issued', cell: ({ issued }) => issued, isFigure: true },
  { title: 'Status', cell: stateOf },
]);

const RECEIPTS = recordTable<Receipt>('Finished goods receipts', [
  { title: 'Date', cell: ({ date }) => dateMarkup(date) },
  { title: 'Quantity', cell: ({ quantity }) => quantity, isFigure: true },
  {
    title: 'Status',
    // A receipt counts as reversed once reversedOn has a day; undefined means it still stands.
    cell: ({ reversedOn: day }) =>
      day === undefined ? inMarkup('Recorded') : safeHtml(html`${inMarkup('Reversed')} ${dateMarkup(day)}`),
  },
  {
    title: 'Actions',
    // A receipt already reversed gets no button, so its reversal can't be started again from this
    // table.
    cell: ({ reversedOn: day }) =>
      day === undefined
        ? rowActions(rowAction('reverse', 'Review reversal', { posts: '/production-completions/:id/reverse' }))
        : '',
  },
]);
