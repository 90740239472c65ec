/*
 * Answers two reports on stock: its valuation, in one of three shapes that the query chooses, and
 * its history as of a day, which can be read on from a cursor. Both are worked out in the ledger;
 * here they are only shaped and sent.
 */
import { writeValuedItem } from '../../public/shared/stock-lines.ts';
import { endingWith, inLines } from '../http/json.ts';
import { day, digits, id, oneOf, optional, record, text } from '../http/read.ts';
import { defineRoutes, get } from '../http/route.ts';
import { readStockHistory } from '../ledger/stock/stock-history.ts';
import { readStockValuation } from '../ledger/stock/stock-valuation.ts';
import { inOneLook } from '../sqlite.ts';

/** `none` gives the totals alone, `lines` the items line by line, which the page reads soonest. */
const query = record({ items: optional(oneOf('none', 'lines')) });
const history = record({
  as_of: day,
  cursor: optional(id),
  expected_revision: optional(text(64)),
  limit: optional(digits({ min: 1, max: 2000 })),
});

export default defineRoutes(
  get('/reports/inventory', { ownWrites: true, query }, (call) => {
    // The valuation is read in one look, so that totals and items belong to the same state of the
    // book.
    const valuation = inOneLook(call.book, () => readStockValuation(call));
    if (call.query.items === 'none') return { ...valuation, items: [] };
    if (call.query.items !== 'lines') return valuation;
    const { items, ...head } = valuation;
    // The totals go ahead and `items` comes last, written line by line.
    return endingWith(head, 'items', inLines(items.map(writeValuedItem)));
  }),
  get('/reports/stock-history', { query: history }, (call) => readStockHistory(call, call.query)),
);
