/*
 * Shows customers or suppliers as a searchable, paged register with balances, or hands over to the
 * ledger when the address has an id. One list page serves both kinds: its words come from CFG and
 * its paths from the kind itself. The register reads a page of rows from the server, has them
 * checked and draws them with a table built once for each kind. The dialogs opened from the list
 * get its reload as their callback, so that a change shows up there. An instruction comes in
 * another way: it opens the form or the archive dialog over the page that is shown, and ends by
 * moving to another address.
 */
import { actionButton, rowAction, rowActions, serveActions } from '../components/actions.ts';
import { filterBar, searchField, watchFilters } from '../components/filters.ts';
import { anyPlace, definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { type Listed, openRegister, type Register, unavailable } from '../components/register.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, tell } from '../core/phrases.ts';
import { fmt, html, isOffline, safeHtml } from '../core.ts';
import { fieldsOf, isIdentityText, isText, refuse } from '../services/answers/answer-reading.ts';
import type { CommandDraft } from '../services/command-draft-handoff.ts';
import { summaryCurrency } from '../services/financial-summary.ts';
import { type Party, type PartyKind, readParties } from '../services/party-contract.ts';
import { archivedModal, archiveModal } from './parties/party-archive.ts';
import { formModal } from './parties/party-form.ts';
import { balanceMeaning, CFG, isPartyKind, readProfile } from './parties/party-kind.ts';
import { partyLedgerPage } from './parties/party-ledger.ts';
import { PAGE_SIZE } from './purchases/list.ts';

/** Everybody to whom the business sells, or from whom it buys, with what is owed; or the ledger of the one in the address. */
const partyPage = (kind: PartyKind) =>
  definePage(async (page) => {
    // An empty “id=” counts as no id and shows the list.
    const id = page.params.get('id');
    await (id ? partyLedgerPage(page, kind, id) : partyListPage(page, kind));
  }, fromServer);

export const customersPage = partyPage('customers');
export const suppliersPage = partyPage('suppliers');

const OFFLINE = 'Current balances are unavailable offline. Reconnect or open Parties in the offline book.';

/**
 * Puts the frame on the page first and fills it afterwards. The order at the end matters: the
 * listeners are in place before the first load, and the form for a new party opens after it, with
 * the list behind it.
 */
async function partyListPage(page: Page, kind: PartyKind): Promise<void> {
  const { root, params, signal } = page;
  const { title, add, icon, none, empty, count, search } = CFG[kind];
  const [one, many] = count;
  const currency = summaryCurrency() ?? '';
  // Read and then taken out, so that it asks for the form once and is not among the parameters
  // with which the register is opened.
  const isNew = params.has('new');
  params.delete('new');
  root.innerHTML = html`${safeHtml(
    pageHead({
      title,
      about: 'Loading…',
      buttons:
        actionButton('archived', 'Archived', { icon: 'archive', posts: `/${kind}` }) +
        actionButton('new', add, { icon: 'plus', isMain: true, posts: `/${kind}` }),
    }),
  )}
    ${safeHtml(filterBar(searchField(search, 'Search name…', params.get('q') ?? '')))}
    <section class="card" data-list></section>`;

  // The callback names `parties`, which is declared just below, so it may run only once that
  // declaration is done. A call from within watchFilters itself would throw.
  const filters = watchFilters(part(root, 'form'), () => parties.load());
  const parties: Register = openRegister<Listed<Party>>(page, part(root, '[data-list]'), {
    async read(number) {
      if (isOffline()) refuse(OFFLINE);
      // The search goes to the server with the page number, because the browser holds one page of
      // rows and couldn't search the rest. URLSearchParams escapes what was typed: “a&b” goes out
      // as q=a%26b.
      const asked = new URLSearchParams({ q: filters().q ?? '', page: String(number), pageSize: PAGE_SIZE });
      const { rows, total, pageSize } = fieldsOf(await page.get(`/${kind}?${asked}`));
      // Number also takes a total that comes as text: “120” becomes 120.
      return { rows: readParties(rows, currency), total: Number(total), pageSize: Number(pageSize) };
    },
    draw: tables[kind].draw,
    empty: () => ({ icon, title: none, hint: filters().q ? 'Try a different search' : empty }),
    failure(place, error, retry) {
      unavailable(icon, 'Balances unavailable')(place, error, retry);
      tell(part(root, '.page-sub'), isOffline() ? 'Offline · balances unavailable' : 'Balances unavailable');
    },
    // The singular is for a total of exactly 1, so 0 takes the plural. The figure is the total
    // from the server, not the number of rows on this page.
    about: (list) =>
      tell(
        part(root, '.page-sub'),
        list ? [list.total === 1 ? one : many, { count: fmt.num(list.total), currency }] : 'Loading…',
      ),
    actions: {
      // Editing needs just the id, because the form reads the profile afresh. Archiving gets the
      // whole row, as its dialog shows the name.
      edit: ({ id }) => formModal(page, kind, { id }, parties.reload),
      archive: (party) => archiveModal(page, kind, party, parties.reload),
    },
  });
  serveActions(page, root, {
    new: () => formModal(page, kind, {}, parties.reload),
    archived: () => archivedModal(page, kind, parties.reload),
  });
  // Both events reload: going offline replaces the balances with the notice, and coming back
  // fetches them again. The signal matters because the window outlives the page and would keep the
  // listeners.
  for (const event of ['online', 'offline'] as const) window.addEventListener(event, parties.reload, { signal });
  await parties.load();
  // The person may have left or lost the connection while the list was loading, so both are asked
  // after the wait.
  if (isNew && page.active() && !isOffline()) await formModal(page, kind, {}, parties.reload);
}

/**
 * Built when the module loads, which works because `tableOf` is a hoisted function declaration.
 * The cells ask for the currency when they are drawn, not here.
 */
const tables = { customers: tableOf('customers'), suppliers: tableOf('suppliers') };

function tableOf(kind: PartyKind) {
  const money = (amount: string) => fmt.money(amount, summaryCurrency());
  const textOf = (value: unknown) => (isText(value) ? value : '');
  return recordTable<Party>('Party balances', [
    {
      title: 'Name',
      cell({ id, name, address }) {
        // The id is encoded, so that a character such as & in it can't begin another parameter of
        // the address.
        const link = html`<a href="#/${kind}?id=${encodeURIComponent(id)}"><b>${ownText(name)}</b></a>`;
        // Most have none, and a card on a phone has no room for what isn't there.
        return safeHtml(link + (textOf(address) && html`<div><small class="muted">${textOf(address)}</small></div>`));
      },
    },
    { title: 'Phone', cell: ({ phone }) => textOf(phone) || '—', isCode: true },
    { title: 'Email', cell: ({ email }) => textOf(email) || '—', isExtra: true },
    { title: 'Opening', cell: ({ opening_balance: opening }) => money(opening), isFigure: true, isExtra: true },
    {
      title: 'Balance',
      cell: ({ balance }) => safeHtml(html`<b>${money(balance)}</b>`),
      isFigure: true,
      below: {
        title: '',
        // The kind goes along, since a figure alone doesn't say who owes whom.
        cell: ({ balance }) => inMarkup(balanceMeaning(balance, kind, summaryCurrency() ?? '')),
      },
    },
    {
      title: 'Actions',
      cell: ({ name }) =>
        rowActions(
          rowAction('edit', '', { icon: 'edit', hint: ['Edit {name}', { name }], posts: `/${kind}` }),
          rowAction('archive', '', { icon: 'archive', hint: ['Archive {name}', { name }], posts: `/${kind}` }),
        ),
    },
  ]);
}

/** Opens what an instruction came to, over whatever page is shown: a new party, changes of one, or its archival. */
export async function openPartyCommandDraft(instruction: CommandDraft): Promise<void> {
  const { kind, name, id, action } = instruction;
  // Comes before any request, because the kind becomes part of the paths that are asked.
  if (!isPartyKind(kind) || !isIdentityText(name)) return refuse('Check the name.');
  const place = anyPlace(fromServer());
  if (id && action === 'archive') {
    // The question shows the name from this profile, not the one in the instruction.
    const party = await readProfile(place, kind, String(id));
    archiveModal(place, kind, party, () => location.assign(`#/${kind}`));
    return;
  }
  // Without an id in text nothing is spread in, and the form writes a new party. Afterwards the
  // address moves to the ledger of the id that came back from the save.
  await formModal(place, kind, { ...(isText(id) && { id }), instruction }, (saved) =>
    location.assign(`#/${kind}?id=${encodeURIComponent(saved)}`),
  );
}
