/*
 * Puts the payment-request part on a customer's page: it reads the requests from the server, draws
 * them as rows with buttons, and carries out what those buttons ask. A writing action first goes
 * through placeToWrite, which checks the right and yields the opened page; the answer is then
 * confirmed against that page's party and the currency, and the list is read again. New requests
 * and receipts go through openForm, which loads their forms on demand. No requests are remembered
 * here between steps, so the actions on a row work from its id alone.
 */
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText, say } from '../../../core/phrases.ts';
import {
  confirmPaymentRequest,
  PAYMENT_REQUEST_STATUSES,
  type PaymentRequest,
  type RequestOwner,
  readPaymentRequests,
} from '../../../services/parties/payment-request-contract.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import { amountMarkup, cardMarkup, rowActions } from './party-markup.ts';
import type { PartyPlace } from './party-page.ts';
import { stepOn } from './party-step.ts';
import { recipientOf } from './reminder-review.ts';

const PLACE = 'dailyPaymentRequests';
const OFFLINE = 'Connect and sign in to manage payment requests.';

/**
 * The id is encoded so that a slash in it cannot alter the route, while the action is appended as
 * it is and must bring its own slash: 'a/b' with '/open' gives /payment-requests/a%2Fb/open.
 */
const pathOf = (id: string, action = '') => `/payment-requests/${encodeURIComponent(id)}${action}`;

