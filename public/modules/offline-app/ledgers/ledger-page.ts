import type { LedgerOwner, LedgerWords } from '../../../../packages/database/reads/ledger-lines.ts';
import { writeRows } from '../../../core/long-list.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../../../core/phrases.ts';
import { offerChoices, type SearchedChoice } from '../../../services/dialogs/narrow-choices.ts';
import { accountName } from '../../../services/ledger/account-name.ts';
import { ledgerAmount, ledgerStatement } from '../../../services/ledger/ledger-statement.ts';
import { CLS } from '../../../shared/account-classes.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';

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
  readonly items: readonly { readonly v: string; readonly l: string }[];
}

export interface ShownLedger {
  /** Two drawings of the same ledger with the same figures have the same. */
  readonly figures: string;
  /** Below the columns of the page. */
  rows(): string[][];
}

declare module '../context.ts' {
  interface ShellFunctions extends LedgerPageFunctions {}
}

/** Accounts Receivable: who owes what is asked for most. */
const FIRST_KEY = 'ac:1100';
const NONE = '—';
const COLUMNS = 7;
/** So many lines are read together when one of them comes into sight. */
const BLOCK = 500;

interface Subject {
  readonly title: string;
  readonly kind: readonly Phrase[];
  readonly isDebitNatured: boolean;
  /** Undefined for somebody whom the books don't know yet. */
  readonly owner: LedgerOwner | undefined;
}

