/** The short movement with which a page enters on a phone. */
export interface MobileMotion {
  /** `tab`: from one entry of the bottom bar to another. */
  enter(page: Element, options: { tab: boolean; back: boolean }): void;
  cancel(): void;
}

declare global {
  var ZarlenMobileMotion: MobileMotion | undefined;
}
