/** On phones, shows financial figures in full and finds the voice button its place in the top bar. */
export interface FinancialDisplay {
  /** Call it after every change of the top bar. */
  refresh(): void;
}

declare global {
  var ZarlenFinancialDisplay: FinancialDisplay | undefined;
}
