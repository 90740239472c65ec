import type { BookSnapshot } from './book-snapshot.ts';
import type { QueueFacts, SyncBuckets, UploadRunResult } from './shell-queue.ts';
import type { ShellBook } from './shell-records.ts';

/** What the shell lets other units ask of it. It is there once the shell is built. */
export interface OpeningBooks {
  /** Saves the shell's book now; false when the save did not land. */
  persistNow(): Promise<boolean>;
  /** Ends when the reading of the shell's book that has begun is over, however it went. The documents of a large one follow. */
  bookRead?(): Promise<unknown>;
  /** Ends once a book with goods or people in it is open. */
  bookListed?(): Promise<void>;
  /** Keeps what waits for the server as it is now, where the browser keeps no book. */
  keepUnsent?(): Promise<void>;
  /** What was entered since the last save that landed lies in this page alone. */
  saveFailed?(): boolean;
  /** The shell was opened without the server. */
  isOfflineSession(): boolean;
  /** False when the owner chose to work offline, or the device has no network. */
  isOnline(): boolean;
  /** Shows a page of the shell. */
  go?(page: string, push?: boolean, routeHash?: string): void;
  /** Opens an entry form of the shell, such as `jv`. */
  openForm?(form: string): void;
  /** Shows an entry of the device's journal. */
  openEntry?(entryId: string): void;
  /** Rises with every change of page that was not stopped. */
  navigationRevision(): number;
  /** Opens the sheet that signs in again and sends what waits. */
  reconnect(): void;

  /** The book in memory, as it would be saved now. */
  snapshot(): BookSnapshot;
  /** A new book on the canonical chart, apart from the one in use. */
  blankBook(): ShellBook;
  /** Puts a rebuilt book in the place of the one in use, and saves it with its position. False when it wasn't saved. */
  adoptRebuiltBook(staged: ShellBook, cursor: number): Promise<boolean>;
  /** The vault key of the saved book; null before a business is active. */
  storeKey(): string | null;
  /** The account of the chart carries a balance or an opening amount. */
  accountInUse(code: string): boolean;
  book(): { readonly D: ShellBook };
  syncBuckets(): SyncBuckets;
  /** What waits on this device; each count is null where nobody can tell. */
  queueSnapshot(): QueueFacts;
  /** Takes in the server's changes and gives the number of records that changed. */
  pullNow(): Promise<number>;
  /** How many records are still to be sent; null where nobody can tell. */
  pendingCount?(): number | null;
  /** Sends what waits, if the person lets it go by itself. */
  autoUpload?(): void;
  /** Sends what waits, because somebody asks for it. */
  uploadNow?(): Promise<UploadRunResult>;
  /** Sends new customers, suppliers, goods and accounts first, where a form lets people choose among those of the server. */
  sendNewRecords?(): Promise<void>;
  /** True, whenever it is asked, as long as what the server is asked for now is the newest. */
  untilNews?(): () => boolean;
  /** The look of this device from now on. */
  chooseTheme?(theme: 'light' | 'dark' | 'system'): void;
  /** The business is registered for tax or has recorded a rate. Also true as long as nobody has said. */
  asksForTax(): boolean;
}

/** A screen of the book server that can be taken along for offline use. */
export interface DownloadScreen {
  readonly id: string;
  /** The screen's key in the table of routes; `params` is the query with which it opens. */
  readonly path: string;
  readonly params: string;
  readonly label: string;
  /** The screen's group in the menu. */
  readonly grp: string | undefined;
}

/** The book was opened without the server, which refuses everything until somebody signs in. */
export const worksSignedOut = (): boolean => globalThis.ZarlenOpeningBooks?.isOfflineSession() === true;

declare global {
  /** The screens that this person can take along, as their menu stands now. */
  var ZarlenOfflineDownloadPages: (() => DownloadScreen[]) | undefined;
  var ZarlenOpeningBooks: OpeningBooks | undefined;
}
