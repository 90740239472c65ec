/** The business and sign-in for which something was noted. */
export interface Stamp {
  readonly tenantId: string | undefined;
  readonly generation: number;
  readonly lease: string;
}

/** What the entries of the browser's history carry. */
export interface Marks {
  readonly dodevaVhellPage?: {
    readonly key: string;
    /** Another page of the shell lies behind this one. */
    readonly previous: boolean;
  };
  readonly dodevaVearchReturn?: { readonly key: string };
  readonly zarlenRecordDestination?: Stamp;
}

/** What the entry on top of the browser's history carries. */
export function historyMarks(): Marks {
  return history.state ?? {};
}

/** Gives the entry on top other marks, and perhaps another address. A spare entry that lies there to catch a Back stays one. */
export function markHistory(noted: Marks, address?: string): void {
  const { zarlenDismissal } = history.state ?? {};
  // Nothing would change, and to write it all the same takes a phone some time.
  const isBare = [noted, historyMarks()].every((one) => Object.keys(one).length === 0);
  if (isBare && (address === undefined || new URL(address, location.href).href === location.href)) return;
  history.replaceState(zarlenDismissal ? { zarlenDismissal, ...noted } : noted, '', address);
}
