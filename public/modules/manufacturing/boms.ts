/*
 * Draws the bills of materials as a table and connects its buttons with the dialogs that change
 * them. renderBoms writes the heading and the button, then the table or a note, and then hands
 * serveActions one handler for each action name used in the markup. The status of a row decides
 * what it offers: a draft can be edited or activated, anything else can be revised.
 */
import { actionButton, rowAction, rowActions, serveActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { badge } from '../../core/badge.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { type BomDraft, reviewBom } from './bom-review.ts';
import type { BomRow } from './bom-row.ts';
import { newBom } from './new-bom.ts';
import { productionCurrency } from './production-form.ts';

/** What each product is made of. Before production has its accounts, no new one can be made. */
export function renderBoms(
  page: Page,
  host: HTMLElement,
  boms: readonly BomRow[],
  ready: boolean,
  changed: () => unknown,
): void {
  const first = 'New BOM: Save the accounts first';
  // The button stays in place but is turned off, and the same sentence stands as its hint and as
  // text below.
  const hint = ready ? {} : { isOff: true, hint: first };
  host.innerHTML = html`<div class="card__head"><h2>${inMarkup('Bills of materials')}</h2>
    ${safeHtml(actionButton('new-bom', 'New BOM', { icon: 'plus', posts: '/boms', ...hint }))}</div>
    ${safeHtml(ready ? '' : html`<p class="muted">${inMarkup(first)}</p>`)}`;
  // Comes after innerHTML is set, which would otherwise wipe out what was drawn.
  if (boms.length > 0) table.draw(host, { rows: boms });
  else host.insertAdjacentHTML('beforeend', html`<p class="muted">${inMarkup(NONE)}</p>`);

  // Makes one handler per kind of review. The bill is looked up at click time for its code, and an
  // id that is not among the bills drawn here does nothing.
  const review = (action: BomDraft['action']) => async (id: string) => {
    const bom = boms.find((one) => one.id === id);
    if (!bom) return;
    await reviewBom({ action, bom_id: id, bom_code: bom.code, currency: productionCurrency() }, page.active, changed);
  };
  serveActions(page, host, {
    'new-bom': () => newBom(page, changed),
    revise: review('bomrevision'),
    edit: review('bomedit'),
    activate: review('bomactivate'),
  });
}

const NONE = 'No bill of materials yet. A BOM says what one batch of a product is made of.';

/**
 * A status other than these two is shown in its own words, so a new one still appears.
 */
const stateBadge = ({ status }: BomRow) => {
  if (status === 'active') return badge('Active', 'ok');
  return status === 'draft' ? badge('Draft', 'info') : ownText(status);
};

const table = recordTable<BomRow>('Bills of materials', [
  { title: 'Code', cell: ({ code, version }) => `${code} v${version}`, isCode: true },
  { title: 'Makes', cell: ({ name }) => name },
  { title: 'Batch', cell: ({ batch }) => batch, isFigure: true },
  { title: 'Status', cell: stateBadge },
  {
    title: 'Actions',
    // The first argument of rowAction must match a key given to serveActions, as 'edit' does.
    cell: ({ code, status }) =>
      status === 'draft'
        ? rowActions(
            rowAction('edit', 'Edit draft', { hint: ['Edit draft: {code}', { code }], posts: '/boms/:id' }),
            rowAction('activate', 'Review activation', {
              hint: ['Review activation: {code}', { code }],
              posts: '/boms/:id/activate',
            }),
          )
        : rowActions(
            rowAction('revise', 'Revise', { hint: ['Revise: {code}', { code }], posts: '/boms/:id/revisions' }),
          ),
  },
]);
