/**
 * Journals and ledgers are read in the order of their days, mostly only their latest or first entries, and figures ask for one
 * day or a month. The server's books had this index before.
 */
export const journalByDay = `
DROP INDEX IF EXISTS server_journal_entries_by_day;
CREATE INDEX idx_je_day ON journal_entries (tenant_id, entry_date);
`;
