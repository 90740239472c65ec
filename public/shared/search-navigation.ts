import type { TenantIdentity } from './tenant-identity.ts';

/** The screen that shows one record, as an address names it. */
export interface SearchDestination {
  /** A key of the table of routes. */
  readonly path: string;
  /** Query text. */
  readonly params: string;
  readonly label: string;
  /** The bottom bar's entry that stays marked. */
  readonly section?: string;
  /** The module that a business must use for it. */
  readonly module?: string;
}

/** An address that means a record and can't be read. */
export interface UnreadableDestination {
  readonly path: null;
  readonly label: string;
  readonly error: string;
}

/** Keeps the browser's history in step with the shell's pages, and opens what a search has found. */
export interface SearchNavigation {
  /** Fails with a sentence for the person. */
  open(row: object): void;
  /** Leads from a record back to where its search began. */
  back(): void;
  /** Notes that the shell shows this page now. */
  navigate(page: string): void;
  /** False when no earlier page stands behind this one. */
  backPage(): boolean;
  /** The page's first address names something that is still to be opened. */
  hasInitial(): boolean;
  /** Opens what the page's first address names; once, after the sign-in. */
  restoreInitial(): void;
}

/** What the shell lends it. */
export interface SearchNavigationOptions {
  context(): Pick<TenantIdentity, 'tenantId'> | null;
  generation(): number;
  /** Somebody is signed in, and the book is open to them. */
  authenticated(): boolean;
  searchInput(): HTMLInputElement | null;
  show(destination: SearchDestination | UnreadableDestination): void;
  /** Shows the page, or else what the address names. */
  home(page: string | null, hash?: string): void;
  /** The address with which the page was opened, or to which a link led while it started. */
  linked(): string;
}

declare global {
  var DodevaVearchNavigation: SearchNavigation | undefined;
}
