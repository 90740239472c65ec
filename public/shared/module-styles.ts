/** The looks of the book server's screens inside the shell. */
export interface ModuleStyles {
  /** False when the style sheet can't be read; the screens then look as the shell does. */
  install(): boolean;
}

declare global {
  var ZarlenModuleStyles: ModuleStyles | undefined;
}
