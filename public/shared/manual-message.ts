/** Messages that a person reads, changes and sends by hand. The application sends none by itself. */
export interface ManualMessages {
  /** The chat link with this text and, of the link that the server suggested, the recipient alone. */
  whatsAppUrl(suggested: string, message: string): string;
  /** Makes the delivery for one view, as long as `active` says that it is there. */
  create(platform: MessagePage, active: () => boolean): ManualDelivery;
}

export interface ManualDelivery {
  /** Call it from the tap itself: browsers open nothing that comes later. */
  deliver(channel: MessageChannel, message: string, options?: MessageOptions): Promise<ManualResult>;
  isBusy(): boolean;
}

export type MessageChannel = 'whatsapp' | 'sms' | 'email' | 'share' | 'copy';

export interface MessageOptions {
  /** A chat link whose recipient is used; without it the person chooses the chat. */
  readonly destination?: string | undefined;
  /** The subject of an email, and what a share sheet calls the text. */
  readonly title?: string | undefined;
  /** The number of a text message, or the address of an email. */
  readonly recipient?: string | undefined;
}

/** What the person did. That the message arrived is never known. */
export interface ManualResult {
  readonly status: 'composer_requested' | 'copied' | 'cancelled' | 'share_sheet_closed';
}

/** The parts of the window that are used. Some browsers have no clipboard, or can't share texts. */
export interface MessagePage {
  open(url: string, target: string, features: string): unknown;
  readonly navigator: {
    readonly clipboard?: Pick<Clipboard, 'writeText'>;
    share?(data: ShareData): Promise<void>;
  };
}

declare global {
  var ZarlenManualMessage: ManualMessages | undefined;
}
