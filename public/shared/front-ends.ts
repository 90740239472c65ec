/** What the shell and its services tell the rest of the page. The operations are there once the shell is built. */
export interface ShellPresence {
  /** The shell draws the page. False once staff who work against the server have taken it over. */
  owns?: boolean;
  toast?(message: string): void;
  /** Shows the screens of these modules; null when nobody knows which are on. */
  applyModuleVisibility?(modules: readonly string[] | null): void;
  /** Lets the page be left without the browser's question: the person has agreed already to what goes with it. */
  leaveUnasked?(): void;
  /** The email of the person who must sign in on this page again, because only this page has their unsent records. */
  leftBy?(): string | undefined;
  /** Fails while something of this device hasn't reached the server. */
  assertAllSent?(): void;
}

declare global {
  var DodevaVhell: ShellPresence | undefined;
  /** False only when this device certainly holds nothing of the business that is signed in. */
  var __zarlenDeviceHoldsBook: (() => boolean) | undefined;
  /** Opens the device book of the owner or accountant who is signed in. Never fails; false when it did not open. */
  var __zarlenBootCanonicalDatabase: (() => Promise<boolean>) | undefined;
  /** Shows the pages of those who work against the server. */
  var __zarlenEnterHosted: (() => Promise<boolean>) | undefined;
}
