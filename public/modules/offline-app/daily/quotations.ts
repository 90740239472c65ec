/*
 * Puts the quotations part on a customer's page: offers are listed, moved from status to status,
 * turned into invoices, and shared as a message or a PDF. Each read replaces both the rows and the
 * map called listed, from which the later actions take an offer's number, dates and total. Changes
 * of status and conversions share one path, change, which posts, confirms the answer and loads the
 * list again. Sharing a message uses the listed offer as it is, whereas the PDF is built from a
 * fresh read.
 */
import { fmt } from '../../../core/fmt.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText, say } from '../../../core/phrases.ts';
import { confirm } from '../../../core/questions.ts';
import {
  confirmConversion,
  confirmQuotationStatus,
  QUOTATION_STATUSES,
  type Quotation,
  readQuotations,
} from '../../../services/parties/quotation-contract.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import { amountMarkup, cardMarkup, rowActions } from './party-markup.ts';
import type { PartyPlace } from './party-page.ts';
import { fileNumber, type PaperWay } from './party-papers.ts';
import { stepOn } from './party-step.ts';

const PLACE = 'dailyQuotations';
const OFFLINE = 'Connect and sign in to manage quotations.';

/** Offers to a customer, on the customer's page. Only the server keeps them. */
export function installQuotations(shell: Shell): Record<string, never> {
  const { platform, DAILY_ACTIONS_STATE: ACTIONS, dailyButton } = shell;
  /** The offers on the page, by their ids. */
  let listed = new Map<string, Quotation>();

  const openPlace = () => shell.dailyRequestContext(PLACE, OFFLINE);
  const mayWrite = () => shell.dailyMayCreate('sale');

  async function dailyLoadQuotations(open: PartyPlace | null): Promise<void> {
    if (!open) return;
    const { uid, host } = open;
    await shell.fillFromServer(host, {
      offline: OFFLINE,
      signedOut: OFFLINE,
      loading: 'Loading…',
      failed: 'Quotations unavailable',
      // The customer's id goes to the reader as well as into the query, so the answer is read as
      // that of this customer.
      read: async (server) => readQuotations(await server.get(`/quotations?party_id=${encodeURIComponent(uid)}`), uid),
      draw(rows) {
        // Replaced as a whole in the same step that draws the rows, so the buttons on the page and
        // the offers they refer to belong to one read.
        listed = new Map(rows.map((row) => [row.id, row]));
        host.innerHTML = cardMarkup(rows.map(rowMarkup), 'No quotations yet.');
      },
    });
  }

  function rowMarkup(one: Quotation): string {
    const { quotation_no, currency, total, status, issue_date, valid_until } = one;
    // An offer without an end date gets no such text at all.
    const until = valid_until && html` · ${inMarkup('valid until')} ${shell.dailyDate(valid_until)}`;
    return html`<div class="daily-row">
      <span class="daily-grow">
        <b>${ownText(quotation_no)}</b>
        <small>${inMarkup(QUOTATION_STATUSES[status])} · ${shell.dailyDate(issue_date)}${safeHtml(until)}</small>
      </span>
      ${amountMarkup(`${currency} ${documentMoney.amount(total)}`)}
      ${rowActions(buttonsOf(one))}
    </div>`;
  }

  // With the right to write, a draft can be marked sent, accepted or declined, and a sent offer
  // accepted or declined. An accepted one can become an invoice if the invoicing screen is there.
  // Sharing is offered in any status and without that right; the download is left out on a phone.
  function buttonsOf({ id, status }: Quotation): TrustedMarkup[] {
    const isOpen = status === 'draft' || status === 'sent';
    // Its draft would lie there where nobody can post it.
    const canInvoice = mayWrite() && status === 'accepted' && shell.hasScreen('invoicing');
    // Entries whose condition fails are false and are dropped below. The values join id and
    // status, or id and way, with a colon, which the handlers split again; an id must therefore
    // hold no colon.
    const buttons = [
      mayWrite() && status === 'draft' && (['Mark sent', 'quote-status', `${id}:sent`] as const),
      mayWrite() && isOpen && (['Accepted', 'quote-status', `${id}:accepted`] as const),
      mayWrite() && isOpen && (['Declined', 'quote-status', `${id}:declined`] as const),
      canInvoice && (['Make invoice', 'quote-convert', id] as const),
      ['Share PDF', 'quote-pdf', `${id}:share`] as const,
      !platform.phone && (['Download PDF', 'quote-pdf', `${id}:download`] as const),
      ['Share', 'quote-share', id] as const,
    ];
    return buttons.flatMap((button) => (button ? dailyButton(button[0], button[1], button[2]) : []));
  }

  async function dailyNewQuotation(): Promise<void> {
    const open = await openPlace();
    if (!open || !mayWrite()) return;
    const { openNewQuotation } = await import('./quotation-form.ts');
    // The list is loaded again for the place opened here, once the form reports the offer saved.
    await openNewQuotation(shell, open, () => dailyLoadQuotations(open));
  }

  async function dailyQuotationStatus(value: string, button: HTMLElement): Promise<void> {
    const [id = '', status = ''] = value.split(':');
    // An id that is not in the list gives an empty number and no end date; the question is then
    // skipped and the change is still posted.
    const { quotation_no: number = '', valid_until: ended } = listed.get(id) ?? {};
    // ISO days sort as text in the order of time. On the last valid day itself the comparison is
    // false, so the question comes from the day after.
    if (status === 'accepted' && ended && ended < shell.isoToday()) {
      const isMeant = await confirm({
        title: 'Accept this quotation all the same?',
        message: [
          '{number} was valid until {date}. Its prices hold for the invoice.',
          { number, date: fmt.date(ended) },
        ],
        confirmText: 'Accepted',
        danger: false,
      });
      // Stops before anything is posted, so the offer keeps its status.
      if (!isMeant) return;
    }
    await change(
      button,
      `/quotations/${encodeURIComponent(id)}/status`,
      { status },
      'Quotation not updated: {reason}',
      (answer) => confirmQuotationStatus(answer, id, status),
    );
  }

  async function dailyConvertQuotation(id: string, button: HTMLElement): Promise<void> {
    const isDone = await change(
      button,
      `/quotations/${encodeURIComponent(id)}/convert`,
      {},
      'Invoice not created: {reason}',
      confirmConversion,
    );
    // The draft invoice does not appear in this list, so the notice says where to go on.
    if (isDone) shell.toast('Draft invoice created. Review and post it from Invoices.');
  }

  // Shared path of the status change and the conversion. The parameter confirm hides the imported
  // question of the same name: in here it checks the server's answer and asks the user nothing.
  async function change(
    button: HTMLElement,
    path: string,
    body: object,
    failed: string,
    confirm: (answer: unknown) => void,
  ): Promise<boolean> {
    const open = await openPlace();
    if (!open || !mayWrite()) return false;
    return stepOn(shell, button, {
      // The check runs inside send, so an answer it throws on counts as a failed step and not as a
      // done one.
      send: async (server) => confirm(await server.post(path, body)),
      failed,
      after: () => dailyLoadQuotations(open),
    });
  }

  function dailyShareQuotation(id: string): void {
    const shown = shownQuotation(id);
    if (!shown) return;
    const { party, quotation } = shown;
    const { quotation_no: number, currency, total, valid_until: date } = quotation;
    const values = { number, business: shell.S.tenant, customer: party.n, amount: `${currency} ${total}` };
    // Two whole phrases instead of one with an optional piece, so that each can be put into words
    // as a full sentence.
    const message = date
      ? say([
          'Quotation {number} from {business} for {customer}: {amount}, valid until {date}. Reply to accept.',
          { ...values, date },
        ])
      : say(['Quotation {number} from {business} for {customer}: {amount}. Reply to accept.', values]);
    // A customer without a phone number is passed on with null.
    const items = [{ name: party.n, message, phone: party.p ?? null }];
    shell.dailyOpenShareReview(
      'Review quotation message',
      items,
      'Edit before sharing. Use Share PDF for the full quotation.',
    );
  }

  /** A quotation on the page, with the customer whose page that is. */
  function shownQuotation(id: string) {
    // The map may still hold the offers of a customer viewed before, so the offer's party must
    // match the page's. Otherwise a message could go out with one customer's name and another's
    // total.
    const quotation = listed.get(id);
    const { party } = shell.dailyParty() ?? {};
    if (quotation && party?.uid && party.uid === quotation.party_id) return { quotation, party, partyId: party.uid };
    shell.toast('Quotation is unavailable for this customer');
    return undefined;
  }

  async function exportQuotationPdf(value: string): Promise<void> {
    const [id = '', way = ''] = value.split(':');
    // The paper is issued on this part's element, found by the same name under which the part is
    // registered.
    const place = shell.$(`#${PLACE}`);
    const shown = shownQuotation(id);
    if (!shown || !place) return;
    const { party, partyId, quotation } = shown;
    await shell.issuePartyPaper(place, {
      as: way as PaperWay,
      async read(server) {
        const { quotationContent } = await import('../../../services/papers/quotation-document.ts');
        // Reads the offer again for the content; the listed one supplies just the number in the
        // file name.
        const answer = await server.get(`/quotations/${encodeURIComponent(id)}`);
        const content = quotationContent(answer, { id, partyId, party: party.n });
        return { content, fileName: `quotation-${fileNumber(quotation.quotation_no)}.pdf` };
      },
      failed: 'Quotation PDF unavailable: {reason}',
      changed: 'Quotation PDF not downloaded: it changed while the PDF was being prepared. Download it again.',
    });
  }

  shell.PARTY_PARTS_STATE[PLACE] = {
    title: 'Quotations',
    only: 'customers',
    // Viewing is offered to whoever sees the part, a new quotation only with the right to write,
    // asked anew at each call.
    actions: () => [
      mayWrite() && dailyButton('New quotation', 'quote-new'),
      dailyButton('View quotations', 'quote-list'),
    ],
    // Without a connection, what was read before is better than nothing.
    redraw(host, open) {
      // The id is copied into the place beside the given host, because the loader takes both from
      // there. The load is not waited for, so redrawing the page goes on at once.
      const { uid } = open.party;
      if (uid && shell.S.online) void dailyLoadQuotations({ ...open, uid, host });
    },
  };

  // The keys must equal the action names given to dailyButton above, as a button finds its handler
  // by that name.
  Object.assign(ACTIONS, {
    'quote-new': dailyNewQuotation,
    'quote-list': async () => dailyLoadQuotations(await openPlace()),
    'quote-status': dailyQuotationStatus,
    'quote-convert': dailyConvertQuotation,
    'quote-share': dailyShareQuotation,
    'quote-pdf': exportQuotationPdf,
  } satisfies DailyActions);

  return {};
}
