import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { isOnServer } from '../../shared/on-server.ts';
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { AccountHead, Party, ShellBook } from '../../shared/shell-records.ts';
import type { CsvRow } from '../files/shell-csv.ts';
import { partiesByName } from './shell-import/find-parties.ts';
import { type ImportGround, readBalance, refuseCut, refuseRow } from './shell-import/kind.ts';
import type { OtherSides } from './shell-import/owed-question.ts';

/** One line of the entry that brings opening balances into the book. */
export interface OpeningLine {
  readonly account_code: string;
  /** The server may have given the account another code than this device. */
  readonly account_id?: string;
  readonly party_id?: string;
  readonly memo: string;
  /** What it adds to the debits; below zero, to the credits. */
  readonly debitMinor: number;
}

/** Reads a row of the file: null when it has no figure, and so nothing to post. Throws a `RowProblem`. */
export type ReadOpeningLine = (row: CsvRow) => OpeningLine | null;

interface LineNeeds extends Pick<ImportGround, 'S' | 'acctOf' | 'normName' | 'toMinor'> {
  readonly D: Pick<ShellBook, 'customers' | 'suppliers'>;
  isDebitNatured(code: string): boolean;
}

declare global {
  /** Starts the reading of a file. */
  var DodevaVhellOpeningBalanceLine:
    | ShellFunctionModule<LineNeeds, (otherSides?: OtherSides) => ReadOpeningLine>
    | undefined;
}

const CONTROLS = { customer: AccountCode.AccountsReceivable, supplier: AccountCode.AccountsPayable } as const;
type PartyKind = keyof typeof CONTROLS;
const NOT_YET = 'row {number}: "{name}" isn’t uploaded yet. Sync first, then import';

const lineModule = shellFunctionModule(
  { D: true, S: true, acctOf: true, isDebitNatured: true, normName: true, toMinor: true },
  (needs: LineNeeds) =>
    function openingBalanceLine(otherSides: OtherSides = []): ReadOpeningLine {
      const { D, normName } = needs;
      const parties = {
        customer: partiesByName(D.customers, normName),
        supplier: partiesByName(D.suppliers, normName),
      };

      return (row) => {
        const { number } = row;
        const [code, name, figure] = [row.figure('code'), row.cell('name'), row.figure('opening_balance')];
        const typed = row.cell('type').toLowerCase();
        // The trial balance of another ledger has accounts alone. It says so nowhere, or has their types: "Asset".
        const isAccount = typed ? !Object.hasOwn(CONTROLS, typed) && needs.acctOf(code) !== null : code !== '';
        const type = isAccount ? 'account' : typed;
        if (!type && !code && !name && !figure) return null;
        refuseCut(row);
        const isDebit = type === 'account' ? needs.isDebitNatured(code) : type === 'customer';
        const usual = isDebit ? 'debit' : 'credit';
        const isOther = otherSides.some((list) => list === `${type}s`);
        const problem = ['row {number}: opening_balance is not a valid amount', { number }] as const;
        const amount = readBalance(needs, figure, usual, problem, isOther);
        if (amount === 0) return null;
        if (type === 'customer' || type === 'supplier') {
          const party_id = partyOf(parties[type].get(normName(name)) ?? [], { number, type, name });
          return { account_code: CONTROLS[type], party_id, memo: name, debitMinor: isDebit ? amount : -amount };
        }
        if (type !== 'account') refuseRow(['row {number}: type must be customer, supplier or account', { number }]);
        const head = needs.acctOf(code);
        checkHead(head, number, code);
        const account = { account_code: code, ...(head?.uid && { account_id: head.uid }) };
        return { ...account, memo: name || code, debitMinor: isDebit ? amount : -amount };
      };
    },
);

export const installOpeningBalanceLine = () => publish('DodevaVhellOpeningBalanceLine', lineModule);

/** Never by its code: a mistyped name must show, not fall on somebody else. */
function partyOf(
  [party, another]: readonly Party[],
  { number, type, name }: { number: number; type: PartyKind; name: string },
): string {
  const values = { number, name };
  if (!name) refuseRow([`row {number}: a ${type} row needs a name`, { number }]);
  if (!party) refuseRow([`row {number}: no ${type} named "{name}" -- import it first`, values]);
  if (another) {
    refuseRow([`row {number}: more than one ${type} named "{name}" -- rename one so this can tell them apart`, values]);
  }
  return isOnServer(party) ? party.uid : refuseRow([NOT_YET, values]);
}

function checkHead(head: AccountHead | null, number: number, code: string): void {
  const problem = code ? headProblem(head) : 'row {number}: an account row needs a code';
  if (problem) refuseRow([problem, { number, code, name: head?.n ?? '' }]);
}

/** Other balances have an import of their own, or come into being only as the business trades. */
function headProblem(head: AccountHead | null): string | undefined {
  if (!head) return 'row {number}: no account {code} -- import it under Chart of accounts first';
  const { c, k, s, sy, srv } = head;
  if (!sy && !srv) return NOT_YET;
  if (c === CONTROLS.customer) return 'row {number}: the balance of {name} comes from its customer rows';
  if (c === CONTROLS.supplier) return 'row {number}: the balance of {name} comes from its supplier rows';
  if (s === 'Inventory') return 'row {number}: the balance of {name} comes from the opening stock of the Items import';
  if (k !== 'revenue' && k !== 'expense') return undefined;
  return 'row {number}: {code} is {name}; conversion openings belong on the balance sheet (3900)';
}
