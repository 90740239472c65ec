import { actionButton, serveActions } from '../components/actions.ts';
import { definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, say } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { takeCommandDraft } from '../services/command-draft-handoff.ts';
import { isDocumentId } from '../services/document-identity.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { readBomRows } from './manufacturing/bom-row.ts';
import { renderBoms } from './manufacturing/boms.ts';
import { applyInstruction, PRODUCTION_COMMANDS } from './manufacturing/instruction.ts';
import { renderOrderDetail } from './manufacturing/order-detail.ts';
import { readOrders, renderOrders } from './manufacturing/order-list.ts';
import { readOrderDetail } from './manufacturing/order-row.ts';
import { reviewManufacturingPlan } from './manufacturing/plan-review.ts';
import { showPlan } from './manufacturing/plan-view.ts';
import { hasAccounts, readManufacturingSettings, renderAccounts } from './manufacturing/production-accounts.ts';
import { readWorkCentres, renderCentres } from './manufacturing/work-centres.ts';

/** How a business makes its own goods: of what, where, and what each order has cost. An `id` in the address shows that order alone. */
export const manufacturingPage = definePage(async (page) => {
  const { root, params } = page;
  const [selected, ...others] = params.getAll('id');
  if (others.length > 0 || (selected !== undefined && !isDocumentId(selected))) {
    root.innerHTML = html`<p class="report-error" role="alert">${inMarkup('Selected production order identifier is invalid.')}</p>`;
    return;
  }
  const instruction = await takeCommandDraft(PRODUCTION_COMMANDS, params);
  // It is applied once, however often the page is drawn anew.
  params.delete('command');

  const settings = readManufacturingSettings(await page.get('/manufacturing/settings'));
  if (!settings.enabled) return offerToBegin(page);
  const [boms, centres] = await Promise.all([page.get('/boms'), page.get('/work-centers')]);
  const bills = readBomRows(boms);
  const active = bills.filter(({ status }) => status === 'active').length;
  const ready = hasAccounts(settings);
  const figures = html`<dl class="record-fields">
    <div><dt>${inMarkup('Active BOMs')}</dt><dd class="num">${active}</dd></div>
    <div><dt>${inMarkup('Open production')}</dt><dd class="num" data-open>—</dd></div>
    <div><dt>${inMarkup('Accounts')}</dt><dd>${inMarkup(ready ? 'Ready' : 'Set up needed')}</dd></div>
  </dl>`;
  const cards = (...names: readonly string[]) =>
    safeHtml(names.map((name) => html`<section class="card" data-part="${name}"></section>`).join(''));
  const card = (name: string) => part(root, `[data-part="${name}"]`);
  const showOpen = (list?: { readonly open: number }) => {
    part(root, '[data-open]').textContent = list ? String(list.open) : '—';
  };
  const summary = safeHtml(html`<section class="card" data-part="summary">${safeHtml(figures)}</section>`);
  const mrp = actionButton('mrp', 'Run MRP', { posts: '/mrp/run' });

  if (selected !== undefined) {
    const path = `/production-orders/${encodeURIComponent(selected)}`;
    const detail = readOrderDetail(await page.get(path), selected);
    const about = safeHtml(html`${inMarkup('Selected production order')} · ${ownText(detail.order.product)}`);
    const head = pageHead({ title: detail.order.order_no, about, buttons: mrp, hasBack: true });
    root.innerHTML = html`${safeHtml(head)}${summary}${cards('centres', 'orders')}`;
    renderOrderDetail(page, card('orders'), detail);
    showOpen(await readOrders(page, 1, 1));
  } else {
    root.innerHTML = html`${safeHtml(pageHead({ ...HEAD, buttons: mrp }))}
      ${summary}${cards('accounts', 'centres', 'boms', 'orders')}`;
    await renderAccounts(page, card('accounts'), settings);
    renderBoms(page, card('boms'), bills, ready, page.redraw);
    await renderOrders(page, card('orders'), ready && active > 0, showOpen).load();
  }
  renderCentres(page, card('centres'), readWorkCentres(centres), page.redraw);
  serveActions(page, root, {
    mrp: () =>
      reviewManufacturingPlan({ horizon_days: settings.planning_horizon_days }, page.active, (plan) =>
        showPlan(page, plan),
      ),
    back: () => location.assign('#/manufacturing'),
  });
  if (!instruction) return;
  await applyInstruction(page, instruction, ready, page.redraw).catch((error) => {
    if (page.active()) refuseInstruction(card('summary'), reasonOf(error));
  });
}, fromServer);

const HEAD = {
  title: 'Manufacturing & MRP',
  about: 'Bills of materials, production orders and what each one cost to make.',
};

/** The rest of the page would be refused. */
function offerToBegin(page: Page): void {
  page.root.innerHTML = html`${safeHtml(pageHead(HEAD))}
    <section class="card">
      <h2>${inMarkup('Manufacturing is off for this business')}</h2>
      <p>${inMarkup('Turn it on to record bills of materials, run production orders and plan MRP.')}</p>
      ${safeHtml(actionButton('enable', 'Enable Manufacturing', { isMain: true, posts: '/manufacturing/enable' }))}
    </section>`;
  serveActions(page, page.root, {
    async enable() {
      await page.post('/manufacturing/enable', {});
      page.toast('Manufacturing enabled');
      await page.redraw();
    },
  });
}

function refuseInstruction(place: HTMLElement, reason: string): void {
  place.innerHTML = html`<div class="report-error" role="alert"><b>${inMarkup('Manufacturing unavailable')}</b> ${say(reason)}</div>`;
}
