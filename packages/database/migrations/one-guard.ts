/**
 * Whatever these refuse, the guards of the step after theirs refuse as well. Each line of a document was tested twice, which
 * took a third of the time of its writing.
 */
export const dropRepeatedGuards = ['journal_line', 'sale_item', 'purchase_item', 'stock_movement', 'payment_allocation']
  .map((row) => `DROP TRIGGER IF EXISTS ${row}_relationships_insert;`)
  .join('\n');
