/** The chart on the dashboard: earnings beside expenses, and what these were for. The cards say the same in figures. */
export interface DashboardVisuals {
  /** Without figures, or with `available` false, it says that there are none. */
  render(picture: FinancialPictureValues | null): void;
}

/** The figures of the dashboard's picture: of all time, in minor units. */
export interface FinancialPictureValues {
  readonly available: boolean;
  /** The device's copy of the book isn't complete yet. */
  readonly partial?: boolean;
  /** Whose figures they are: the server's ledger, or else the book on this device. */
  readonly source?: 'ledger' | undefined;
  readonly revenueMinor: bigint;
  /** All expenses, with the cost of sales. */
  readonly expenseMinor: bigint;
  readonly cogsMinor?: bigint;
  /** What the expenses are made of, where that is known. */
  readonly expenseAccounts?: readonly ExpenseShare[] | undefined;
  formatMinor(minor: bigint): string;
}

export interface ExpenseShare {
  readonly name: string;
  readonly code: string;
  readonly minor: bigint;
}

declare global {
  var ZarlenDashboardVisuals: DashboardVisuals | undefined;
}
