/** Completes the records of the shell's book (`D`) with figures that are read from the device book. */
export interface CanonicalProjections {
  /** Takes in the records that are new since the last call; true when the device book can be read. */
  refresh(): boolean;
}

declare global {
  var ZarlenCanonicalProjections: CanonicalProjections | undefined;
}
