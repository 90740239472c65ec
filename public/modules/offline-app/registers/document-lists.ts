import { AccountCode } from '../../../../packages/accounting-core/chart.ts';
import { isCalendarDay } from '../../../../packages/shared/calendar-day.ts';
import { isSignedDigits } from '../../../../packages/shared/exact-text.ts';
import { element } from '../../../core/element.ts';
import { writeRows } from '../../../core/long-list.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../../../core/phrases.ts';
import { writeList } from '../../../core/write-list.ts';
import { isSettlement } from '../../../services/parties/party-context.ts';
import { badgePainter } from '../../../services/sync/shell-refresh-sync-badges.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { deviceBookOpened, isBookOpening } from '../../../shared/device-book.ts';
import { directionOf } from '../../../shared/pull-book/documents.ts';
import type { BookPayment, Party, PurchaseBill, SalesInvoice } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { isStillToCome, noneOrToCome, STILL_TO_COME } from '../sync/download-note.ts';
import { readableBook } from '../sync/follow-device-book.ts';
import { latestFirst } from './latest-first.ts';
import { newRows } from './new-rows.ts';
import { isUnsent } from './reversals.ts';

/** What was sold, bought and paid, the latest first, and how far each has come on its way to the server. */
export interface DocumentListFunctions {
  /** Draws one of the registers; without a name all of them. */
  renderTxn(register?: keyof typeof REGISTERS): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends DocumentListFunctions {}
}

type Row = SalesInvoice & PurchaseBill & BookPayment;

const REGISTERS = {
  invoices: {
    table: '#invTable tbody',
    subtitle: '#invSub',
    type: 'sale',
    reversed: 'sales',
    reverse: ['Reverse', { meaning: 'a sale' }],
    none: 'No sales invoices yet.',
    one: '{count} invoice',
    many: '{count} invoices',
    /** The account that says what is open. */
    open: { code: AccountCode.AccountsReceivable, text: '{amount} receivable' },
  },
  bills: {
    table: '#billTable tbody',
    subtitle: '#billSub',
    type: 'purchase',
    reversed: 'purchases',
    reverse: ['Reverse', { meaning: 'a purchase' }],
    none: 'No purchase bills yet.',
    one: '{count} bill',
    many: '{count} bills',
    open: { code: AccountCode.AccountsPayable, text: '{amount} payable' },
  },
  payments: {
    table: '#payTable tbody',
    subtitle: '#paySub',
    type: 'payment',
    reversed: 'payments',
    reverse: 'Reverse',
    none: 'No payments yet.',
    one: '{count} movement recorded',
    many: '{count} movements recorded',
    open: undefined,
  },
} as const;
type Register = (typeof REGISTERS)[keyof typeof REGISTERS];

const NONE = '—';
/** As many as a phone shows at once, and a few more. */
const LATEST = 20;

/** By the status in small letters. What isn't here is shown as it came. */
const STATES: Readonly<Record<string, readonly [word: Phrase, colour: string]>> = {
  posted: ['Posted', 'usual'],
  open: ['Open', 'is-open'],
  void: ['Reversed', 'p3'],
  overdue: ['Overdue', 'p3'],
  'due soon': ['Due soon', 'p2'],
  paid: ['Paid', 'p4 usual'],
  partial: ['Partial', 'p2'],
  sent: ['Sent', ''],
  received: [['Received', { meaning: 'a bill' }], ''],
  draft: ['Draft', ''],
  returned: ['Returned', ''],
  'partly returned': ['Partly returned', ''],
};

