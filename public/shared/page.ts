/**
 * Draws one screen into an empty container that is in the document. It ends when its first drawing is done, and may be left at
 * any time: a page that finishes late touches only its own container. If something can't be read, the message in its place
 * carries `data-reading-failed`, and the next visit reads again.
 */
export type PageFunction = (container: HTMLElement, params: URLSearchParams) => Promise<void>;

/** Opens a route's page, loading its module on the first visit; draws nothing once the caller no longer wants it. */
export type PageRoute = (container: HTMLElement, params: URLSearchParams, isCurrent?: () => boolean) => Promise<void>;

declare global {
  /** The screens of the book server, by their path. Absent until the page's last script has run. */
  var ZarlenModules:
    | {
        readonly routes: Readonly<Record<string, PageRoute>>;
        /** Lets the person say or type what happened, over whatever page is shown. */
        readonly openInstruction?: () => Promise<unknown>;
        /** Opens the dialog in which the payment of a posted sale is entered. */
        readonly openSalePayment?: (sale: Readonly<Record<string, unknown>>) => Promise<void>;
      }
    | undefined;
  /** The path of each of the shell's pages that shows such a screen. */
  var ZarlenBusinessPageRoutes: Readonly<Record<string, string>> | undefined;
}
