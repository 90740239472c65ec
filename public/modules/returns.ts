/*
 * Puts together the page for returns and credit notes: two filtered lists, the sums above them,
 * and a list of correction requests that depends on the person's role. The markup is written
 * first, because the lists, filters and figures look up their places in it. Each list reports what
 * it has loaded through `about`, which fills its sums. Buttons and window events lead back to the
 * lists' `reload`, and the first load comes last. A return can also be opened from a prepared
 * draft without this page.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { filterBar, filterChoice, searchField, watchFilters } from '../components/filters.ts';
import { laterFigure } from '../components/key-figures.ts';
import { anyPlace, definePage, fromServer } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import type { Listed } from '../components/register.ts';
import { part } from '../core/part.ts';
import { inMarkup } from '../core/phrases.ts';
import { sumsLine } from '../core/sums-line.ts';
import { debounce, fmt, html, safeHtml } from '../core.ts';
import { commandReviewTransport } from '../services/api.ts';
import { listen } from '../shared/events.ts';
import { approvalList, canApproveCorrections } from './returns/correction-approvals.ts';
import { creditNoteList } from './returns/credit-note-list.ts';
import { issueCreditNote } from './returns/new-credit-note.ts';
import { ownRequestList } from './returns/own-requests.ts';
import { type ReturnDraft, returnModal } from './returns/return-dialog.ts';
import { returnList } from './returns/return-list.ts';
import { openReturn } from './returns/return-view.ts';

/** Goods that came back, credits that were given, and what others ask to have corrected. Only the server posts it. */
export const returnsPage = definePage(async (page) => {
  const { root } = page;
  root.innerHTML = pageMarkup();
  // The dash stands in whenever the text is undefined. The callers below rely on that: without a
  // list, `list && …` passes undefined on, and the old figure is cleared.
  const tell = (figure: string, text = '—') => {
    part(root, `[data-figure="${figure}"]`).textContent = text;
  };

  // The filter callback names `returns` while it is still being made, so it may run only after
  // `returnList` has come back. The same holds for `credits`.
  const returns = returnList(page, part(root, '[data-returns]'), {
    filters: watchFilters(part(root, 'form'), () => returns.load()),
    about(list) {
      tell('returns', list && countOf(list));
      tell('returned', list && fmt.money(list.value));
      tell('customers', list && fmt.num(list.customers));
    },
  });
  // The form is looked up inside a card, which tells it from the filter bar of the returns. Moving
  // either form in the markup would change which list it filters.
  const credits = creditNoteList(page, part(root, '[data-credits]'), {
    filters: watchFilters(part(root, '.card form'), () => credits.load()),
    about(list) {
      tell('credits', list && countOf(list));
      tell('credit', list && fmt.money(list.value));
    },
  });
  const reload = () => Promise.all([returns.reload(), credits.reload()]);
  // An approver gets the requests to decide on, anybody else their own. Only the first is handed
  // `reload`, because a decision can post something that belongs in the two lists.
  const requests = canApproveCorrections(globalThis.__ZARLEN_ME__?.role)
    ? approvalList(page, part(root, '[data-approvals]'), reload)
    : ownRequestList(page, part(root, '[data-own-requests]'));
  serveActions(page, root, {
    return: () =>
      returnModal(page, async (id) => {
        // The lists are refreshed before the new return is opened, so they are up to date
        // underneath it.
        await reload();
        await openReturn(page, id);
      }),
    credit: () => issueCreditNote(page, credits.reload),
  });
  // What others ask for, or decide, stands here at once, and so does what was posted by that.
  const { signal } = page;
  // The signal ends both listeners with the page; without it they would go on reloading lists
  // nobody sees. `debounce` turns a burst of events into fewer reloads.
  listen(window, 'zarlen:server-write', debounce(requests.reload), { signal });
  listen(
    window,
    'zarlen:approvals-changed',
    debounce(() => Promise.all([requests.reload(), reload()])),
    { signal },
  );
  // The three loads run side by side, and the page counts as ready when all have finished. If one
  // fails, the whole is rejected.
  await Promise.all([returns.load(), credits.load(), requests.load()]);
}, commandReviewTransport);

/** Opens the return that a reviewed instruction came to, over whatever page is shown. */
export async function openReturnCommandDraft(draft: ReturnDraft): Promise<void> {
  // No page is at hand here, so the dialog gets a place that belongs to none. The draft is cloned
  // so that nothing done to it in the dialog reaches the caller's object.
  const place = anyPlace(fromServer());
  // If the return can't be shown afterwards, it is saved all the same.
  await returnModal(place, (id) => openReturn(place, id).catch(() => {}), structuredClone(draft));
}

/**
 * With a total of 120 and 50 rows loaded this shows 120. A total that is zero or missing gives way
 * to the number of rows.
 */
const countOf = ({ rows, total }: Listed<unknown>) => fmt.num(total || rows.length);

function pageMarkup(): string {
  const head = pageHead({
    title: 'Returns & Credit Notes',
    about: 'Review posted goods returns and separately issued credit notes',
    buttons:
      actionButton('return', 'Process Return', { icon: 'restore', isMain: true, posts: '/returns' }) +
      actionButton('credit', 'New credit note', { icon: 'plus', posts: '/credit-notes' }),
  });
  return html`${safeHtml(head)}
    ${safeHtml(
      filterBar(
        searchField('Search returns', 'Search return #, customer, reason…'),
        filterChoice('type', 'Kind', [
          ['all', 'All types'],
          ['customer', 'Customer returns'],
          ['supplier', 'Supplier returns'],
        ]),
      ),
    )}
    <section class="card" data-approvals hidden></section>
    <section class="card" data-own-requests hidden></section>
    ${sumsLine([
      laterFigure('returns', 'Returns in this view'),
      laterFigure('returned', 'Posted returned value'),
      laterFigure('customers', 'Customer returns'),
      laterFigure('credit', 'Open credit in this view'),
    ])}
    <section class="card"><h2>${inMarkup('Returns')}</h2><div data-returns></div></section>
    <section class="card">
      <h2>${inMarkup('Credit notes')} <span class="badge badge--plain" data-figure="credits" data-no-i18n>—</span></h2>
      <form class="toolbar" data-no-draft>${safeHtml(
        filterChoice('status', 'Credit note status', [
          ['open', 'Open credit'],
          ['all', 'All credit notes'],
          ['redeemed', 'Redeemed credit'],
          ['void', 'Voided credit'],
        ]),
      )}</form>
      <div data-credits></div>
    </section>`;
}
