/*
 * Draws the manufacturing page in one of three forms: an offer to switch the module on, the
 * overview with its accounts, work centres, bills and orders, or a single order named by `id`. The
 * settings are read first and decide whether anything else is asked for. The frame with its empty
 * cards is then written in one go, and each card is filled by its own module. An instruction
 * handed over through the address is applied last, when the cards are in place.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { choicesOf } from '../components/choices.ts';
import { keyFigure } from '../components/key-figures.ts';
import { definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, say } from '../core/phrases.ts';
import { sumsLine } from '../core/sums-line.ts';
import { html, safeHtml } from '../core.ts';
import { takeCommandDraft } from '../services/command-draft-handoff.ts';
import { isDocumentId } from '../services/document-identity.ts';
import { enabledModules } from '../services/session/enabled-modules.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { readBomRows } from './manufacturing/bom-row.ts';
import { renderBoms } from './manufacturing/boms.ts';
import { applyInstruction, PRODUCTION_COMMANDS } from './manufacturing/instruction.ts';
import { renderOrderDetail } from './manufacturing/order-detail.ts';
import { readOrders, renderOrders } from './manufacturing/order-list.ts';
import { type ProductionOrderDetail, readOrderDetail } from './manufacturing/order-row.ts';
import { reviewManufacturingPlan } from './manufacturing/plan-review.ts';
import { showPlan } from './manufacturing/plan-view.ts';
import { hasAccounts, readManufacturingSettings, renderAccounts } from './manufacturing/production-accounts.ts';
import { readWorkCentres, renderCentres } from './manufacturing/work-centres.ts';
import { mayChangeSettings } from './settings/read-only.ts';

/** How a business makes its own goods: of what, where, and what each order has cost. An `id` in the address shows that order alone. */
export const manufacturingPage = definePage(async (page) => {
  const { root, params } = page;
  // One `id` at most is accepted, and it must look like a document id. A repeated one is refused
  // rather than guessed at, before any request is sent.
  const [selected, ...others] = params.getAll('id');
  if (others.length > 0 || (selected !== undefined && !isDocumentId(selected))) {
    root.innerHTML = html`<p class="report-error" role="alert">${inMarkup('Selected production order identifier is invalid.')}</p>`;
    return;
  }
  // Must come before `command` is deleted, because it is given the same parameters.
  const instruction = await takeCommandDraft(PRODUCTION_COMMANDS, params);
  // It is applied once, however often the page is drawn anew.
  params.delete('command');

  const settings = readManufacturingSettings(await page.get('/manufacturing/settings'));
  // Ends the drawing here, so the bills, centres and orders aren't requested while the module is
  // off.
  if (!settings.enabled) return offerToBegin(page);
  // All run side by side, and one failure fails them all. The accounts are only waited for, and
  // only when no order is selected; their result isn't kept here.
  const [boms, centres, order] = await Promise.all([
    page.get('/boms').then(readBomRows),
    page.get('/work-centers').then(readWorkCentres),
    selected && page.get(`/production-orders/${encodeURIComponent(selected)}`),
    // The other card draws from them.
    selected ?? choicesOf(page, 'accounts'),
  ]);
  // The id goes along with the answer, so that the reader has both the order and the one that was
  // asked for.
  const detail = selected ? readOrderDetail(order, selected) : undefined;
  const ready = hasAccounts(settings);
  const active = boms.filter(({ status }) => status === 'active').length;
  // From here on the cards exist; `card` and `showOpen` look into this markup and would find
  // nothing earlier.
  root.innerHTML = pageMarkup(detail, { active, ready });
  const card = (name: string) => part(root, `[data-part="${name}"]`);
  // Called without a list, it puts the dash back in place of the number.
  const showOpen = (list?: { readonly open: number }) => {
    part(root, '[data-open]').textContent = list ? String(list.open) : '—';
  };

  // Drawn in both forms of the page, since `pageMarkup` gives each a card for the centres.
  renderCentres(page, card('centres'), centres, page.redraw);
  serveActions(page, root, {
    mrp: () =>
      reviewManufacturingPlan({ horizon_days: settings.planning_horizon_days }, page.active, (plan) =>
        showPlan(page, plan),
      ),
    back: () => location.assign('#/manufacturing'),
  });
  // The page of one order has no order list to bring the count of open orders, so it is read
  // separately. In the overview the list reports it through `showOpen`. There the third argument
  // of `renderOrders` is true only with accounts set up and at least one active bill.
  if (detail) {
    renderOrderDetail(page, card('orders'), detail);
    showOpen(await readOrders(page, 1, 1));
  } else {
    await renderAccounts(page, card('accounts'), settings);
    renderBoms(page, card('boms'), boms, ready, page.redraw);
    await renderOrders(page, card('orders'), ready && active > 0, showOpen).load();
  }
  if (!instruction) return;
  // The address still names it, and it can't be finished twice.
  const leave = () => location.assign(selected ? `#/manufacturing?id=${selected}` : '#/manufacturing');
  // A refusal is shown in the summary card, which both forms have, and the rest of the page stays.
  // Nothing is written if the person has left in the meantime.
  await applyInstruction(page, instruction, ready, leave).catch((error) => {
    if (page.active()) refuseInstruction(card('summary'), reasonOf(error));
  });
}, fromServer);

