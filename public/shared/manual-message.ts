/** Messages that a person reads, changes and sends by hand. */
export interface ManualMessages {
  /** The chat link with this text and the recipient of the link that the server suggested. */
  whatsAppUrl(suggested: string, message: string): string;
}

declare global {
  var ZarlenManualMessage: ManualMessages | undefined;
}
