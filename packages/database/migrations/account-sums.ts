/**
 * The sums of the accounts are asked by every page with figures, and adding up all lines took three times as long where they
 * had to be fetched from their table: the index holds what is added up.
 */
export const sumsByAccount = `
DROP INDEX IF EXISTS idx_jl_by_account;
CREATE INDEX idx_jl_sums ON journal_lines (account_id, journal_entry_id, debit_minor, credit_minor);
`;
