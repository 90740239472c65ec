/*
 * Builds the cash flow report from the first of the month to the chosen day. `flowRows` asks the
 * book for the movements of its cash accounts and lays them out between opening and closing
 * balance, one row per band. `rowsOf` wraps it and turns cash flow errors into warning rows, so
 * that the report can still be drawn.
 */
import { say } from '../../core/phrases.ts';
import type { ReportRow } from '../../shared/drawn-report.ts';
import { codeOf, reasonOf } from '../../shared/reason-of.ts';
import { bookCashCodes } from '../ledger/cash-codes.ts';
import { whole } from './book-accounts.ts';
import { amountsIn, columns, NONE, type ReportMaker, type ReportNeeds, row, total, warning } from './report.ts';

/**
 * Each pair holds the key of the band in the book's answer and the title of its row.
 */
const BANDS = [
  ['Operating', 'Net cash from operating activities'],
  ['Investing', 'Net cash from investing activities'],
  ['Financing', 'Net cash from financing activities'],
] as const;

/** The cash of this month so far. */
export const cashFlow: ReportMaker = (needs) => ({
  sub: say(['{from} to {to}', { from: monthStart(needs), to: needs.day }]),
  cols: columns('Activity', 'Inflow*', 'Outflow*', 'Net*'),
  rows: rowsOf(needs),
});

/**
 * Keeps year and month, the first seven characters of the day, and sets the day to 01.
 */
const monthStart = ({ day }: Pick<ReportNeeds, 'day'>) => `${day.slice(0, 7)}-01`;

function rowsOf(needs: ReportNeeds): ReportRow[] {
  try {
    return flowRows(needs);
  } catch (error) {
    const code = codeOf(error);
    // Only errors with a cash flow code become rows; others, such as an amount that isn't whole,
    // are thrown on.
    if (typeof code !== 'string' || !code.startsWith('CASH_FLOW_')) throw error;
    // The book can't prove what a payment was for; its balances stand all the same.
    const reason = say(reasonOf(error, 'Cash flow is unavailable'));
    return [
      warning(say(['Cash flow unavailable: {reason}', { reason }]), NONE, NONE, NONE),
      warning(say(['Code {code} · other reports are unaffected', { code }]), '', '', ''),
    ];
  }
}

function flowRows({ read, D, day, currency }: ReportNeeds): ReportRow[] {
  const { orNone, plain } = amountsIn(currency);
  const flow = read().cashFlow({ cashCodes: bookCashCodes(D), from: monthStart({ day }), to: day });
  const [opening, closing] = [whole(flow.openingMinor), whole(flow.closingMinor)];
  let [incoming, outgoing] = [0n, 0n];
  const bands = BANDS.map(([band, title]) => {
    const [inflow, outflow] = [whole(flow[band].inflowMinor), whole(flow[band].outflowMinor)];
    // Both directions are expected as positive amounts; a negative one would turn the net figure
    // around unnoticed.
    if (inflow < 0n || outflow < 0n) throw new Error('Canonical cash flow direction is invalid');
    incoming += inflow;
    outgoing += outflow;
    return row(say(title), orNone(inflow), orNone(outflow), plain(inflow - outflow));
  });
  // Opening 1000, 500 in, 200 out and closing 1250 leave a gap of 50, shown as an extra warning
  // row. At zero the row is left out.
  const gap = opening + incoming - outgoing - closing;
  return [
    row(say('Opening cash and bank'), '', '', plain(opening)),
    ...bands,
    total(say('Net change in cash'), orNone(incoming), orNone(outgoing), plain(incoming - outgoing)),
    total(say('Closing cash and bank'), '', '', plain(closing)),
    ...(gap === 0n ? [] : [warning(say('Does not reconcile to the ledger by'), '', '', plain(gap))]),
  ];
}
