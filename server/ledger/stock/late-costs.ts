import { magnitude } from '../../../packages/shared/decimal.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import { postJournalEntry } from '../accounts/journal.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { assignLots } from '../pharmacy/lot-moves.ts';
import { countMovements, moveCost } from './stock-layers.ts';

/** Belongs at the end of each transaction that may have moved goods: their lots, and what they cost, follow from it. */
export function settleMoves(call: LedgerCall): void {
  assignLots(call);
  postLateCosts(call);
}

/**
 * What was sold before it came gets its cost once that is known, on the day of its sale. Otherwise the goods that are left would
 * carry it, and the sale would seem to have earned more than it did.
 */
export function postLateCosts(call: LedgerCall): void {
  const { book } = call;
  countMovements(book);
  const late = book.all(
    `SELECT sale_id, product_id, day, SUM(cost_minor) AS cost_minor FROM server_late_costs
     GROUP BY sale_id, product_id HAVING SUM(cost_minor) <> 0 ORDER BY MIN(rowid)`,
  );
  book.run('DELETE FROM server_late_costs');
  for (const { sale_id = null, product_id = null, day, cost_minor } of late) {
    const [from, cost] = [String(day), BigInt(Number(cost_minor))];
    const date = reversalDay(call, from);
    const [debit, credit] = cost > 0n ? ['5000', '1200'] : ['1200', '5000'];
    const sale = book.get('SELECT invoice_no FROM sales WHERE id = ?', [sale_id]);
    postJournalEntry(call, {
      date,
      reference: String(sale?.invoice_no),
      memo: entryNote('Cost of goods that were sold before they came'),
      source: { type: 'sale_cogs', id: String(sale_id) },
      lines: [
        { account: debit, debit: magnitude(cost) },
        { account: credit, credit: magnitude(cost) },
      ],
    });
    moveCost(book, String(product_id), { from, to: date, costMinor: -cost });
    book.run('UPDATE sales SET cogs_minor = COALESCE(cogs_minor, 0) + ? WHERE id = ?', [cost, sale_id]);
    book.run(
      `UPDATE sale_items SET cogs_minor = COALESCE(cogs_minor, 0) + ?1 WHERE sale_id = ?2 AND line_no =
         (SELECT MIN(line_no) FROM sale_items WHERE sale_id = ?2 AND product_id = ?3)`,
      [cost, sale_id, product_id],
    );
    publishChange(call, 'sale', 'UPDATE', String(sale_id));
  }
}
