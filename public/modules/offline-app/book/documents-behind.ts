import { nextTurn } from '../../../platform/next-turn.ts';
import { useOf } from '../../../platform/page-use.ts';
import { idleTurn, whenIdle } from '../../../platform/when-idle.ts';
import { isBookOpening, lacksDocuments } from '../../../shared/device-book.ts';
import { makerOf } from '../../../shared/put-off.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { FoundCopy } from '../../../shared/vault.ts';
import type { Shell } from '../context.ts';
import { receiptsAhead } from './last-receipt.ts';
import { readPutOff } from './snapshot.ts';

/** The documents of a large book, which follow its goods and people a little at a time. */
export interface DocumentsBehind {
  /** Begins to read them, for as long as the book is wanted. */
  follow(copy: FoundCopy, isWanted: () => boolean): void;
  /** Whoever asks for them now has them at once, and holds up the page. */
  areComing(): boolean;
  /** Ends with the reading, however it went. `isAwaited`: somebody looks at a page that needs them. */
  read(isAwaited?: boolean): Promise<void> | undefined;
  /** Forgets the reading of a book that goes. */
  drop(): void;
}

const READ_ON_MS = 8;
const READ_ON_AFTER = { withinMs: 200, otherwiseMs: READ_ON_MS };
/** Longer than a slow phone takes to open the device book of a large shop. */
const BOOK_OPENS_MS = 10_000;
const LOOK_EVERY_MS = 50;
/** A slow phone shows the first goods in this time, and then hears a tap. Whoever looks for others sooner has them all at once. */
const TILL_OPENS_MS = 2_000;

export function createDocumentsBehind(shell: Shell): DocumentsBehind {
  const { D, platform } = shell;
  const { clock, timers } = platform;
  let reading: Promise<void> | undefined;
  let isAwaited = false;

  /** Waits for the device book, without which nobody can sell. All steps of the reading together wait no longer than this. */
  function behindBook(isWanted: () => boolean): () => Promise<void> {
    const end = clock.elapsed() + BOOK_OPENS_MS;
    return async () => {
      while (isBookOpening() && isWanted() && clock.elapsed() < end) await timers.wait(LOOK_EVERY_MS);
    };
  }

  return {
    follow(copy, isWanted) {
      let began = Number.NEGATIVE_INFINITY;
      isAwaited = false;
      const letBookOpen = behindBook(isWanted);
      const behindKeys = useOf(platform).behindKeys();
      const rest = async () => {
        if (clock.elapsed() - began < READ_ON_MS) return true;
        await letBookOpen();
        await behindKeys();
        // Whoever has just come in sees the first pages before that, and a tap is heard.
        if (isAwaited) await nextTurn();
        else await new Promise<void>((resolve) => whenIdle(timers, resolve, READ_ON_AFTER));
        began = clock.elapsed();
        return isWanted();
      };
      const tell = (error: unknown) => console.warn('[store] a list is read when a page needs it:', reasonOf(error));
      readGoods(shell, copy, isWanted).catch(tell);
      const own = readPutOff(D, copy, rest)
        .catch(tell)
        .finally(() => {
          if (reading === own) reading = undefined;
        });
      reading = own;
      void own
        .then(async () => {
          for (const _ of receiptsAhead()) if (!(await rest())) return;
        })
        .catch(tell);
    },
    areComing: () => reading !== undefined && lacksDocuments(D),
    read(isSoon = false) {
      isAwaited ||= isSoon;
      return reading;
    },
    drop() {
      reading = undefined;
    },
  };
}

/** The till shows the first goods. The others come to it as soon as they are read, and so do the people. */
async function readGoods(shell: Shell, { readSoon }: FoundCopy, isWanted: () => boolean): Promise<void> {
  const { D, platform } = shell;
  const unread = (['customers', 'suppliers', 'items'] as const).filter((name) => makerOf(D, name));
  if (unread.length === 0) return;
  await tillShown(shell);
  while (isWanted() && readSoon?.()) await nextTurn('background');
  for (const name of unread) {
    if (!isWanted()) return;
    void D[name];
    await nextTurn('background');
  }
  await useOf(platform).behindKeys()();
  if (!isWanted()) return;
  shell.callIfThere('countParties');
  shell.redrawPage('pos');
}

/** Ends once the first goods are there to be tapped. Behind the PIN may stand another page. */
async function tillShown({ $, platform: { clock, timers } }: Shell): Promise<void> {
  const end = clock.elapsed() + TILL_OPENS_MS;
  while (!$('#posGrid [data-add]') && clock.elapsed() < end) await timers.wait(LOOK_EVERY_MS);
  await idleTurn(timers);
}
