import { ApiError } from './api-error.ts';

/** For whom and for what a long step works, noted when it began. */
export interface OwnerSnapshot {
  /** True while nothing has changed. */
  holds(): boolean;
  /** Call it after every wait: it fails once something has changed, so that a late answer is dropped. */
  verify(): void;
}

/** Notes what `read` gives now. Records are the same only when they are the very same record. */
export function ownerSnapshot(read: () => readonly unknown[]): OwnerSnapshot {
  const noted = [...read()];

  function holds(): boolean {
    const now = read();
    return now.length === noted.length && now.every((value, at) => Object.is(value, noted[at]));
  }

  return {
    holds,
    verify() {
      if (holds()) return;
      throw new ApiError('Session changed; reopen this action before continuing', { code: 'API_SESSION_CHANGED' });
    },
  };
}

/** The business and the person that are signed in, with whatever else the step depends on. */
export const businessOwner = (more: () => readonly unknown[] = () => []): OwnerSnapshot =>
  ownerSnapshot(() => [...business(), ...more()]);

/** For whom a page or a form works: the business, the person and, on a phone, their sign-in. */
export const signedIn = (): readonly unknown[] => [...business(), globalThis.__ZARLEN_API_TOKEN];

function business(): readonly unknown[] {
  const session = globalThis.ZarlenTenantSession;
  return [session, session?.generation(), session?.context()];
}
