/** What the shell lets other units ask of it. */
export interface OpeningBooks {
  /** Saves the shell's book now; false when the save did not land. */
  persistNow(): Promise<boolean>;
}

declare global {
  var ZarlenOpeningBooks: OpeningBooks | undefined;
}
