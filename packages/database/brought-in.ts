/**
 * SQL: whether an entry is an opening balance, which the business brought into its book, or takes one back. No period's profit or
 * loss counts such entries.
 */
export const isBroughtIn = (
  entry: string,
) => `(${entry}.source_type IS 'opening_balance' OR ${entry}.source_type IS 'reversal'
    AND EXISTS (SELECT 1 FROM journal_entries o WHERE o.id = ${entry}.source_id AND o.source_type = 'opening_balance'))`;
