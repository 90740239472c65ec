/** The financial picture on the dashboard. Without it the cards say the same in figures. */
export interface DashboardVisuals {
  render(picture: {
    readonly available: boolean;
    readonly partial?: boolean;
    readonly source?: 'ledger';
    readonly revenueMinor: bigint;
    readonly expenseMinor: bigint;
    readonly cogsMinor: bigint;
    formatMinor(minor: bigint): string;
  }): void;
}

declare global {
  var ZarlenDashboardVisuals: DashboardVisuals | undefined;
}
