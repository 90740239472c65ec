import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say } from '../../../core/phrases.ts';
import { isFilledText, refuse, sameJson } from '../../../services/answers/answer-reading.ts';
import type { TradePaper, TradeSelection } from '../../../services/papers/trade-document.ts';
import { isSettlement } from '../../../services/parties/party-context.ts';
import {
  PARTY_LISTS,
  type PartyList,
  type PartyRecord,
  type PartyRecords,
  pathOfList,
  readPartyRecords,
} from '../../../services/parties/party-records.ts';
import { searchDestination } from '../../../services/search/search-destination.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import type { DailyParty } from './party-balances.ts';
import { amountMarkup, cardMarkup, noteMarkup } from './party-markup.ts';
import { fileNumber, type PaperWay } from './party-papers.ts';

/** What the server keeps of a customer or supplier, on their page: lists of papers and payments, and each invoice or bill whole. */
export interface PartyDocumentFunctions {
  /** A payment that was listed there, of the party whose page is open. */
  dailyPayment(id: string): ListedPayment | undefined;
  /** Puts something else in the place of the lists, until one of them is opened again. It is drawn anew with the page. */
  showInDocuments(draw: (place: HTMLElement) => unknown): Promise<void>;
}

export interface ListedPayment extends PartyRecord {
  /** The server's id of the party. */
  readonly partyId: string;
  readonly open: DailyParty;
  /** No money of its own: something was set against a document. */
  readonly isSettlement: boolean;
}

declare module '../context.ts' {
  interface ShellFunctions extends PartyDocumentFunctions {}
}

const PLACE = 'dailyPartyDocuments';

/** The lists whose records are shown whole. */
const OPENS: Readonly<Record<string, string>> = { documents: 'document-detail', payments: 'payment-detail' };