export function installDocumentLists(shell: Shell): DocumentListFunctions {
  const { $, D } = shell;
  const newIn = newRows();

  /** Documents name their party by its code on this device or by its id on the server. */
  const keyOf = ({ sup, cust = '' }: Row) => sup || cust;
  const partiesFor = ({ sup }: Row) => (sup ? D.suppliers : D.customers);
  const unnamed = ({ party, res }: Row) => (party && party !== NONE ? party : res === 'sale' ? WALK_IN : NONE);

  function nameOf(row: Row): string {
    const key = keyOf(row);
    const isIt = ({ c, uid, n }: Party) => (c === key || uid === key) && n.trim() !== '';
    return (key && partiesFor(row).findLast(isIt)?.n) || unnamed(row);
  }

  /** As `nameOf`, for thousands of documents. */
  function namesOfAll(): (row: Row) => string {
    const namesIn = (list: readonly Party[]) =>
      new Map(list.flatMap(({ c, uid = c, n }) => (n.trim() ? [[c, n] as const, [uid, n] as const] : [])));
    const names = new Map([D.customers, D.suppliers].map((list) => [list, namesIn(list)]));
    return (row) => names.get(partiesFor(row))?.get(keyOf(row)) ?? unnamed(row);
  }

  function amountOf({ amt, amtm }: Row): string {
    const minor = isSignedDigits(amtm) ? amtm : amt === undefined ? null : shell.toMinor(amt);
    return documentMoney.amount(minor === null ? (amt ?? NONE) : shell.majorOf(minor));
  }

  /** Negative and positive are told apart by more than the colour. */
  const movedAmount = (row: Row) => `${row.dir < 0 ? '-' : '+'}${amountOf(row)}`;

  /** What came back of each sale, by its id. */
  function returnedAmounts(): ReadonlyMap<string, number> {
    const amounts = new Map<string, number>();
    for (const { saleUid, amt, st } of D.returns ?? []) {
      if (saleUid && st !== 'void') amounts.set(saleUid, (amounts.get(saleUid) ?? 0) + (shell.toMinor(amt) ?? 0));
    }
    return amounts;
  }

  function stateOf({ uid = '', st = '', amt }: Row, { returned }: Drawing): string {
    const back = st === 'void' ? undefined : returned.get(uid);
    if (back === undefined) return st;
    return back >= (shell.toMinor(amt) ?? Number.POSITIVE_INFINITY) ? 'returned' : 'partly returned';
  }

  /** Who paid ahead, or on account, may owe nothing though no money was set against the document: nobody is late then. */
  function openBalances(): Drawing['isOwed'] {
    // What was paid since may be missing: nobody is called late by half a book.
    if (shell.canonicalFiguresReady() && shell.bookExtent() !== 'whole') return () => false;
    const book = shell.canonicalFiguresReady() ? shell.canonicalRead() : undefined;
    const known = new Map<string, boolean>();
    function owes(code: string, isSupplier: boolean): boolean {
      const id = D[isSupplier ? 'suppliers' : 'customers'].find(({ c, uid }) => c === code || uid === code)?.uid;
      if (!book || !id) return true;
      const balance = book.partyBalance(id);
      return isSupplier ? balance < 0 : balance > 0;
    }
    return ({ cust, sup }) => {
      const party = sup ?? cust ?? '';
      const isOwed = known.get(party) ?? owes(party, sup !== undefined);
      known.set(party, isOwed);
      return isOwed;
    };
  }

  function stateMarkup(st: string): TrustedMarkup {
    const [word, colour] = STATES[st.toLowerCase()] ?? [st, ''];
    return safeHtml(word && html`<span class="pill ${colour}">${inMarkup(word)}</span>`);
  }

  function rowMarkup(register: Register, row: Row, drawing: Drawing): string {
    const state = stateOf(row, drawing);
    const isPaid = CLOSED.has(state) ? undefined : isSettled(row);
    // Of a sale or purchase the server only says that it is posted.
    const standing = state === 'posted' && isPaid !== undefined ? paidOrOpen(isPaid, row, drawing) : state;
    const day = isCalendarDay(row.due) && !CLOSED.has(standing) && !isPaid ? row.due : undefined;
    const due = day && drawing.isOwed(row) ? day : undefined;
    const isLate = due !== undefined && due < shell.isoToday() && OPEN.has(standing);
    const { type } = register;
    const party = nameOf(row);
    const badge = element('span', {
      'data-sync-id': row.uid ?? '',
      'data-sync-v6': row.v6 ? '1' : '0',
      'data-sync-sy': row.sy ? '1' : '0',
      'data-sync-type': type,
    });
    drawing.paintBadge(badge);
    const states = (isLate ? lateStates(standing) : [standing]).map((one) => stateMarkup(one).markup);
    const told = html`${safeHtml(states.join(' '))} ${safeHtml(badge.outerHTML)}${safeHtml(reasonMarkup(register, row))}`;
    const amount = type === 'payment' ? movedAmount(row) : amountOf(row);
    return html`<tr class="${drawing.isNew(row) ? 'new' : ''}">
      <td class="nowrap ${party === NONE ? 'named' : ''}">${numberMarkup(row)} <div class="cell-below">${shell.dailyDate(row.dt)}${receiptMarkup(row)}</div></td>
      ${safeHtml(partyCell(party))}
      ${safeHtml(type === 'payment' ? html`<td>${inMarkup(modeOf(row))}</td>` : dueCell(due))}
      <td class="num sum"><bdi dir="ltr" data-no-i18n>${amount}</bdi></td>
      <td class="doc-state">${safeHtml(told)}</td>
      <td><div class="row-actions">${safeHtml((drawing.mayReturn && standing !== 'returned' ? returnMarkup(row) : '') + reverseMarkup(register, row))}</div></td>
    </tr>`;
  }

  /** Only the server shows a document whole. */
  function numberMarkup(row: Row): TrustedMarkup {
    const { no, uid, res } = row;
    const number = ownText(no);
    if (!res || !uid || isUnsent(row)) return number;
    return safeHtml(html`<button type="button" class="link" data-document="${res}s/${uid}">${number}</button>`);
  }

  /** The customer has the till's number on paper. */
  const receiptMarkup = ({ ref, no }: Row) => (ref && ref !== no ? safeHtml(html` · ${ownText(ref)}`) : '');

  const dueCell = (day: string | undefined) =>
    day ? html`<td data-side="${say('Due date')}">${shell.dailyDate(day)}</td>` : html`<td class="nil">${NONE}</td>`;

  function returnMarkup(row: Row): string {
    const lines = row.ln?.length || row.sln?.length;
    if (row.res !== 'sale' || !lines || row.st === 'void') return '';
    return html`<button type="button" class="mini-btn" data-return="${row.no}" data-return-uid="${row.uid ?? ''}">${inMarkup('Return')}</button>`;
  }

  function reverseMarkup({ reversed, reverse }: Register, row: Row): string {
    if (!shell.canReverseDoc(reversed, row)) return '';
    const label = shell.openReversal(reversed, row) === undefined ? reverse : 'Retry same reversal';
    return html`<button type="button" class="mini-btn" data-reverse-doc="${reversed}/${row.uid ?? ''}">${inMarkup(label)}</button>`;
  }

  /** Below the state of a document whose reversal may have gone through. */
  function reasonMarkup({ reversed }: Register, row: Row): string {
    const reason = shell.openReversal(reversed, row);
    return reason === undefined
      ? ''
      : html`<br><small>${inMarkup('Original reversal reason:')} ${ownText(reason)}</small>`;
  }

  function subtitleOf({ one, many, open }: Register, rows: number): Phrase[] {
    const counted: Phrase = [rows === 1 ? one : many, { count: rows }];
    if (!open || shell.bookExtent() !== 'whole') return [counted];
    try {
      const amount = documentMoney.amount(shell.majorOf(shell.accountNaturalMinor(open.code)));
      return [counted, '·', [open.text, { amount }]];
    } catch {
      // The balance can't be read now. The list does without.
      return [counted];
    }
  }

  /** Until the documents of all years are there, the device book tells the latest sales. */
  function latestOf(name: keyof typeof REGISTERS): readonly Row[] {
    if (isBookOpening()) void deviceBookOpened().then(() => shell.redrawPage(name));
    const open = name === 'invoices' ? readableBook(shell) : null;
    // The lists may have heard more from the server than the device book has.
    if (!open || open.db.cursor() < (shell.PULL_STATE.bookCursor ?? 0)) return [];
    return latestFirst(open.hydration.latestSales(open.db, LATEST) as Row[]).slice(0, LATEST);
  }

  function all(name: keyof typeof REGISTERS): readonly Row[] {
    // No money moved where something was set against a document.
    const held =
      name === 'payments'
        ? [...D.payments, ...reversedPayments(D.payments)].filter(({ mode: method }) => !isSettlement({ method }))
        : D[name];
    return latestFirst(held as Row[]);
  }

  function draw(name: keyof typeof REGISTERS): void {
    const register = REGISTERS[name];
    const body = $(register.table);
    const isPart = shell.awaitsDocuments(name);
    const rows = isPart ? latestOf(name) : all(name);
    if (!isPart)
      tell($(register.subtitle), ...(isStillToCome(shell) ? [STILL_TO_COME] : subtitleOf(register, rows.length)));
    else tell($(register.subtitle), rows.length > 0 ? 'The latest invoices. All others follow in a moment.' : '');
    if (rows.length === 0) {
      writeList(body, [shell.noRows(6, say(isPart ? 'Opening your books…' : noneOrToCome(shell, register.none)))]);
      return;
    }
    const drawing: Drawing = {
      paintBadge: badgePainter(say),
      isNew: newIn(),
      mayReturn: shell.mayReturn(),
      returned: returnedAmounts(),
      isOwed: openBalances(),
    };
    let searchedName: typeof nameOf | undefined;
    writeRows(body, rows, (row) => rowMarkup(register, row, drawing), {
      isLong: isPart,
      isPart,
      textOf(row) {
        searchedName ??= namesOfAll();
        return `${row.no} ${row.ref ?? ''} ${searchedName(row)} ${row.dt ?? ''} ${amountOf(row)}`;
      },
    });
  }

  return {
    renderTxn(register) {
      for (const name of register ? [register] : (['invoices', 'bills', 'payments'] as const)) draw(name);
    },
  };
}

