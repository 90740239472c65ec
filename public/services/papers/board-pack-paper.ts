import type { Phrase, Speech } from '../../core/phrases.ts';
import type { AccountingDocumentModel } from '../../shared/accounting-document.ts';
import type { BoardPack } from '../reports/board-pack.ts';
import type { Settled } from '../reports/panel-read.ts';

/** A month for the board, with who owed what on its last day. */
export interface BoardMonth extends BoardPack {
  readonly customers: Settled<OwingParties>;
  readonly suppliers: Settled<OwingParties>;
}

/** Who owes the business, or is owed: the largest first. Minor units. */
export interface OwingParties {
  readonly rows: readonly { readonly name: string; readonly late: bigint; readonly total: bigint }[];
  /** What is more than 30 days late. */
  readonly late: bigint;
  /** Less what was paid ahead, as each of them has it. */
  readonly total: bigint;
}

/** The month, and what somebody has added. */
export interface BoardPackContent {
  readonly pack: BoardMonth;
  /** What the figures say by themselves, then the person's own words. */
  readonly remarks: readonly Phrase[];
  readonly note: string;
}

export interface BoardPackWords extends Speech {
  /** The month and the one before, as "March 2026". */
  readonly month: string;
  readonly monthBefore: string;
  /** The last day of the month. */
  readonly date: string;
  readonly currency: string;
  /** Minor units as exact decimal text. */
  amount(minor: bigint): string;
}

/** One page of the pack. */
export interface BoardPackPaper extends AccountingDocumentModel {
  readonly section: string;
  /** The pack and its month. */
  readonly pack: string;
  /** The rows that sum up those above them. */
  readonly strong?: readonly number[];
}

/** The seven pages in their order; the screen has them, too. */
export const BP_PAGES = [
  'Summary',
  'Cash',
  'Profit and loss',
  'Balance sheet',
  'Who owes us',
  'Who we owe',
  'Notes',
] as const;

type Section = Pick<BoardPackPaper, 'columns' | 'columnWidths' | 'rows' | 'amountColumns'> &
  Partial<Pick<BoardPackPaper, 'totals' | 'notes' | 'strong'>>;

const TWO = { columnWidths: [343, 180], amountColumns: [1] };
const THREE = { columnWidths: [223, 150, 150], amountColumns: [1, 2] };

export const CASH_GAP = 'Opening plus money in less money out does not equal closing.';
export const BALANCED = 'Assets equal liabilities plus equity.';

/** Who owes us, and whom we owe: their total is that of the balance sheet, where what was paid ahead stands apart. */
export const PARTY_PAGES = {
  customers: { total: 'Total receivable', balance: 'Owed to us', line: 'receivable' },
  suppliers: { total: 'Total payable', balance: 'We owe', line: 'payable' },
} as const;
export const LATE = 'Over 30 days late';
export const UNBALANCED = 'Assets do not equal liabilities plus equity. Check the books before sharing.';

/** " (+12.5%)"; nothing where there was nothing to compare with. */
export const changeText = (change: number | null): string =>
  change === null ? '' : ` (${change > 0 ? '+' : ''}${change}%)`;

export const PROFIT_LINES = [
  ['Sales', 'sales'],
  ['Cost of sales', 'cogs'],
  ['Gross profit', 'gross'],
  ['Operating expenses', 'opex'],
  ['Other income', 'other'],
  ['Net profit', 'net'],
] as const;

export const BALANCE_LINES = {
  assets: [
    ['Cash and bank', 'cash'],
    ['Owed to us', 'receivable'],
    ['Stock', 'stock'],
    ['Other assets', 'otherAssets'],
  ],
  claims: [
    ['Owed by us', 'payable'],
    ['Other liabilities', 'otherLiabilities'],
    ['Capital', 'capital'],
    ['Profit to date', 'profitToDate'],
  ],
} as const;

export function boardPackPapers(content: BoardPackContent, words: BoardPackWords, business: string): BoardPackPaper[] {
  const { say, month, date, currency } = words;
  const pack = `${say('Board pack')} · ${month}`;
  return sectionsOf(content, words).map((own, at): BoardPackPaper => {
    const section = say(BP_PAGES[at] ?? '');
    const head = { business, title: `${pack} · ${section}`, party: say('For the board'), date, currency };
    return { kind: 'report', ...head, pack, section, totals: [], ...own };
  });
}

function sectionsOf({ pack, remarks, note }: BoardPackContent, words: BoardPackWords): Section[] {
  const { say, amount, month, monthBefore, date } = words;
  const { summary, cash, pl, previous, bs, checks } = pack;
  const lines = [...remarks.map(say), ...note.split('\n').filter((line) => line.trim() !== '')];
  const balance = (lines: (typeof BALANCE_LINES)['assets' | 'claims']) =>
    lines.map(([label, name]) => [say(label), amount(bs[name])]);
  return [
    {
      ...TWO,
      columns: ['Measure', 'Amount'],
      rows: [
        [say('Sales') + changeText(summary.salesChange), amount(summary.sales)],
        [say('Net profit') + changeText(summary.netChange), amount(summary.net)],
        [say('Closing cash and bank'), amount(summary.cash)],
        [say('Owed to us'), amount(summary.owedToUs)],
        [say('We owe'), amount(summary.weOwe)],
      ],
    },
    {
      ...THREE,
      columns: ['Line', 'Money in', 'Money out'],
      rows: cash.bands.map(({ name, inflow, outflow }) => [say(name), amount(inflow), amount(outflow)]),
      totals: [
        ['Opening cash and bank', amount(cash.opening)],
        ['Closing cash and bank', amount(cash.closing)],
      ],
      ...(!checks.cashAgrees && { notes: say(CASH_GAP) }),
    },
    {
      ...THREE,
      columns: ['Line', month, monthBefore],
      rows: PROFIT_LINES.map(([label, name]) => [say(label), amount(pl[name]), amount(previous[name])]),
      strong: [2, 5],
    },
    {
      ...TWO,
      columns: ['Line', say(['As of {date}', { date }])],
      rows: [
        ...balance(BALANCE_LINES.assets),
        [say('Total assets'), amount(bs.totalAssets)],
        ...balance(BALANCE_LINES.claims),
        [say('Liabilities and equity'), amount(bs.totalLiabilities + bs.equity)],
      ],
      strong: [4, 9],
      notes: say(bs.balanced ? BALANCED : UNBALANCED),
    },
    partySection(pack, 'customers', words),
    partySection(pack, 'suppliers', words),
    // Without any the pack ends before.
    ...(lines.length > 0
      ? [{ columns: ['Note'], columnWidths: [523], amountColumns: [], rows: lines.map((line) => [line]) }]
      : []),
  ];
}

function partySection(
  pack: BoardMonth,
  side: keyof typeof PARTY_PAGES,
  { say, amount, date }: BoardPackWords,
): Section {
  const frame = { ...THREE, columns: ['Name', LATE, 'Balance'] };
  const parties = pack[side];
  if (!parties.ok) return { ...frame, rows: [], notes: say('Unavailable') };
  const { rows, late, total } = parties.value;
  const { total: label, balance, line } = PARTY_PAGES[side];
  const ahead = pack.bs[line] - total;
  return {
    ...frame,
    rows: [
      ...rows.map((party) => [party.name, amount(party.late), amount(party.total)]),
      [say(label), amount(late), amount(total)],
    ],
    strong: [rows.length],
    ...(ahead !== 0n && {
      totals: [
        ['Paid ahead', amount(ahead)],
        [balance, amount(pack.bs[line])],
      ],
    }),
    notes: say(['As of {date}', { date }]),
  };
}
