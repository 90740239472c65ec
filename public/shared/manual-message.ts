/** Messages that a person reads, changes and sends by hand. */
export interface ManualMessages {
  /** The chat link with this text and the recipient of the link that the server suggested. */
  whatsAppUrl(suggested: string, message: string): string;
  /** For one view, as long as `active` says that it is there. */
  create(platform: Window, active: () => boolean): ManualDelivery;
}

export interface ManualDelivery {
  deliver(channel: 'share' | 'copy', message: string, options: { title: string }): Promise<ManualResult>;
  isBusy(): boolean;
}

/** What the person did. That the message arrived is never known. */
export interface ManualResult {
  readonly status: 'copied' | 'cancelled' | 'share_sheet_closed';
}

declare global {
  var ZarlenManualMessage: ManualMessages | undefined;
}
