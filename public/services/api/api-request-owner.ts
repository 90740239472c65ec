import { ownerSnapshot } from '../../shared/owner-snapshot.ts';

/** Notes what `identity` lists now and gives a check that fails once any of it has changed. */
export const captureApiRequestOwner = (identity: () => readonly unknown[]): (() => void) =>
  ownerSnapshot(identity).verify;
