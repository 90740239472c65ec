/** From which of the business's places this device sells. */
export interface Till {
  /** Nothing stands for the main place. */
  location(): string | null | undefined;
  set(placeId: string | null): void;
}

declare global {
  var ZarlenTill: Till | undefined;
}
