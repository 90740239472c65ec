import type { Platform } from '../../platform/platform.ts';
import { businessOwner, type OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import { codeOf, reasonOf } from '../../shared/reason-of.ts';
import { onRelease } from '../../shared/release-events.ts';
import { afterWrites } from '../session/writes-first.ts';
import { hearsChanges } from '../sync/change-stream.ts';

/**
 * What a page of the shell shows that only the server knows, such as a panel of the dashboard. How one is added:
 *
 *  1. A section (`offline-app/context.ts`) adds a function that draws the panel from what is known, as often as it is called.
 *     It has its row in `SHELL_PAGES`: in `draws`, beside the cards that the device book fills by itself.
 *  2. The section makes a `panelRead` and adds a function that calls its `now`; that one stands among the page's `asks`.
 *  3. After whatever may have changed the figures it calls `soon`. The server takes 60 report reads a minute from a person, and
 *     a till sells faster: so each panel asks at most every six seconds, and only while somebody can see it. Once after `now` it
 *     doesn't wait, if that answer is outdated. It never asks during a write of this page, which comes first.
 *  4. `tell` is given what the server said, or why it said nothing: the panel shows either, and never a zero instead.
 */
export interface PanelRead {
  /** Something has changed: asks once the last question is old enough. */
  soon(): void;
  /** Somebody opens the page or wants to know: asks at once. Ends when the panel was told. */
  now(): Promise<void>;
  /** Drops what is under way. */
  forget(): void;
}

export interface PanelNeeds<Answer> {
  /** The panel is on the screen. */
  isShown(): boolean;
  /** For whom and what the question is asked; an answer that comes too late for it is dropped, and asked for again. */
  owner?(): OwnerSnapshot;
  /** That owner ends, too, with whatever changes on the server. While it holds, another question would bring the same answer. */
  endsWithChanges?: true;
  ask(): Promise<Answer>;
  tell(outcome: Settled<Answer>): void;
}

/** One of several sources of a panel: each is shown, or says why not, whatever became of the others. */
export type Settled<Answer> =
  | { readonly ok: true; readonly value: Answer }
  /** `isForRole`: this person may not see it, and trying again won't help. */
  | { readonly ok: false; readonly reason: string; readonly isForRole: boolean };

export const REPORT_GAP_MS = 6_000;

export async function settled<Answer>(ask: () => Promise<Answer>): Promise<Settled<Answer>> {
  try {
    return { ok: true, value: await ask() };
  } catch (error) {
    return { ok: false, reason: reasonOf(error), isForRole: codeOf(error) === 'FORBIDDEN' };
  }
}

export function panelRead<Answer>(
  { clock, timers, page }: Pick<Platform, 'clock' | 'timers' | 'page'>,
  { isShown, owner: ownerNow = businessOwner, endsWithChanges, ask, tell }: PanelNeeds<Answer>,
): PanelRead {
  let flight: { owner: OwnerSnapshot; told: Promise<void> } | undefined;
  /** For whom and what the panel was asked last. */
  let asked: OwnerSnapshot | undefined;
  let hasFailed = false;
  /** Somebody has just come, and what they were told may be outdated at once: the page hears of changes only a moment later. */
  let mayHurry = false;
  let askedAt = Number.NEGATIVE_INFINITY;
  let isAskedAgain = false;
  let stopWaiting: (() => void) | undefined;

  function forget(): void {
    stopWaiting?.();
    stopWaiting = undefined;
    flight = undefined;
    asked = undefined;
    isAskedAgain = false;
    askedAt = Number.NEGATIVE_INFINITY;
  }

  function read(): Promise<void> {
    stopWaiting?.();
    stopWaiting = undefined;
    isAskedAgain = false;
    askedAt = clock.elapsed();
    const owner = ownerNow();
    asked = owner;
    const own = { owner, told: Promise.resolve() };
    flight = own;
    own.told = settled(ask).then((outcome) => {
      if (flight !== own) return;
      flight = undefined;
      hasFailed = !outcome.ok;
      if (owner.holds()) tell(outcome);
      else isAskedAgain = true;
      if (isAskedAgain) soon();
    });
    return own.told;
  }

  function soon(): void {
    if (!isShown() || (endsWithChanges && !hasFailed && asked?.holds() && hearsChanges())) return;
    if (flight) {
      isAskedAgain = true;
      return;
    }
    const isOutdated = mayHurry && asked?.holds() === false;
    if (isOutdated) {
      mayHurry = false;
      stopWaiting?.();
      stopWaiting = undefined;
    }
    const wait = isOutdated ? 0 : Math.max(0, askedAt + REPORT_GAP_MS - clock.elapsed());
    if (stopWaiting) return;
    const own = timers.after(wait, () =>
      afterWrites({ page, timers }, () => {
        if (stopWaiting !== own) return;
        stopWaiting = undefined;
        if (isShown()) void read();
      }),
    );
    stopWaiting = own;
  }

  function now(): Promise<void> {
    mayHurry = true;
    return flight?.owner.holds() ? flight.told : read();
  }

  onRelease(page, 'identity', forget);
  return { soon, now, forget };
}
