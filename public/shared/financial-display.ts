/** On phones, shows financial figures in full and finds the voice button its place in the top bar. */
export interface FinancialDisplay {
  /** Belongs after every change of the top bar. */
  refresh(): void;
}

declare global {
  var ZarlenFinancialDisplay: FinancialDisplay | undefined;
}
