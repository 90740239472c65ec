import { NEWS_WAIT_MS } from '../../../platform/page-use.ts';
import { createChangeStream } from '../../../services/sync/change-stream.ts';
import { listen, send } from '../../../shared/events.ts';
import type { Shell } from '../context.ts';

/** Takes in the server's changes without anybody asking for it. */
export interface AutoPull {
  /** Begins with that. Call it after every sign-in with the server. */
  start(): void;
  /** Pulls in the next pause of whoever uses the page. */
  pullInPause(): Promise<void>;
  openLine(): void;
  closeLine(): void;
  /** See `untilNews` of the shell. */
  untilNews(): () => boolean;
}

/** How often the server is asked when its line can't be held open. */
const EVERY_MS = 15 * 60_000;
/** A line that a phone has lost tells nothing, not even that it is gone. */
const LONGEST_WITHOUT_NEWS_MS = 60_000;

export function pullByItself(
  shell: Shell,
  pullNow: () => Promise<number>,
  Line: typeof EventSource | undefined,
): AutoPull {
  const { S, PULL_STATE, platform, callIfThere } = shell;
  const { clock, page, timers } = platform;
  let isStarted = false;
  /** Somebody has just signed in: what their first page shows of the server is as new as the line. */
  let isEntering = false;

  let pause: Promise<void> | undefined;
  function pullInPause(): Promise<void> {
    pause ??= Promise.resolve(callIfThere('untilPause', NEWS_WAIT_MS)).then(() => {
      pause = undefined;
      if (S.online) void shell.takeNews();
    });
    return pause;
  }

  function tellOfChange(): void {
    send(page, 'zarlen:remote-change');
    if (shell.shownPage() === 'dashboard') callIfThere('refreshFromLedger');
  }

  /** Tax rules may have been changed on another device, and a till that stays open all day must sell by the new ones. */
  const learnTax = () => callIfThere('learnTaxAfresh');

  const stream = createChangeStream(platform, Line, {
    opened() {
      if (!S.online) return;
      const isNew = isEntering && S.autoPull;
      isEntering = false;
      if (!isNew) {
        tellOfChange();
        learnTax();
        // What was switched on or off meanwhile was told to nobody here.
        void callIfThere('refreshMerchantModules');
      }
      // What was entered while it was lost.
      callIfThere('autoUpload');
      if (S.autoPull) void pullNow().then((total) => isNew && total > 0 && tellOfChange());
    },
    changed() {
      if (!S.online) return;
      tellOfChange();
      void pullInPause();
    },
    taxChanged() {
      if (!S.online) return;
      // Services are told of so, too.
      tellOfChange();
      learnTax();
    },
    rightsChanged: () => void callIfThere('refreshMerchantModules'),
    lost() {
      isEntering = false;
    },
  });

  function pullOnOccasion(): void {
    listen(page, 'online', () => {
      if (S.online && S.autoPull) void pullNow();
    });
    listen(page, 'zarlen:sync:complete', () => {
      // The device book has just reached the server, so the pull of these lists that failed before may succeed now.
      if (S.online && PULL_STATE.pullError) void pullNow();
    });
    listen(page, 'visibilitychange', () => {
      if (S.online && page.document.visibilityState === 'visible') void pullNow();
    });
    timers.every(EVERY_MS, () => {
      if (S.online) void pullNow();
    });
  }

  return {
    start() {
      if (!isStarted) pullOnOccasion();
      isStarted = true;
      isEntering = true;
      stream.open();
    },
    pullInPause,
    openLine: stream.open,
    closeLine: stream.close,
    untilNews() {
      const wasHeard = stream.stands();
      const version = shell.bookVersion();
      const since = clock.now();
      return () => {
        const age = clock.now() - since;
        const isYoung = age >= 0 && age < LONGEST_WITHOUT_NEWS_MS;
        return wasHeard && isYoung && stream.stands() && shell.bookVersion() === version;
      };
    },
  };
}
