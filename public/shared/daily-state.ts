/** A backup that the server has checked, for whom and in which sign-in. */
export interface VerifiedBackup {
  readonly backup: Blob;
  readonly tenantId: string;
  readonly generation: number;
}

/** The debts that a list shows, by when they are due. */
export type DueFilter = 'overdue' | 'due_today' | 'upcoming' | 'no_due_date' | 'all';

type DueOrder = 'amount' | 'oldest' | 'newest';

/** What a person typed into the search of a list; give it to `writeRows` as its `view`. */
interface Search {
  typed?: string;
}

/** What the daily pages keep between two steps. The next business begins anew. */
export interface DailyState {
  /** Which list the Khata shows. */
  dailyPartyKind: 'customers' | 'suppliers';
  dailyPartyQuery: Readonly<Record<'customers' | 'suppliers', Search>>;
  /** Whose page is open: "cu:" or "su:" and the party's code. */
  dailySelectedParty: string | null;

  /** The list of customers who owe the business. */
  dailyCollectionFilter: DueFilter;
  dailyCollectionSort: DueOrder | 'customer';
  dailyCollectionQuery: Search;
  /** The customers who were ticked there for a reminder, by the server's ids. */
  dailyPicked: ReadonlySet<string>;

  /** The list of suppliers whom the business owes. */
  dailyPayableFilter: DueFilter;
  dailyPayableSort: DueOrder | 'supplier';
  dailyPayableQuery: Search;

  /** Waits for the person to confirm its restore. */
  pendingVerifiedBackup: VerifiedBackup | null;
}

export const newDailyState = (): DailyState => ({
  dailyPartyKind: 'customers',
  dailyPartyQuery: { customers: {}, suppliers: {} },
  dailySelectedParty: null,
  dailyCollectionFilter: 'overdue',
  dailyCollectionSort: 'amount',
  dailyCollectionQuery: {},
  dailyPicked: new Set(),
  dailyPayableFilter: 'all',
  dailyPayableSort: 'amount',
  dailyPayableQuery: {},
  pendingVerifiedBackup: null,
});