/** The lists let go of what was taken back. Whoever looks for such a payment finds it here, as they find a sale. */
function reversedPayments(held: readonly BookPayment[]): BookPayment[] {
  const rows = globalThis.__ZARLEN_V6_LOCAL__?.raw().all(REVERSED_PAYMENTS) ?? [];
  if (rows.length === 0) return [];
  const known = new Set(held.map(({ uid }) => uid));
  return rows
    .filter(({ id }) => !known.has(String(id)))
    .map(({ id, payment_no, party, payment_date, amount, method, direction, created_at }) => ({
      uid: String(id),
      no: String(payment_no),
      party: String(party ?? NONE),
      dt: String(payment_date),
      amtm: String(amount),
      mode: String(method),
      dir: directionOf(direction),
      st: 'void',
      sy: String(created_at),
    }));
}

const REVERSED_PAYMENTS = `
  SELECT d.id, d.payment_no, d.payment_date, CAST(d.amount_minor AS TEXT) AS amount, d.method, d.direction, d.created_at,
    p.display_name AS party
  FROM payments d LEFT JOIN parties p ON p.id = d.party_id WHERE d.sync_state = 'deleted' AND d.server_seq > 0`;

const paidOrOpen = (isPaid: boolean, row: Row, { isOwed }: Drawing): string => {
  if (isPaid) return 'paid';
  return isOwed(row) ? 'open' : 'posted';
};

