import { cashSources } from '../../../services/ledger/cash-sources.ts';
import type { Shell } from '../context.ts';

const LOOK_EVERY_MS = 250;

/**
 * On a new device, and at each visit without a PIN, the books come down after the person. A form that was opened before offers
 * the accounts, people and goods once they are there: `renew` draws it with them. Ends with the download, or once the form is
 * closed or saved.
 */
export async function offerLateChoices(shell: Shell, isUnsent: () => boolean, renew: () => void): Promise<void> {
  const { PULL_STATE, platform, callIfThere } = shell;
  const isFirst = () => callIfThere('pullCursor') === 0 || globalThis.ZarlenDB?.db?.cursor() === 0;
  const isComing = () => isFirst() || PULL_STATE.pullInFlight || globalThis.ZarlenDB?.pull?.status === 'pulling';
  const offered = countChoices(shell);
  if (!isFirst() && !offered.includes(0)) return;
  for (let isDue = isComing(); isDue; ) {
    await platform.timers.wait(LOOK_EVERY_MS);
    if (!isUnsent()) return;
    const isMore = isComing();
    const now = countChoices(shell);
    // What fills up little by little is offered whole at the end, but nobody waits for that before a first choice.
    const isNew = now.some((count, at) => count !== offered[at] && (!isMore || offered[at] === 0));
    // The form that is drawn then looks on by itself. Where it can't be drawn just now, it is later.
    if (isNew) renew();
    isDue = isMore || isNew;
  }
}

/** The accounts with money are read from the device book, which comes by a way of its own. */
function countChoices({ D }: Shell): number[] {
  return [D.accounts, D.customers, D.suppliers, D.items, moneyAccounts()].map(({ length }) => length);
}

function moneyAccounts(): readonly unknown[] {
  try {
    return cashSources();
  } catch {
    return [];
  }
}