/**
 * Shared by the overview and the offer to switch on; a selected order has its own number as title
 * instead.
 */
const HEAD = {
  title: 'Manufacturing & MRP',
  about: 'Bills of materials, production orders and what each one cost to make.',
};

const ABOUT_MRP =
  'MRP, material requirements planning, works out what to make and what to buy next. It orders nothing by itself.';

/** One order stands alone and first, with what concerns it. */
function pageMarkup(
  detail: ProductionOrderDetail | undefined,
  { active, ready }: { readonly active: number; readonly ready: boolean },
): string {
  const buttons = actionButton('mrp', 'Run MRP', { posts: '/mrp/run' });
  const { order_no: title = '', product = '' } = detail?.order ?? {};
  const about = safeHtml(html`${inMarkup('Selected production order')} · ${ownText(product)}`);
  const head = pageHead(detail ? { title, about, buttons, hasBack: true } : { ...HEAD, buttons });
  // The names become `data-part`, by which `card` finds them, so both places must use the same
  // words.
  const cards = (names: readonly string[]) =>
    safeHtml(names.map((name) => html`<section class="card" data-part="${name}"></section>`).join(''));
  return html`${safeHtml(head)}
    ${cards(detail ? ['orders'] : [])}
    <div data-part="summary" data-figures>${sumsLine(
      [
        keyFigure('Active BOMs', String(active)),
        keyFigure('Open production', '—', { found: safeHtml('data-open') }),
        keyFigure('Accounts', inMarkup(ready ? 'Ready' : 'Set up needed')),
      ],
      html`<p class="muted">${inMarkup(ABOUT_MRP)}</p>`,
    )}</div>
    ${cards(detail ? ['centres'] : ['accounts', 'centres', 'boms', 'orders'])}`;
}

/** The rest of the page would be refused. */
function offerToBegin(page: Page): void {
  // Decides only what is offered: the button, or a note on who can switch modules.
  const maySwitch = mayChangeSettings();
  page.root.innerHTML = html`${safeHtml(pageHead(HEAD))}
    <section class="card">
      <h2>${inMarkup('Manufacturing is off for this business')}</h2>
      <p>${inMarkup('Turn it on to record bills of materials, run production orders and plan MRP.')}</p>
      <p class="muted">${inMarkup(ABOUT_MRP)}</p>
      ${safeHtml(
        maySwitch
          ? actionButton('enable', 'Enable Manufacturing', { isMain: true, posts: '/manufacturing/enable' })
          : html`<p class="note">${inMarkup('Only the owner or an administrator can switch modules.')}</p>`,
      )}
    </section>`;
  // The steps depend on their order: the redraw reads the settings again, and must come after the
  // post to find the module on. Before that, the shell is told of the modules enabled so far plus
  // this one, so that its visibility follows without a new session; where the list or the shell is
  // absent, this is skipped.
  serveActions(page, page.root, {
    async enable() {
      await page.post('/manufacturing/enable', {});
      page.toast('Manufacturing enabled');
      const modules = enabledModules();
      if (modules) globalThis.DodevaVhell?.applyModuleVisibility?.([...modules, 'manufacturing']);
      await page.redraw();
    },
  });
}

/**
 * Replaces the whole content of the place, so the key figures make way for the reason.
 */
function refuseInstruction(place: HTMLElement, reason: string): void {
  place.innerHTML = html`<div class="report-error" role="alert"><b>${inMarkup('Manufacturing unavailable')}</b> ${say(reason)}</div>`;
}