/** What customers were asked to pay, on the customer's page. Only the server keeps it. */
export function installPaymentRequests(shell: Shell): Record<string, never> {
  const { S, DAILY_ACTIONS_STATE: ACTIONS, dailyButton } = shell;

  const openPlace = () => shell.dailyRequestContext(PLACE, OFFLINE);
  const mayWrite = () => shell.dailyMayCreate('rcpt');
  // The right is asked again at the click, as the buttons may have been drawn under another one.
  // Without it the result is null and the caller stops without a message.
  const placeToWrite = async () => (mayWrite() ? openPlace() : null);
  // Takes the party from the opened place and not from the page now in view, so an answer that
  // comes late is still checked against the customer it was asked for.
  const ownerOf = ({ uid: partyId }: PartyPlace): RequestOwner => ({ partyId, currency: S.cur });

  async function dailyLoadPaymentRequests(open: PartyPlace | null): Promise<void> {
    if (!open) return;
    await shell.fillFromServer(open.host, {
      offline: OFFLINE,
      signedOut: OFFLINE,
      loading: 'Loading requests…',
      failed: 'Requests unavailable',
      // The raw answer passes through the contract's reader, with the party and currency it was
      // asked for, before draw gets any rows.
      read: async (server) =>
        readPaymentRequests(
          await server.get(`/payment-requests?party_id=${encodeURIComponent(open.uid)}`),
          ownerOf(open),
        ),
      draw(rows, host) {
        host.innerHTML = cardMarkup(rows.map(rowMarkup), 'No payment requests yet.');
      },
    });
  }

  /** Brings the requests into sight, which stand below the invoice from which one was asked for. */
  async function showSaved(open: PartyPlace): Promise<void> {
    // Waits for the rows, since scrolling earlier would go by the height of the list before it was
    // drawn anew.
    await dailyLoadPaymentRequests(open);
    open.host.scrollIntoView({ block: 'nearest' });
  }

  const rowMarkup = (one: PaymentRequest) => html`<div class="daily-row">
      <span class="daily-grow">
        <b>${inMarkup(PAYMENT_REQUEST_STATUSES[one.status])}</b>
        <small>${ownText(one.payment_reference)} · ${shell.dailyDate(one.created_at)}</small>
        ${safeHtml(one.note && html`<small>${ownText(one.note)}</small>`)}
      </span>
      ${amountMarkup(`${one.currency} ${documentMoney.amount(one.amount)}`)}
      ${rowActions(buttonsOf(one))}
    </div>`;

  // An open request gets all four buttons, a draft just the first and the last, and any other
  // status none. Without the right to write the row stays readable but has no buttons.
  function buttonsOf({ id, status }: PaymentRequest): TrustedMarkup[] {
    if (!mayWrite()) return [];
    const isOpen = status === 'open';
    return [
      ...(isOpen || status === 'draft' ? [dailyButton('Review and share', 'request-review', id)] : []),
      ...(isOpen ? [dailyButton('Check payment', 'request-reconcile', id)] : []),
      ...(isOpen ? [dailyButton('Record receipt', 'request-receive', id)] : []),
      ...(isOpen || status === 'draft' ? [dailyButton('Cancel request', 'request-cancel', id)] : []),
    ];
  }

  const dailyMutatePaymentRequest = async (id: string, action: 'cancel' | 'reconcile', button: HTMLElement) => {
    const open = await placeToWrite();
    if (!open) return;
    // Filled inside send and read after stepOn, whose own result tells just whether the step was
    // done.
    let status: string | undefined;
    const isDone = await stepOn(shell, button, {
      async send(server) {
        // The status is taken only from a confirmed answer; if the confirmation throws, it stays
        // undefined.
        ({ status } = confirmPaymentRequest(await server.post(pathOf(id, `/${action}`), {}), id, ownerOf(open)));
      },
      failed: 'Request was not updated: {reason}',
      after: () => dailyLoadPaymentRequests(open),
    });
    // A check that leaves the request open changes nothing in the redrawn row, so without this
    // notice the button would seem to have done nothing.
    if (isDone && action === 'reconcile' && status === 'open') shell.toast('No payment for this request yet.');
  };

  /** A draft is opened first: from then on the customer is asked for it. */
  async function dailyReviewPaymentRequest(id: string, button: HTMLElement): Promise<void> {
    const open = await placeToWrite();
    if (!open) return;
    // Taken once, so that the answers to the read and to the opening are held to the same party
    // and currency.
    const owner = ownerOf(open);
    let request: PaymentRequest | undefined;
    const isDone = await stepOn(shell, button, {
      async send(server) {
        request = confirmPaymentRequest(await server.get(pathOf(id)), id, owner);
        // The answer to the opening replaces the draft, so the test for 'open' below sees the new
        // status. A request that is already open is not posted again.
        if (request.status === 'draft') {
          request = confirmPaymentRequest(await server.post(pathOf(id, '/open'), {}), id, owner);
        }
      },
      failed: 'Request unavailable: {reason}',
      after: () => dailyLoadPaymentRequests(open),
    });
    if (!isDone || !request) return;
    // The status is the one just read, which can differ from the row that was clicked if the
    // request changed in the meantime.
    if (request.status !== 'open') {
      shell.toast('Only an open request can be shared');
      return;
    }
    const { party } = open;
    const { currency, amount, payment_reference: reference } = request;
    const message = say([
      'Payment request from {business} for {customer}: {amount}. Reference: {reference}. Please confirm payment with us.',
      { business: S.tenant, customer: party.n, amount: `${currency} ${amount}`, reference },
    ]);
    const note =
      'Edit before sharing. This message is not a payment link; the request stays open until a posted receipt is matched.';
    // The message is spread in last, so it wins over one that recipientOf might bring along.
    shell.dailyOpenShareReview('Review payment request', [{ ...recipientOf(party), message }], note);
  }

  /** Opens a form that reads before it is shown. */
  async function openForm(
    form: (forms: typeof import('./payment-request-forms.ts'), open: PartyPlace) => Promise<void>,
    failed: string,
  ): Promise<void> {
    const open = await placeToWrite();
    if (!open) return;
    // Taken before the form is loaded and read: a failure that arrives once the page belongs to
    // another party is dropped instead of being reported there.
    const owner = businessOwner(() => [shell.dailyParty()?.party.uid]);
    try {
      // The import stands inside the try, so forms that cannot be loaded are reported like a
      // failed read.
      await form(await import('./payment-request-forms.ts'), open);
    } catch (error) {
      if (!owner.holds()) return;
      shell.toast([failed, { reason: say(reasonOf(error)) }]);
      // Somebody else may have changed it.
      void dailyLoadPaymentRequests(open);
    }
  }

  /** Asks for money; with the id of an invoice, for what is left of that. */
  const dailyNewPaymentRequest = (invoiceId: string) =>
    openForm(
      (forms, open) => forms.openNewRequest(open, ownerOf(open), { invoiceId, saved: () => showSaved(open) }),
      'Request unavailable: {reason}',
    );

  const dailyReceivePaymentRequest = (id: string) =>
    openForm(
      (forms, open) =>
        forms.openReceipt(open, ownerOf(open), {
          id,
          today: shell.isoToday(),
          saved: () => showSaved(open),
        }),
      'Receipt unavailable: {reason}',
    );

  shell.PARTY_PARTS_STATE[PLACE] = {
    title: 'Payment requests',
    only: 'customers',
    // A function, so the right to write is asked whenever the actions are wanted and not once at
    // installation.
    actions: () => [
      mayWrite() && dailyButton('New payment request', 'request-new'),
      dailyButton('View requests', 'request-list'),
    ],
    // Without a party id or a connection nothing is read. The host given here is spread after open
    // and so replaces one that open may hold.
    redraw(host, open) {
      const { uid } = open.party;
      if (uid && S.online) void dailyLoadPaymentRequests({ ...open, uid, host });
    },
  };

  // 'request-new' and 'request-invoice' share one handler, which passes the button's value on as
  // the invoice id. Listing needs no right to write, so it goes through openPlace directly.
  Object.assign(ACTIONS, {
    'request-new': dailyNewPaymentRequest,
    'request-invoice': dailyNewPaymentRequest,
    'request-list': async () => dailyLoadPaymentRequests(await openPlace()),
    'request-review': dailyReviewPaymentRequest,
    'request-cancel': (id, button) => dailyMutatePaymentRequest(id, 'cancel', button),
    'request-reconcile': (id, button) => dailyMutatePaymentRequest(id, 'reconcile', button),
    'request-receive': dailyReceivePaymentRequest,
  } satisfies DailyActions);

  return {};
}
