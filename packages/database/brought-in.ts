/** SQL: whether the business brought an entry into its book, or took such a one back. No period has earned or spent either. */
export const isBroughtIn = (
  entry: string,
) => `(${entry}.source_type IS 'opening_balance' OR ${entry}.source_type IS 'reversal'
    AND EXISTS (SELECT 1 FROM journal_entries o WHERE o.id = ${entry}.source_id AND o.source_type = 'opening_balance'))`;
