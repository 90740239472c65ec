import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say } from '../../../core/phrases.ts';
import {
  type Choice,
  choiceField,
  type EntryForm,
  type Field,
  fieldForm,
  markupField,
  noteField,
  textField,
} from '../../../services/forms/shell-form-runtime.ts';
import { accountChoice } from '../../../services/ledger/account-name.ts';
import { cashSources, paidInto } from '../../../services/ledger/cash-sources.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import type { SalesInvoice, UnsettledDocument } from '../../../shared/shell-records.ts';
import { SPOILT } from '../../returns/return-reasons.ts';
import type { Shell } from '../context.ts';
import { notSent } from '../registers/reversals.ts';
import { registerField } from './dispatch-form.ts';
import { finishSave } from './finish-save.ts';
import { type ReturnedLine, returnedGoodsField } from './returned-goods.ts';
import { type NewDocument, needsConnection, serverDocuments } from './server-documents.ts';

/** Goods that a customer brings back. */
export interface ReturnFunctions {
  /** The sale for which the return form opens. */
  returnInvoice(): SalesInvoice | undefined;
  /** Whether the person is offered returns. */
  mayReturn(): boolean;
  /**
   * Posts the return, or sends the unsettled one of that sale again. Tells the person everything, and the caller whether
   * anything was sent, whatever became of it.
   */
  postReturn(sale: SalesInvoice, lines: readonly ReturnedLine[], reason: string, terms?: ReturnTerms): Promise<boolean>;
}

/** From which till or bank account the money goes back, and whether nobody can buy the goods any more. */
export interface ReturnTerms {
  readonly cash_account_id?: string | undefined;
  readonly is_spoilt?: boolean;
}

declare module '../context.ts' {
  interface ShellFunctions extends ReturnFunctions {}
}

const CHOOSE = 'Choose the sale to return: open Sales Invoices and tap Return on it.';

const TEXTS = {
  offline: 'Connect to the internet to post a return',
  retry: 'Retry same return',
  failed: 'Return confirmation unavailable:',
  review: 'See the list of returns before you enter another.',
  unconfirmed: 'Return confirmation is incomplete; retry the same return.',
  badCurrency: 'This currency had other decimals on that date. This return can’t be saved here',
  badAmount: 'Return confirmation amount is invalid; retry the same return.',
};

const RETURNED = '{number} · Returned {amount} against {sale}';
/** How the money goes back to the customer, by where the server took it from. */
const GIVEN_BACK: Readonly<Record<string, string>> = {
  cash: '{number} · Returned against {sale} · Give back {amount} in cash',
  bank: '{number} · Returned against {sale} · Give back {amount} through the bank',
  account: "{number} · Returned against {sale} · {amount} comes off the customer's account",
  write_off: '{number} · Returned {amount} against {sale} · That lowers what was written off',
};

const TITLES = {
  t: 'Return goods',
  s: 'What came back, and how much of it?',
  saveLabel: 'Complete Return',
};

const SELLABLE: readonly Choice[] = [
  ['', 'Select…'],
  ['yes', 'Yes'],
  ['no', SPOILT],
];

const isWalkIn = ({ party = '' }: SalesInvoice) => ['', '—', 'Walk-in'].includes(party);

/** Whoever takes goods back says it each time: what is damaged would be for sale again. */
const answered = (sent: UnsettledDocument | null) => (sent ? (sent.body.is_spoilt ? 'no' : 'yes') : '');

/** Who isn't known gets the money at once: from where it had come, unless something else is chosen. */
function refundField(sale: SalesInvoice, sent: UnsettledDocument | null): Field<string | undefined> {
  const none = { draw: () => '', read: () => undefined };
  if (!isWalkIn(sale) || !sale.uid) return none;
  try {
    const sources = cashSources();
    const given = sent ? sent.body.cash_account_id : paidInto(sale.uid)?.id;
    const choices = sources.map((source): Choice => [source.id, accountChoice(source, sources)]);
    const first: Choice[] = given ? [] : [['', say('Choose the account…')]];
    return choiceField('The money goes back from', [...first, ...choices], {
      value: String(given ?? ''),
      needs: 'Choose the cash or bank account.',
      names: true,
    });
  } catch {
    // The device book isn't open to the person: the money goes back as it came.
    return none;
  }
}

