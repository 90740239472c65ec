import type { Timers } from '../../platform/platform.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import type { TillPage, TillReview } from './page.ts';

/** The open sale that the last visit left on this device. */
export interface LeftSale<Left> {
  /** The form opens before the storage has answered. */
  readonly isLate: boolean;
  /** What the storage answered before the form opened. */
  readonly inTime: Left | undefined;
  /** What the storage answers after the form has opened; nothing once the page or its person has gone. */
  late(): Promise<Left | undefined>;
}

/**
 * Some browsers give no answer from their storage, and the form must open and sell all the same. On a busy device the answer
 * comes later, and counts then.
 */
const LONGEST_WAIT_MS = 1_000;

const LATE = Symbol('late');

/** Ends with the work, or when nobody should wait for it any longer. */
export const awhile = <Done>(timers: Timers, work: Promise<Done>): Promise<Done | typeof LATE> =>
  Promise.race([work, timers.wait(LONGEST_WAIT_MS).then((): typeof LATE => LATE)]);

/** A device that has just started may be too busy for its storage to answer at first. Nobody waits for this. */
export async function patiently<Left>(read: () => Promise<Left>, tries = 6): Promise<Left> {
  try {
    return await read();
  } catch (error) {
    if (tries === 1) throw error;
    return patiently(read, tries - 1);
  }
}

/** `reading` gives nothing where nothing may be written over what lies there. */
export async function leftSale<Left>(
  { signal }: TillPage,
  timers: Timers,
  reading: Promise<Left | undefined>,
): Promise<LeftSale<Left>> {
  const owner = businessOwner();
  const inTime = await awhile(timers, reading);
  const isLate = inTime === LATE;
  return {
    isLate,
    inTime: isLate ? undefined : inTime,
    async late() {
      const left = isLate ? await reading : undefined;
      // The next visit reads for itself, and so does another person.
      return signal.aborted || !owner.holds() ? undefined : left;
    },
  };
}

export const hasOpenSale = ({ intent, openTicket }: TillReview): boolean =>
  intent !== null || Boolean(openTicket?.().cart.length);

/**
 * There is one place for an open sale, and the earlier one has nothing but that: the one in the form isn't kept, and the next
 * visit offers the earlier one.
 */
export function letWait({ root, toast }: TillPage, reason: string): void {
  root.dataset.readingFailed = '';
  toast(reason, 'warn');
}
