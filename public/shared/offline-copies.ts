import type { ApiError } from './api-error.ts';

/** The last answers to the reads of some screens, kept as dated read-only copies for times without a connection. */
export interface OfflineCopies {
  /** The id of the shown page of the shell, when it is one that keeps copies. */
  copyPage(): string | null;
  /** A failed read of this path may be answered from its copy now. */
  copyable(path: string): boolean;
  /** A good answer to this path may be kept now. */
  keepable(path: string): boolean;
  /** Whether somebody is signed in whose copies this device may keep now. */
  canKeepCopies(): boolean;
  /** Keeps a good answer for who is signed in at this moment. Never fails. */
  rememberCopy(path: string, answer: unknown): Promise<void>;
  recallCopy(path: string): Promise<{ data: unknown; saved_at: string } | null>;
  /** Deletes the copies of everybody who uses this device. */
  forgetCopies(): Promise<void>;
  /** The failure of a read that has no copy. */
  missingCopy(): ApiError;

  /** Says which page is being loaded out of sight from now on, so that its answers are kept and counted; null ends it. */
  downloadingFor(page: string | null): void;
  downloading(): boolean;
  /** How many answers were kept for the page since its download began. */
  keptForDownload(page: string): number;
}

declare global {
  var ZarlenOfflineCopies: OfflineCopies | undefined;
}