/** The server posts returns: it knows what was sold, at which discounts and tax, and what came back already. */
export function installReturnForm(shell: Shell): ReturnFunctions {
  const { S, FORMS_STATE: FORMS } = shell;
  const documents = serverDocuments(shell, { number: 'return_no', amount: 'total', date: 'return_date', texts: TEXTS });
  const keyOf = ({ uid, no }: SalesInvoice) => `return:${uid ?? no}`;
  const unsettled = (sale: SalesInvoice) => documents.unsettled(keyOf(sale));

  function returnInvoice(): SalesInvoice | undefined {
    const { returnInv } = S;
    if (!returnInv) return undefined;
    return returnInv.startsWith('u:') ? shell.invByUid(returnInv.slice(2)) : shell.invByNo(returnInv);
  }

  /** Whether the person is offered returns. Where no screen shows what waits for approval, only who approves it themselves is. */
  function mayReturn(): boolean {
    const access = globalThis.ZarlenBusinessAccess;
    if (!access) return true;
    const isDecided = shell.callIfThere('hasRoute', '/returns') !== false || access.may('GET', '/correction-approvals');
    return isDecided && access.may('POST', '/returns');
  }

  /** The return as it is sent; null after the person was told what is wrong. */
  function requestOf(
    sale: SalesInvoice,
    lines: readonly ReturnedLine[],
    reason: string,
    { cash_account_id, is_spoilt }: ReturnTerms,
  ): NewDocument | null {
    const refuse = (problem: Phrase) => {
      shell.toast(problem);
      return null;
    };
    const goods = lines.map(({ c, q }) => ({ c, q, item: shell.item(c) }));
    const unknown = goods.find(({ item }) => !item?.uid);
    if (unknown) return refuse(['Return was not posted: {code} has not reached the server yet', { code: unknown.c }]);
    if (new Set(goods.map(({ item }) => item)).size < goods.length) {
      return refuse('Return was not posted: quantity is unavailable or invalid');
    }
    return {
      path: '/returns',
      body: {
        id: shell.newUid(),
        sale_id: sale.uid,
        return_date: shell.isoToday(),
        reason: reason || null,
        items: goods.map(({ item, q }) => ({ product_id: item?.uid, qty: q })),
        ...(cash_account_id && { cash_account_id }),
        ...(is_spoilt && { is_spoilt }),
      },
      // What is spoilt is in no stock afterwards.
      moves: goods.map(({ c, q, item }) => ({ c, n: item?.n ?? c, s: is_spoilt ? undefined : item?.s, q })),
    };
  }

  async function postReturn(
    sale: SalesInvoice,
    lines: readonly ReturnedLine[],
    reason: string,
    terms: ReturnTerms = {},
  ): Promise<boolean> {
    const owner = businessOwner();
    let isSent = unsettled(sale) !== null;
    // The customer may be back before the sale has gone up.
    const isKnown = isSent || !S.online || (await shell.sendDocument(sale));
    if (!owner.holds()) return false;
    if (!isKnown) {
      shell.toast(notSent(sale));
      return false;
    }
    const posted = await documents.send(keyOf(sale), () => {
      const request = requestOf(sale, lines, reason, terms);
      isSent = request !== null;
      return request;
    });
    if (!posted) return isSent;
    const { number, minor, answer, isShown } = posted;
    if (isShown) shell.closeSheets();
    const amount = documentMoney.amount(shell.majorOf(minor));
    finishSave(shell);
    shell.toast([GIVEN_BACK[String(answer.given_back)] ?? RETURNED, { number, amount, sale: sale.no }]);
    void documents.refresh();
    return true;
  }

  // The form

  const formOf = (sale: SalesInvoice) =>
    fieldForm(shell, {
      ...TITLES,
      fields: () => ({
        sale: markupField(html`<p class="two-ends">${inMarkup('Against')} <b><bdi>${sale.no}</bdi></b>
          ${isWalkIn(sale) ? inMarkup('Walk-in') : safeHtml(html`<bdi>${sale.party}</bdi>`)}</p>`),
        offline: needsConnection,
        note: noteField('The money back is worked out from the sale, with its discounts and tax.'),
        goods: returnedGoodsField(shell, sale, () => unsettled(sale)),
        reason: textField('Reason', {
          value: String(unsettled(sale)?.body.reason ?? ''),
          max: 2_000,
          example: 'e.g. damaged in transit',
          needs: 'Enter the reason for this return.',
        }),
        sellable: choiceField('Can it be sold again?', SELLABLE, {
          value: answered(unsettled(sale)),
          needs: 'Say whether it can be sold again.',
        }),
        source: refundField(sale, unsettled(sale)),
        earlier: registerField(TEXTS.review, 'Returns', 'returns'),
      }),
      async save({ goods, reason, sellable, source }) {
        await postReturn(sale, goods, reason, { cash_account_id: source, is_spoilt: sellable === 'no' });
        return false;
      },
    });

  let form: EntryForm | undefined;

  FORMS.return = {
    ...TITLES,
    body() {
      const sale = returnInvoice();
      form = sale && formOf(sale);
      return form?.body() ?? registerField(CHOOSE, 'Sales Invoices', 'invoices').draw('', shell);
    },
    init() {
      const sale = returnInvoice();
      const save = form?.init();
      if (!sale || !save) {
        return () => {
          shell.toast(CHOOSE);
          return false;
        };
      }
      documents.open(keyOf(sale));
      return documents.saver(keyOf(sale), async () => (unsettled(sale) ? postReturn(sale, [], '') : save()));
    },
  };

  return { returnInvoice, mayReturn, postReturn };
}