/** That some of it came back is said as well. */
const lateStates = (standing: string) => (standing === 'partly returned' ? [standing, 'overdue'] : ['overdue']);

const OPEN = new Set(['open', 'posted', 'sent', 'received', 'partial', 'partly returned']);
const CLOSED = new Set(['paid', 'void', 'returned']);

/**
 * Whether a sale or a purchase was paid, at once or since, or was never owed: only what is drawn is asked for. Invoices and bills
 * say it themselves.
 */
function isSettled({ res, uid = '', cust, sup, amtm }: Row): boolean | undefined {
  if (res !== 'sale' && res !== 'purchase') return undefined;
  if (!(cust || sup)) return true;
  const paid = globalThis.__ZARLEN_V6_LOCAL__?.raw().get(paidOn(res), [uid])?.paid;
  return isSignedDigits(paid) && isSignedDigits(amtm) && BigInt(paid) >= BigInt(amtm);
}

/** What was taken back, such as a cheque that bounced, paid nothing. */
const paidOn = (document: 'sale' | 'purchase') => `
  SELECT CAST(SUM(a.amount_minor) AS TEXT) AS paid
  FROM payment_allocations a JOIN payments p ON p.id = a.payment_id AND p.sync_state <> 'deleted' WHERE a.${document}_id = ?`;

/** The till writes this where nobody is named; from the server such a sale comes without a name. */
const WALK_IN = 'Walk-in';
const partyCell = (name: string) =>
  name === NONE
    ? html`<td class="nil">${NONE}</td>`
    : html`<td class="named"><b>${name === WALK_IN ? inMarkup(name) : ownText(name)}</b></td>`;

/** What one drawing looks up once. */
interface Drawing {
  paintBadge(badge: HTMLElement): void;
  isNew(row: Row): boolean;
  readonly mayReturn: boolean;
  readonly returned: ReadonlyMap<string, number>;
  /** Whether its party owes, or is owed, anything at all. */
  isOwed(row: Row): boolean;
}

/** The server writes it small. */
const modeOf = ({ mode = '' }: Row) => (mode ? mode.charAt(0).toUpperCase() + mode.slice(1) : NONE);