export function installPartyDocuments(shell: Shell): PartyDocumentFunctions {
  const { $, S, platform, dailyButton, DAILY_ACTIONS_STATE: ACTIONS, PARTY_PARTS_STATE: PARTS } = shell;
  let drawAgain: ((place: HTMLElement) => unknown) | undefined;
  let payments: ReadonlyMap<string, ListedPayment> = new Map();
  let paper: ShownPaper | undefined;

  const listsOf = ({ isSupplier }: DailyParty): Readonly<Record<string, PartyList>> =>
    PARTY_LISTS[isSupplier ? 'suppliers' : 'customers'];

  async function showInDocuments(draw: (place: HTMLElement) => unknown): Promise<void> {
    const place = $(`#${PLACE}`);
    if (!place) return;
    drawAgain = draw;
    paper = undefined;
    await draw(place);
    // It stands below everything else of the party.
    if (drawAgain === draw) place.scrollIntoView({ block: 'nearest' });
  }

  // Lists

  /** The value of a button is the name of a list, and its page. */
  async function renderDailyPartyDocuments(value: string): Promise<void> {
    const [name = '', page = '1'] = value.split(':');
    const open = shell.dailyParty();
    const list = open && listsOf(open)[name];
    if (open && list) await showInDocuments((place) => fillList(place, open, { name, list, page: Number(page) || 1 }));
  }

  function fillList(place: HTMLElement, { key }: DailyParty, { name, list, page }: ShownList): unknown {
    // It may have been sent to the server since its list was opened.
    const open = shell.dailyParty(key);
    const { uid } = open?.party ?? {};
    const records = say(list.title).toLowerCase();
    if (!open || !uid || !isOnServer(open.party)) {
      place.innerHTML = noteMarkup(['Not uploaded yet. Its {records} show after that.', { records }]);
      return;
    }
    const offline: Phrase = ['Connect to load this party’s {records} from the server.', { records }];
    return shell.fillFromServer(place, {
      offline,
      signedOut: offline,
      loading: 'Loading…',
      failed: ['Could not load {records}', { records }],
      read: async (server) =>
        readPartyRecords(await server.get(pathOfList(list, uid, page)), list, { partyId: uid, currency: S.cur, page }),
      draw(answer) {
        if (name === 'payments') payments = new Map(answer.rows.map((row) => [row.id, paymentOf(row, uid, open)]));
        place.innerHTML = listMarkup({ name, list, page }, answer);
      },
    });
  }

  const paymentOf = (row: PartyRecord, partyId: string, open: DailyParty): ListedPayment => ({
    ...row,
    partyId,
    open,
    isSettlement: isSettlement(row.source),
  });

  function listMarkup({ name, list, page }: ShownList, { rows, hasMore }: PartyRecords): string {
    const records = say(list.title).toLowerCase();
    const none: Phrase = [page > 1 ? 'No {records} on this page.' : 'No {records} for this party.', { records }];
    const others = [
      rows.length === 0 && list.goods && dailyButton(list.goods[0], 'documents', list.goods[1]),
      page > 1 && dailyButton('Newer', 'documents', `${name}:${page - 1}`),
      hasMore && dailyButton('Older', 'documents', `${name}:${page + 1}`),
    ];
    return html`<h3>${inMarkup(list.title)}</h3>
      ${safeHtml(latestMarkup(list, rows.length))}
      ${safeHtml(
        cardMarkup(
          rows.map((row) => rowMarkup(row, OPENS[name])),
          none,
        ),
      )}
      ${safeHtml(others.some(Boolean) ? html`<div class="daily-actions">${joined(others)}</div>` : '')}`;
  }

  /** Says so where a list may go on. */
  function latestMarkup({ latest }: PartyList, count: number): string {
    if (!latest || count < latest.most) return '';
    const all = shell.hasScreen(latest.page) && dailyButton('Open full list', 'go', latest.page);
    return html`<div class="daily-head">
      ${safeHtml(noteMarkup(['Showing the most recent {count} records.', { count }]))}${all}</div>`;
  }

  const rowMarkup = (
    { id, reference, date, status, currency, amount, source }: PartyRecord,
    opens: string | undefined,
  ) =>
    html`<div class="daily-row">
      <span class="daily-grow">${opens ? linkMarkup(reference, opens, id) : safeHtml(html`<b>${ownText(reference)}</b>`)}
        <small>${shell.dailyDate(date)} · ${inMarkup(isSettlement(source) ? String(source.method) : status)}</small></span>
      ${amount === undefined ? '' : amountMarkup(`${currency} ${documentMoney.amount(amount)}`)}
    </div>`;

  const linkMarkup = (reference: string, action: string, id: string) =>
    safeHtml(html`<button type="button" class="link" data-daily="${action}" data-value="${id}"
      title="${say('View document')}" data-i18n-title="View document">${ownText(reference)}</button>`);

  /** Nothing where no section does it. */
  const button = (label: string, action: string, value: string): Button =>
    action in ACTIONS && dailyButton(label, action, value);

  // One payment

  function showPayment(id: string): void {
    if (payments.has(id)) {
      void showInDocuments((place) => {
        const payment = payments.get(id);
        if (payment) place.innerHTML = paymentMarkup(payment);
      });
    }
  }

  function paymentMarkup({ id, reference, date, status, currency, amount, source, open, isSettlement }: ListedPayment) {
    const isMoney = status === 'posted' && !isSettlement;
    const isDesk = !platform.phone;
    const buttons = [
      button('Voucher PDF', 'payment-voucher', `${id}:share`),
      isDesk && button('Print voucher', 'payment-voucher', `${id}:print`),
      isDesk && button('Download', 'payment-voucher', `${id}:download`),
      isMoney && button('Share confirmation', 'payment-message', id),
      isMoney &&
        shell.dailyMayCreate(open.isSupplier ? 'pay' : 'rcpt') &&
        button('Review advance', 'advance-review', id),
      dailyButton('Back to payments', 'documents', 'payments'),
    ];
    const { cash_account_name: account, method, reference: theirs } = source;
    return html`<h3>${ownText(reference)}</h3>
      <div class="card"><div class="daily-row">
        <span class="daily-grow"><b>${isFilledText(account) ? inMarkup(account) : inMarkup(String(method ?? ''))}</b>
          ${safeHtml(isFilledText(theirs) ? html`<small>${ownText(theirs)}</small>` : '')}
          <small>${shell.dailyDate(date)} · ${inMarkup(status)}</small></span>
        ${amountMarkup(`${currency} ${documentMoney.amount(amount)}`)}
      </div></div>
      <div class="daily-actions">${joined(buttons)}</div>`;
  }

  // One invoice or bill

  async function renderDailyDocumentDetail(id: string): Promise<void> {
    const open = shell.dailyParty();
    const { uid, n } = open?.party ?? {};
    if (!open || !uid || !n || !isOnServer(open.party)) {
      shell.toast('This needs the internet, and a name that is uploaded');
      return;
    }
    const kind = open.isSupplier ? 'bill' : 'invoice';
    const selection: TradeSelection = { kind, id, partyId: uid, party: n, currency: S.cur };
    const offline = 'This needs the internet, and a name that is uploaded';
    await showInDocuments((place) =>
      shell.fillFromServer(place, {
        offline,
        signedOut: offline,
        instead: dailyButton('Back to documents', 'documents', 'documents'),
        loading: 'Loading…',
        failed: 'Document unavailable',
        async read(server) {
          // What draws papers is fetched with the first one.
          const [answer, { tradePaper }, { reviewedDocumentBody }] = await Promise.all([
            server.get(pathOf(selection)),
            import('../../../services/papers/trade-document.ts'),
            import('../../../services/papers/merchant-document-actions.ts'),
          ]);
          const shown = tradePaper(answer, selection);
          return { ...shown, selection, body: reviewedDocumentBody(shown.content) };
        },
        draw(document) {
          paper = document;
          place.innerHTML = paperMarkup(document);
        },
      }),
    );
  }

  function paperMarkup({ selection: { kind, id }, notes, due, body }: ShownPaper & { readonly body: string }): string {
    const isUnpaid = due !== undefined && shell.dailySortMinor(due) > 0n;
    const buttons = [
      !platform.phone && dailyButton('Print', 'document-paper', 'print'),
      !platform.phone && dailyButton('Download PDF', 'document-paper', 'download'),
      dailyButton('Share PDF', 'document-paper', 'share'),
      kind === 'invoice' &&
        isUnpaid &&
        shell.dailyMayCreate('rcpt') &&
        button('Request payment', 'request-invoice', id),
      dailyButton('Back to documents', 'documents', 'documents'),
    ];
    return html`<div class="card daily-paper">${safeHtml(body)}
        ${safeHtml(notes && html`<p dir="auto" data-no-i18n>${notes}</p>`)}
      </div>
      <div class="daily-actions">${joined(buttons)}</div>`;
  }

  async function issueDocumentPaper(way: string): Promise<void> {
    const place = $(`#${PLACE}`);
    if (!paper || !place) return;
    const { selection, number, content: seen } = paper;
    const { kind } = selection;
    await shell.issuePartyPaper(place, {
      as: way as PaperWay,
      report: kind === 'bill' ? 'pur-sum' : 'sale-sum',
      async read(server) {
        const { tradePaper } = await import('../../../services/papers/trade-document.ts');
        const { content } = tradePaper(await server.get(pathOf(selection)), selection);
        if (!sameJson(content, seen)) {
          void drawAgain?.(place);
          refuse('The document changed during export');
        }
        return { content, fileName: `${kind}-${fileNumber(number)}.pdf` };
      },
      failed: way === 'print' ? 'Print unavailable: {reason}' : 'Document PDF unavailable: {reason}',
      changed: 'Document PDF not downloaded: it changed while the PDF was being prepared. Download it again.',
    });
  }

  /** Debts are written off, and credit is refunded, beside the party's statement. */
  function openAdjustments(): void {
    const open = shell.dailyParty();
    if (!isOnServer(open?.party)) return;
    const kind = open.isSupplier ? 'suppliers' : 'customers';
    location.hash = searchDestination({ kind, id: open.party.uid }).hash;
  }

  PARTS[PLACE] = {
    title: 'Documents',
    actions: (open) => [
      ...Object.entries(listsOf(open)).map(
        ([name, { title, module }]) =>
          (!module || shell.moduleIsEnabled(module)) && dailyButton(title, 'documents', name),
      ),
      isOnServer(open.party) && dailyButton('Account adjustments', 'party-adjustments'),
    ],
    // Without a connection, what was read before is better than nothing.
    redraw: (place) => void (S.online && drawAgain?.(place)),
  };

  Object.assign(ACTIONS, {
    documents: renderDailyPartyDocuments,
    'document-detail': renderDailyDocumentDetail,
    'payment-detail': showPayment,
    'document-paper': issueDocumentPaper,
    'party-adjustments': openAdjustments,
  } satisfies DailyActions);

  return {
    showInDocuments,
    dailyPayment(id) {
      const payment = payments.get(id);
      return payment?.open.key === shell.dailyParty()?.key ? payment : undefined;
    },
  };
}

type Button = TrustedMarkup | false | undefined;

interface ShownList {
  readonly name: string;
  readonly list: PartyList;
  readonly page: number;
}

interface ShownPaper extends TradePaper {
  readonly selection: TradeSelection;
}

const pathOf = ({ kind, id }: TradeSelection) => `/${kind}s/${encodeURIComponent(id)}`;

const joined = (buttons: readonly Button[]): TrustedMarkup =>
  safeHtml(buttons.map((one) => (one ? one.markup : '')).join(''));
