/*
 * Draws the ledger of one account, customer or supplier and lets the user pick which. The key in
 * S.ledKey decides what is shown: the picker and openLedger write it, and renderLedgerView reads
 * it. From the key comes a Subject with a title, a nature and a late reader, whose statement fills
 * the table and the four cards. What can't be found or read gives a single row with the reason
 * instead. The last successful drawing stays in `shown`, from which a file can be made.
 */
import { lateList } from '../../../../packages/shared/late-list.ts';
import { sayNote } from '../../../core/entry-note.ts';
import { writeRows } from '../../../core/long-list.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../../../core/phrases.ts';
import { wholeBook } from '../../../services/book/whole-book.ts';
import { offerChoices, type SearchedChoice } from '../../../services/dialogs/narrow-choices.ts';
import { accountName } from '../../../services/ledger/account-name.ts';
import {
  accountStatement,
  type LedgerLine,
  type LedgerStatement,
  ledgerStatement,
} from '../../../services/ledger/ledger-statement.ts';
import { isDebitKind } from '../../../services/reports/book-accounts.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { CLS, classOfType } from '../../../shared/account-classes.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { AccountHead, Party } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { figureCells } from '../figure-cells.ts';

/**
 * Every posting against one account, customer or supplier. Keys name them: "ac:1000", "cu:CUST-007", "su:SUPP-002"; what has
 * the attribute `data-led` with a key opens that ledger.
 */
export interface LedgerPageFunctions {
  ledgerKeys(): LedgerGroup[];
  buildLedgerPicker(): void;
  renderLedgerView(): void;
  openLedger(key: string): void;
  /** What stands there now, for a file; undefined while it can't be read. */
  shownLedger(): ShownLedger | undefined;
}

interface LedgerGroup {
  /** Its name. */
  readonly g: string;
  /**
   * v is the key that goes into S.ledKey, l the label. For parties the list is a late one, so a
   * label is made when its place is read.
   */
  readonly items: readonly { readonly v: string; readonly l: string }[];
}

export interface ShownLedger {
  /** Two drawings of the same figures have the same. */
  readonly figures: string;
  /** By the columns of the page. */
  rows(): string[][];
}

declare module '../context.ts' {
  interface ShellFunctions extends LedgerPageFunctions {}
}

/** Accounts Receivable: who owes what is asked for most. */
const FIRST_KEY = 'ac:1100';
const NONE = '—';
/**
 * Date, reference, memo and a column that holds only a dash, then debit, credit and balance. The
 * spans and cell lists below must add up to this.
 */
const COLUMNS = 7;

/** Each figure with the note below it. */
const CARDS = [
  ['#ledOpen', '#ledOpenD'],
  ['#ledDr', '#ledDrN'],
  ['#ledCr', '#ledCrN'],
  ['#ledClose', '#ledCloseD'],
] as const;

interface Subject {
  readonly title: string;
  readonly kind: readonly Phrase[];
  /**
   * Decides the sign convention given to the statement and the word "debit" or "credit" on the
   * cards.
   */
  readonly isDebitNatured: boolean;
  /** Gives null for an account that the book doesn't hold. Nobody can read what the server doesn't know yet. */
  readonly read: (() => LedgerStatement | null) | undefined;
}

