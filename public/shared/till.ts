/** Knows from which of the business's places this device sells. */
export interface Till {
  /** The id of the place; nothing stands for the main one. */
  location(): string | null | undefined;
  set(placeId: string | null): void;
}

declare global {
  var ZarlenTill: Till | undefined;
}
