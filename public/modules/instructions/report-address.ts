/*
 * Turns a report draft into a hash address, throwing for a route, filter name, aging type or date
 * it doesn't accept. The route must be in a fixed list; its own query is the base, and the checked
 * filters are set over it.
 */
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { financialDate } from '../../services/financial-summary.ts';
import { REPORT_ROUTES } from '../../shared/instructions/drafts.ts';

/** The address of the report that answers a question. Fails for what no report of ours takes. */
export function reportAddress(draft: Readonly<Record<string, unknown>>, operation: string): string {
  const route = REPORT_ROUTES.find((known) => known === draft.report_route);
  if (!route) throw new Error('Unsupported report destination.');
  const filters = Object.entries(fieldsOf(draft.report_filters));
  if (!filters.every(([name]) => ['from', 'to', 'as_of', 'type'].includes(name))) {
    throw new Error('Unsupported report filters.');
  }
  const [path = '', own] = route.split('?');
  const query = new URLSearchParams(own);
  const isAging = path === '/aging-reports';
  for (const [name, value] of filters) {
    if (name === 'type') {
      if (!isAging || (value !== 'customer' && value !== 'supplier')) throw new Error('Unsupported aging type.');
      query.set(name, value);
      continue;
    }
    const day = financialDate(value);
    // A date must already be written just as `financialDate` returns it; one it would rewrite is
    // refused.
    if (!day || day !== value) throw new Error('Invalid report date.');
    query.set(isAging && name === 'as_of' ? 'as_of_date' : name, day);
  }
  // With a route of just `/aging-reports` and type `customer`, the result is
  // `#/aging-reports?type=customer&readonly=1`.
  if (isAging) query.set('readonly', '1');
  // Has to follow the loop, which is what puts an `as_of` filter into the query.
  if (operation === 'report.inventory') query.set('section', query.has('as_of') ? 'inventory-history' : 'inventory');
  return `#${path}${query.size > 0 ? `?${query}` : ''}`;
}