export function installLedgerPage(shell: Shell): LedgerPageFunctions {
  const { $, D, S } = shell;
  let shown: ShownLedger | undefined;
  const amount = (minor: bigint) => ledgerAmount(shell.majorOf(minor));
  const orNone = (minor: number) => (minor === 0 ? NONE : amount(BigInt(minor)));

  const ledgerKeys = (): LedgerGroup[] => [
    {
      g: say('Chart of Accounts'),
      items: shell.uniqueAccounts().map((head) => ({ v: `ac:${head.c}`, l: `${head.c} — ${accountName(head)}` })),
    },
    { g: say('Customers'), items: D.customers.map(({ c, n }) => ({ v: `cu:${c}`, l: n })) },
    { g: say('Suppliers'), items: D.suppliers.map(({ c, n }) => ({ v: `su:${c}`, l: n })) },
  ];

  function buildLedgerPicker(): void {
    const picker = $<HTMLSelectElement>('#ledPick');
    if (!picker) return;
    const choices = ledgerKeys().flatMap(({ g, items }) => items.map(({ v, l }): SearchedChoice => [v, l, '', g]));
    offerChoices(picker, choices);
    picker.value = S.ledKey ?? FIRST_KEY;
  }

  function subjectOf(key: string): Subject | undefined {
    const code = key.slice(3);
    if (key.startsWith('ac:')) {
      const head = shell.acctOf(code);
      if (!head) return undefined;
      return {
        title: `${code} — ${accountName(head)}`,
        kind: [CLS[head.k].label, head.s].filter(Boolean),
        isDebitNatured: shell.isDebitNatured(code),
        owner: { account: code },
      };
    }
    const open = shell.dailyParty(key);
    if (!open) return undefined;
    const { isSupplier, party } = open;
    return {
      title: party.n,
      kind: [isSupplier ? 'Supplier · control 2000 Accounts Payable' : 'Customer · control 1100 Accounts Receivable'],
      isDebitNatured: !isSupplier,
      owner: party.uid ? { party: party.uid } : undefined,
    };
  }

  function renderLedgerView(): void {
    shown = undefined;
    const key = S.ledKey ?? FIRST_KEY;
    const subject = subjectOf(key);
    if (!subject && !key.startsWith('ac:')) {
      // It was deleted, or belongs to another business.
      S.ledKey = FIRST_KEY;
      buildLedgerPicker();
      renderLedgerView();
      return;
    }
    S.ledTitle = subject?.title ?? '';
    if (!subject) {
      tell($('#ledSub'), 'Account not found');
      showUnavailable('Account not found');
      return;
    }
    const { title, kind, owner } = subject;
    const subtitle = $('#ledSub');
    if (subtitle) subtitle.innerHTML = [ownText(title), ...kind.map(inMarkup)].map(({ markup }) => markup).join(' · ');
    if (!owner) {
      showUnavailable('Pending sync: this party is not saved on the server yet.');
      return;
    }
    try {
      drawStatement(subject, owner);
    } catch (error) {
      const reason = say(reasonOf(error, 'could not read the canonical book'));
      showUnavailable(['Ledger unavailable: {reason}', { reason }]);
    }
  }

  function drawStatement({ title, isDebitNatured }: Subject, owner: LedgerOwner): void {
    const lines = shell.canonicalRead().ledgerAmounts(owner);
    if (!lines) throw new Error('The canonical statement is unavailable');
    const statement = ledgerStatement(lines, isDebitNatured);
    const { opening, debits, credits, closing, balances } = statement;
    const [total, debit, credit, last] = [opening, debits, credits, closing].map(amount) as [
      string,
      string,
      string,
      string,
    ];

    const words = new Map<number, LedgerWords>();
    function wordsOf(at: number, count = BLOCK): LedgerWords | undefined {
      const { line } = lines?.[at] ?? {};
      if (line === undefined) return undefined;
      if (!words.has(line)) {
        const start = at - (at % count);
        const block = lines?.slice(start, start + count) ?? [];
        for (const read of shell.canonicalRead().ledgerWords(block.map((one) => one.line))) words.set(read.line, read);
      }
      return words.get(line);
    }
    const figuresOf = (at: number) => {
      const { debitMinor = 0, creditMinor = 0 } = lines[at] ?? {};
      return [orNone(debitMinor), orNone(creditMinor), amount(balances[at] ?? 0n)];
    };

    function rowMarkup(at: number): string {
      if (at === lines?.length) return totalMarkup([debit, credit, last]);
      const { date = '', reference, memo, entryId = '' } = wordsOf(at) ?? {};
      return html`<tr${safeHtml(lines?.[at]?.isOpening ? ' class="ob"' : '')}>
        <td>${shell.dailyDate(date)}</td>
        <td><button type="button" class="link" data-entry="${entryId}"><b>${ownText(reference || NONE)}</b></button></td>
        <td>${ownText(memo || NONE)}</td><td>${NONE}</td>${figureCells(figuresOf(at))}</tr>`;
    }

    const body = $('#ledTable tbody');
    // The last of the rows has the totals.
    const rows = lines.length > 0 ? [...lines.keys(), lines.length] : [];
    if (rows.length === 0)
      writeRows(body, [''], () => shell.noRows(COLUMNS, say('No postings against this head yet.')));
    else {
      writeRows(body, rows, rowMarkup, {
        textOf(at) {
          const { date = '', reference, memo } = wordsOf(at, lines.length) ?? {};
          return [date, reference, memo, ...figuresOf(at)].join(' ');
        },
      });
    }

    const side = isDebitNatured ? 'debit' : 'credit';
    showFigures([
      ['#ledOpen', total, `${side} balance b/f`],
      ['#ledDr', debit, ['{count} entries', { count: statement.debitEntries }]],
      ['#ledCr', credit, ['{count} entries', { count: statement.creditEntries }]],
      ['#ledClose', last, `${side} balance c/f`],
    ]);
    shown = {
      figures: JSON.stringify([title, lines.length, total, debit, credit, last]),
      rows: () => [
        ...lines.map((_, at) => {
          const { date = '', reference, memo } = wordsOf(at, lines.length) ?? {};
          return [date, reference || NONE, memo || NONE, NONE, ...figuresOf(at)];
        }),
        [say('Closing balance'), '', '', '', debit, credit, last],
      ],
    };
  }

  const totalMarkup = (figures: readonly string[]) =>
    html`<tr class="total"><td colspan="4">${inMarkup('Closing balance')}</td>${figureCells(figures)}</tr>`;

  function showUnavailable(reason: Phrase): void {
    const row = html`<tr><td colspan="${COLUMNS}" class="mt" role="status">${inMarkup(reason)}</td></tr>`;
    writeRows($('#ledTable tbody'), [row], (markup) => markup);
    showFigures(['#ledOpen', '#ledDr', '#ledCr', '#ledClose'].map((id) => [id, NONE, 'Unavailable'] as const));
  }

  /** Each with the note below it. */
  function showFigures(figures: readonly (readonly [id: string, figure: string, note: Phrase])[]): void {
    for (const [id, figure, note] of figures) {
      const place = $(id);
      if (place) place.textContent = figure;
      tell($(NOTES[id] ?? ''), note);
    }
  }

  $('#ledPick')?.addEventListener('change', ({ target }) => {
    const { value } = target as HTMLSelectElement;
    if (!value.trim()) return;
    S.ledKey = value;
    renderLedgerView();
  });

  return {
    ledgerKeys,
    buildLedgerPicker,
    renderLedgerView,

    openLedger(key) {
      S.ledKey = key;
      shell.closeSheets();
      shell.redrawPage('ledger');
      shell.go('ledger');
    },

    shownLedger: () => shown,
  };
}

const NOTES: Readonly<Record<string, string>> = {
  '#ledOpen': '#ledOpenD',
  '#ledDr': '#ledDrN',
  '#ledCr': '#ledCrN',
  '#ledClose': '#ledCloseD',
};

const figureCells = (figures: readonly string[]) =>
  safeHtml(figures.map((figure) => html`<td class="num" dir="ltr" data-no-i18n>${figure}</td>`).join(''));
