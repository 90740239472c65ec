import { type Phrase, say } from '../../../core/phrases.ts';
import { isSettlement } from '../../../services/parties/party-context.ts';
import {
  PARTY_LISTS,
  type PartyList,
  type PartyRecord,
  pathOfList,
  readPartyRecords,
} from '../../../services/parties/party-records.ts';
import { searchDestination } from '../../../services/search-destination.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import type { DailyParty } from './party-balances.ts';
import { listMarkup, paymentMarkup, type ShownList } from './party-document-markup.ts';
import { noteMarkup } from './party-markup.ts';
import { partyTradePaper } from './party-trade-paper.ts';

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

export function installPartyDocuments(shell: Shell): PartyDocumentFunctions {
  const { $, S, dailyButton, DAILY_ACTIONS_STATE: ACTIONS, PARTY_PARTS_STATE: PARTS } = shell;
  let drawAgain: ((place: HTMLElement) => unknown) | undefined;
  let payments: ReadonlyMap<string, ListedPayment> = new Map();
  const paper = partyTradePaper(shell, {
    place: () => $(`#${PLACE}`),
    show: showInDocuments,
    drawAgain: (place) => void drawAgain?.(place),
  });

  const listsOf = ({ isSupplier }: DailyParty): Readonly<Record<string, PartyList>> =>
    PARTY_LISTS[isSupplier ? 'suppliers' : 'customers'];

  async function showInDocuments(draw: (place: HTMLElement) => unknown): Promise<void> {
    const place = $(`#${PLACE}`);
    if (!place) return;
    drawAgain = draw;
    paper.forget();
    await draw(place);
    // The list stands below everything else on the page, and may be out of sight.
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
        place.innerHTML = listMarkup(shell, { name, list, page }, answer);
      },
    });
  }

  const paymentOf = (row: PartyRecord, partyId: string, open: DailyParty): ListedPayment => ({
    ...row,
    partyId,
    open,
    isSettlement: isSettlement(row.source),
  });

  // One payment

  function showPayment(id: string): void {
    if (payments.has(id)) {
      void showInDocuments((place) => {
        const payment = payments.get(id);
        if (payment) place.innerHTML = paymentMarkup(shell, payment);
      });
    }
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
    'document-detail': paper.renderDailyDocumentDetail,
    'payment-detail': showPayment,
    'document-paper': paper.issue,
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
