/*
 * Judges whether a file offered as items is really a list of customers or suppliers, and gives the
 * reason as a phrase. The tests run from a telling heading, through the names already in the book,
 * to the phone column; the first that holds decides.
 */
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { ShellBook } from '../../shared/shell-records.ts';
import { isMost, type ShapeCheck } from './shell-chart-shaped-file.ts';

interface PartyNeeds {
  readonly D: Pick<ShellBook, 'customers' | 'suppliers'>;
  normName(name: string): string;
}

declare global {
  /** Says why a list of items is one of customers or suppliers; empty when it isn't. */
  var DodevaVhellPartyShapedFile: ShellFunctionModule<PartyNeeds, ShapeCheck> | undefined;
}

const ITEM_COLUMNS = ['sku', 'sale_price', 'selling_price', 'purchase_price', 'opening_qty'];

const partyModule = shellFunctionModule(
  { D: true, normName: true },
  ({ D, normName }: PartyNeeds): ShapeCheck =>
    function partyShapedFile(kind, { head, rows }) {
      if (kind !== 'items') return '';
      if (head.includes('credit_limit')) return 'it has a "credit_limit" column, which only a customer list has';
      const parties = new Set([...D.customers, ...D.suppliers].map(({ n }) => normName(n)));
      // Rows without a name count neither as matches nor in the total, so sum lines don't weaken
      // the share.
      const named = rows.filter((row) => row.cell('name'));
      if (isMost(named.filter((row) => parties.has(normName(row.cell('name')))).length, named.length)) {
        return 'most of these names are already customers or suppliers';
      }
      // One of these headings is enough to rule out the phone test, but not the name test above.
      const hasItemColumn = ITEM_COLUMNS.some((column) => head.includes(column));
      return !hasItemColumn && isMost(named.filter((row) => row.cell('phone')).length, named.length)
        ? 'every row has a phone number and none has a sku, price or quantity'
        : '';
    },
);

export const installPartyShapedFile = () => publish('DodevaVhellPartyShapedFile', partyModule);