export function installLedgerPage(shell: Shell): LedgerPageFunctions {
  const { $, D, S } = shell;
  let shown: ShownLedger | undefined;
  const amount = (minor: bigint) => documentMoney.amount(shell.majorOf(minor));
  // Takes a number where amount takes a bigint. BigInt throws on a fraction, so minor units must
  // be whole.
  const orNone = (minor: number) => (minor === 0 ? NONE : amount(BigInt(minor)));

  const ledgerKeys = (): LedgerGroup[] => [
    {
      g: say('Chart of Accounts'),
      items: shell.uniqueAccounts().map((head) => ({ v: `ac:${head.c}`, l: `${head.c} — ${accountName(head)}` })),
    },
    { g: say('Customers'), items: choicesOf('cu', D.customers) },
    { g: say('Suppliers'), items: choicesOf('su', D.suppliers) },
  ];

  /** Nobody waits for the names of thousands who aren't searched yet. */
  function choicesOf(kind: string, list: readonly Party[]): LedgerGroup['items'] {
    // The copy keeps places and length steady while labels are read later. partyLabel still gets
    // the original list, because it remembers the names it checked by that very array.
    const parties = [...list];
    return lateList(parties.length, (at) => {
      const party = parties[at] as Party;
      return { v: `${kind}:${party.c}`, l: shell.partyLabel(list, party) };
    });
  }

  function buildLedgerPicker(): void {
    const picker = $<HTMLSelectElement>('#ledPick');
    if (!picker) return;
    let length = 0;
    // Each group remembers where it starts in one running count. With 40 accounts and 12 customers
    // the starts are 0, 40 and 52.
    const groups = ledgerKeys().map((group) => {
      const from = length;
      length += group.items.length;
      return { ...group, from };
    });
    const choiceAt = (place: number): SearchedChoice => {
      // The last group that starts at or before the place holds it: place 45 is in the group from
      // 40, at index 5. An empty group shares its start with the next one, and findLast then
      // rightly takes the later.
      const { g = '', items = [], from = 0 } = groups.findLast((group) => group.from <= place) ?? {};
      const { v = '', l = '' } = items[place - from] ?? {};
      return [v, l, '', g];
    };
    offerChoices(picker, lateList(length, choiceAt));
    picker.value = S.ledKey ?? FIRST_KEY;
  }

  /** One that was made inactive has left the chart, but not the book: reports still lead to what was posted there. */
  function headOf(code: string): Pick<AccountHead, 'c' | 'n' | 'k' | 's'> | undefined {
    const head = shell.acctOf(code);
    // The balances are asked only if the chart lacks the code and nothing keeps the figures from
    // being read.
    if (head || shell.whyNoFigures()) return head ?? undefined;
    const posted = shell
      .canonicalRead()
      .accountBalances()
      .find((account) => account.code === code);
    return posted && { c: code, n: posted.name, k: classOfType(posted.type), s: '' };
  }

  function subjectOf(key: string): Subject | undefined {
    // Every prefix has three characters, so "ac:1100" leaves "1100".
    const code = key.slice(3);
    if (!key.startsWith('ac:')) return partyOf(key);
    const head = headOf(code);
    const isDebitNatured = head === undefined || isDebitKind(head.k);
    return (
      (head && {
        title: `${code} — ${accountName(head)}`,
        kind: [CLS[head.k].label, head.s].filter(Boolean),
        isDebitNatured,
        // Runs only when the page is drawn, inside the try of renderLedgerView, so a book that
        // can't be read ends as a reason on the page. Null postings pass through as null.
        read() {
          const postings = shell.canonicalRead().accountPostings(code);
          return postings && accountStatement(postings, isDebitNatured);
        },
      }) ??
      undefined
    );
  }

  function partyOf(key: string): Subject | undefined {
    const { isSupplier, party } = shell.dailyParty(key) ?? {};
    if (!party) return undefined;
    const { uid } = party;
    // Without a uid there is no reader, and the page says that the party is pending.
    return {
      title: party.n,
      kind: [
        isSupplier ? 'Supplier · counted in 2000 Accounts Payable' : 'Customer · counted in 1100 Accounts Receivable',
      ],
      isDebitNatured: !isSupplier,
      read: uid ? () => ledgerStatement(wholeBook(shell.canonicalRead()).partyStatement(uid), !isSupplier) : undefined,
    };
  }

  function renderLedgerView(): void {
    // Cleared first, so that every early return and every failure below leaves nothing to make a
    // file from.
    shown = undefined;
    const key = S.ledKey ?? FIRST_KEY;
    const subject = subjectOf(key);
    if (!subject && !key.startsWith('ac:')) {
      // It was deleted, or belongs to another business.
      S.ledKey = FIRST_KEY;
      buildLedgerPicker();
      // Runs once more at most: FIRST_KEY starts with "ac:", so it can't enter this branch again.
      renderLedgerView();
      return;
    }
    S.ledTitle = subject?.title ?? '';
    if (!subject) {
      tell($('#ledSub'), 'Account not found');
      showUnavailable('Account not found');
      return;
    }
    const subtitle = $('#ledSub');
    const words = [ownText(subject.title), ...subject.kind.flatMap((kind) => [inMarkup('·'), inMarkup(kind)])];
    const note = shell.updatingNote().map(inMarkup);
    // The parts are joined as markup, which is why each went through ownText or inMarkup first.
    if (subtitle) subtitle.innerHTML = [...words, ...note].map(({ markup }) => markup).join(' ');
    if (!subject.read) {
      showUnavailable('Pending sync: this party is not saved on the server yet.');
      return;
    }
    try {
      drawStatement(subject, subject.read());
    } catch (error) {
      const reason = say(reasonOf(error, 'the books on this device could not be read'));
      showUnavailable(['Ledger unavailable: {reason}', { reason }]);
    }
  }

  function drawStatement({ title, isDebitNatured }: Subject, statement: LedgerStatement | null): void {
    // Caught in renderLedgerView, which shows the text as the reason.
    if (!statement) throw new Error('This statement isn’t on this device yet');
    const { rows, debitEntries, creditEntries, lastDay: day, ...sums } = statement;
    const [opening, debits, credits, closing] = [sums.opening, sums.debits, sums.credits, sums.closing].map(amount);
    const totals = [debits, credits, closing].map(String);

    // Four spanned columns and three totals make the seven.
    const last = html`<tr class="total"><td colspan="4" class="named">${inMarkup('Closing balance')}</td>${figureCells(totals, SIDES)}</tr>`;
    const none = shell.noRows(COLUMNS, say('Nothing in this account yet.'));
    // One place more than there are lines: with 3 lines, places 0 to 2 are theirs and place 3
    // finds none, so it gets the closing row. An empty ledger has only the note.
    writeRows<LedgerLine | string>(
      $('#ledTable tbody'),
      rows.length > 0 ? lateList(rows.length + 1, (at) => rows[at] ?? last) : [none],
      (row) => (typeof row === 'string' ? row : lineMarkup(row)),
      { textOf: (row) => (typeof row === 'string' ? '' : cellsOf(row).join(' ')) },
    );

    // Follows the nature of the account, not the sign of the balance.
    const side = isDebitNatured ? 'debit' : 'credit';
    // Such as wages for the end of the month: other pages count them from that day on.
    const isAhead = day > shell.isoToday();
    // In the order of CARDS, which showFigures matches by index.
    showFigures([
      [opening, `${side} balance b/f`],
      [debits, entriesText(debitEntries)],
      [credits, entriesText(creditEntries)],
      [closing, isAhead ? [`${side} balance on {day}`, { day }] : `${side} balance c/f`],
    ]);
    // Set last, once table and cards are written. The rows for a file are built only when asked
    // for.
    shown = {
      figures: JSON.stringify([title, rows.length, opening, ...totals]),
      rows: () => [...rows.map(cellsOf), [say('Closing balance'), '', '', '', ...totals]],
    };
  }

  const figuresOf = ({ line: { debitMinor, creditMinor }, balance }: LedgerLine) => [
    orNone(debitMinor),
    orNone(creditMinor),
    amount(balance),
  ];

  function cellsOf(row: LedgerLine): string[] {
    const { date, reference, memo } = row.line;
    // Same columns as lineMarkup, so change both together. The date stays as stored here, while
    // the table shows it through dailyDate.
    return [date, reference || NONE, sayNote(memo) || NONE, NONE, ...figuresOf(row)];
  }

  function lineMarkup(row: LedgerLine): string {
    const { entryId, date, reference, memo } = row.line;
    // What was brought in has words for a number.
    const name = (row.isOpening ? inMarkup : ownText)(reference || NONE);
    return html`<tr class="${row.isOpening ? 'ob' : ''}">
      <td>${shell.dailyDate(date)}</td>
      <td class="named"><button type="button" class="link" data-entry="${entryId}"><b>${name}</b></button></td>
      <td class="${memo ? '' : 'nil'}">${ownText(sayNote(memo) || NONE)}</td><td class="nil">${NONE}</td>${figureCells(figuresOf(row), SIDES)}</tr>`;
  }

  function showUnavailable(reason: Phrase): void {
    const row = html`<tr><td colspan="${COLUMNS}" class="mt" role="status">${inMarkup(reason)}</td></tr>`;
    writeRows($('#ledTable tbody'), [row], (markup) => markup);
    showFigures(CARDS.map(() => [NONE, 'Unavailable']));
  }

  function showFigures(figures: readonly (readonly [figure: string | undefined, note: Phrase])[]): void {
    for (const [at, [figure, note]] of CARDS.entries()) {
      // A missing figure becomes a dash and a missing note an empty one, so no card keeps text
      // from an earlier ledger.
      const [shownFigure = NONE, said = ''] = figures[at] ?? [];
      const place = $(figure);
      if (place) place.textContent = shownFigure;
      tell($(note), said);
    }
  }

  $('#ledPick')?.addEventListener('change', ({ target }) => {
    const { value } = target as HTMLSelectElement;
    // It stands for the choices that are only searched.
    if (!value.trim()) return;
    S.ledKey = value;
    renderLedgerView();
  });

  return {
    ledgerKeys,
    buildLedgerPicker,
    renderLedgerView,

    openLedger(key) {
      // The key must be set before the redraw, which reads it.
      S.ledKey = key;
      shell.closeSheets();
      shell.redrawPage('ledger');
      shell.go('ledger');
    },

    shownLedger: () => shown,
  };
}

/**
 * Only 1 takes the singular: 0 gives "0 entries".
 */
const entriesText = (count: number): Phrase => [count === 1 ? '{count} entry' : '{count} entries', { count }];

const SIDES = ['Debit', 'Credit'];
