import { isRecord } from '../../../packages/shared/record.ts';
import { publish } from '../../shared/publish.ts';
import { type Fields, isIdentityText, isList, isText, must, readRows, refuse } from '../answers/answer-reading.ts';

/** Reads the server's answer about who owes what, before any balance of it is shown. It takes all of it or nothing. */
export interface PartyBalanceContract {
  /**
   * `exact` fails for a value that is no exact amount. With the name of its total the summary of the report is read too.
   */
  read(
    source: unknown,
    currency: string,
    exact: (amount: unknown) => unknown,
    totalField?: 'total_receivable' | 'total_payable',
  ): PartyBalances;
}

export interface PartyBalances {
  /** By the party's server id, as the server wrote them. There is nothing else in this record. */
  readonly balances: Readonly<Record<string, string>>;
  /** What is due by party, unread. */
  readonly rows: readonly Fields[];
}

declare global {
  var ZarlenPartyBalanceContract: PartyBalanceContract | undefined;
}

export const installPartyBalanceContract = () => publish('ZarlenPartyBalanceContract', { read: readPartyBalances });

const SUMMARY = ['overdue', 'due_today', 'upcoming', 'no_due_date', 'unclassified'];

const INCOMPLETE = 'Server balances are incomplete';
const WRONG_IDENTITY = 'A server party balance has an invalid or duplicate identity';

export const readPartyBalances: PartyBalanceContract['read'] = (source, currency, exact, totalField) => {
  const report: Fields = must(isRecord, INCOMPLETE)(source);
  if (!currency || report.currency !== currency) refuse('The server balance currency differs from this business');
  const entries = must(isList, INCOMPLETE)(report.party_balances);
  const rows = must(isList, INCOMPLETE)(report.rows);
  for (const name of totalField ? [totalField, ...SUMMARY] : []) exact(must(isText, INCOMPLETE)(report[name]));

  const balances: Record<string, string> = Object.create(null);
  readRows(
    entries,
    (entry, isNew) => {
      const { id, balance }: Fields = must(isRecord, 'A server party balance is incomplete')(entry);
      if (!isIdentityText(id) || !isText(balance) || !isNew(id)) return refuse(WRONG_IDENTITY);
      exact(balance);
      balances[id] = balance;
    },
    'party_balances',
  );
  return { balances, rows: readRows(rows, must(isRecord, 'Party due figures are incomplete')) };
};
