import { CodedError } from '../../../packages/shared/coded-error.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { type Phrase, say } from '../../core/phrases.ts';
import { refusalText } from '../../core/refusal-text.ts';
import { timeToRead } from '../../core/toast.ts';
import { onceShown } from '../../platform/once-shown.ts';
import { writeClient } from '../../services/forms/shell-write-client.ts';
import type { PostImportBatch } from '../../services/imports/shell-import/parts.ts';
import { documentMoney } from '../../services/values/shell-document-money.ts';
import { listen, type ServerWarning, send } from '../../shared/events.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { withoutOverrides } from '../../shared/reading-order.ts';
import { onRelease } from '../../shared/release-events.ts';
import type { ReadCache } from '../../shared/shell-records.ts';
import type { Shell } from './context.ts';

/** The small helpers that every section uses. */
export interface KernelFunctions {
  /** A light tick under the finger: belongs to every action that a person takes. */
  tap(): void;
  /** Says something until it is read, or for as long as is given. What was said just before stays beside it. */
  toast(phrase: Phrase, ms?: number): void;
  /** Takes away every message that holds this phrase: it isn't true any more. */
  withdraw(phrase: Phrase): void;
  /** A number with grouped thousands. Not for money. */
  nf(value: number | null | undefined): string;
  /** Runs a redraw in which every balance is read from the device book once. Redraws nest. */
  withReadCache<Result>(draw: () => Result): Result;
  readCache(): ReadCache | undefined;
  /** An account's balance on the side where it grows, in minor units. */
  accountNaturalMinor(code: string, skipOpening?: boolean): bigint;
  accountNaturalMinorFresh(code: string, skipOpening?: boolean): bigint;
  /** Minor units as the exact decimal text of the business's currency. */
  majorOf(minor: bigint | number | string): string;
  minorTotalToMajor(minor: bigint | number | string): string;
  /** The device book isn't open yet: the ordinary state before somebody signs in. */
  isMissingCanonicalBook(error: unknown): boolean;
  /** Gives a check that is true while the screen, book, business and person that started a piece of work still own it. */
  captureWriteView(): () => boolean;
  /** Posts to the server. The path is without `/api`. */
  postCanonical(path: string, body: object): Promise<object>;
  readonly postImportBatch: PostImportBatch;
  zarlenImportApiUrl(path: string): string;
  announceServerWarnings<Answer>(answer: Answer): Answer;
}

interface Message {
  shown: string;
  /** It was on the screen for long enough to be read. */
  isRead: boolean;
  forget(): void;
}

const TOAST_MS = 2_200;
const MOST_UNREAD = 2;
/** After the toast of the save itself. */
const WARNING_AFTER_MS = 2_400;
const TICK_MS = 8;

/** After any of these, nothing that was read before may be shown again. */
const READ_AGAIN_AFTER = [
  'zarlen:server-write',
  'zarlen:offline-sale-saved',
  'zarlen:book-ready',
  'zarlen:tenant-reset',
  'zarlen:tenant-active',
  'zarlen:session-cleared',
  'zarlen:book-lock',
] as const;

export function installKernel(shell: Shell): KernelFunctions {
  const { platform, root, $, D, S } = shell;
  const { page, timers } = platform;
  let cache: ReadCache | undefined;
  /** What is being said, as it stands on the screen, the latest last. */
  const said = new Map<string, Message>();
  const latest = () => [...said.values()].at(-1);
  let releases = 0;

  globalThis.__ZarlenReadCache = () => cache;
  if (globalThis.DodevaVhell) globalThis.DodevaVhell.toast = toast;
  onRelease(page, 'document', () => {
    releases += 1;
  });
  for (const event of READ_AGAIN_AFTER) {
    listen(page, event, () => {
      cache?.balances.clear();
      if (!cache) return;
      cache.reportOwner = undefined;
      delete cache.taxRules;
      delete cache.aging;
    });
  }
  listen(page, 'zarlen:server-warnings', (warnings) => {
    if (!Array.isArray(warnings) || warnings.length === 0 || !root.isConnected) return;
    const isOwned = captureWriteView();
    timers.after(WARNING_AFTER_MS, () => {
      if (isOwned() && root.isConnected) toast(`⚠ ${warnings.map(adviceOf).join(' · ')}`);
    });
  });

  function toast(phrase: Phrase, ms?: number): void {
    const line = $('#toast');
    if (!line) return;
    const message = withoutOverrides(say(phrase));
    const before = latest();
    // It may have been translated since.
    if (before) before.shown = line.textContent;
    said.get(message)?.forget();
    said.delete(message);
    const forget = timers.after(ms ?? timeToRead(message, TOAST_MS), () => {
      saying.isRead = true;
      showSaid(line);
    });
    const saying: Message = { shown: message, isRead: false, forget };
    said.set(message, saying);
    // Also when it is the same again: a screen reader hears only what is written.
    line.textContent = message;
    showSaid(line);
  }

  function withdraw(phrase: Phrase): void {
    const line = $('#toast');
    if (!line) return;
    const part = withoutOverrides(say(phrase));
    const before = latest();
    for (const [message, { forget }] of said) {
      if (!message.includes(part)) continue;
      forget();
      said.delete(message);
    }
    if (latest() !== before) line.textContent = latest()?.shown ?? '';
    showSaid(line);
  }

  /** The latest word is the last to go: what was said before it may be over by now. */
  function showSaid(line: HTMLElement): void {
    const isOver = [...said.values()].every(({ isRead }) => isRead);
    for (const [message, saying] of said) {
      if (saying.isRead && (isOver || saying !== latest())) said.delete(message);
    }
    if (isOver) line.textContent = '';
    const earlier = [...said.values()].slice(-1 - MOST_UNREAD, -1);
    line.dataset.unread = earlier.map(({ shown }) => shown).join('\n\n');
    line.classList.toggle('on', said.size > 0);
  }

  function withReadCache<Result>(draw: () => Result): Result {
    if (cache) return draw();
    cache = { balances: new Map() };
    try {
      return draw();
    } finally {
      cache = undefined;
    }
  }

  function accountNaturalMinor(code: string, skipOpening = false): bigint {
    const key = `${code}|${skipOpening ? 1 : 0}`;
    const known = cache?.balances.get(key);
    if (known !== undefined) return known;
    const balance = accountNaturalMinorFresh(code, skipOpening);
    // Only now: the reading may have put a new map in place.
    cache?.balances.set(key, balance);
    return balance;
  }

  function accountNaturalMinorFresh(code: string, skipOpening = false): bigint {
    const answer = shell.canonicalRead().accountBalanceByCode?.(code, { excludeOpening: skipOpening }) ?? null;
    if (answer === null && !shell.acctOf(code)) return 0n;
    const balance = wholeMinor(
      answer,
      'UNSAFE_CANONICAL_BALANCE',
      `Canonical balance for ${code} is not an exact minor-unit integer`,
    );
    return shell.isDebitNatured(code) ? balance : -balance;
  }

  function majorOf(minor: bigint | number | string): string {
    const money = globalThis.Money;
    if (!money || shell.shellExponent() === null) {
      throw new CodedError('OFFLINE_FUNCTIONAL_CURRENCY_MISSING', 'The business currency is unavailable');
    }
    const exact = wholeMinor(minor, 'MINOR_UNITS_NOT_INTEGER', 'An exact minor-unit amount is unavailable');
    return money.format(exact, S.cur);
  }

  function captureWriteView(): () => boolean {
    const owner = businessOwner(() => [
      S.cur,
      D,
      globalThis.ZarlenUploader,
      releases,
      shell.callIfThere('routeRevision'),
    ]);
    return () => owner.holds() && !shell.callIfThere('bookLocked');
  }

  async function postCanonical(path: string, body: object): Promise<object> {
    const isOwned = captureWriteView();
    return writeClient.post(
      {
        uploader: globalThis.ZarlenUploader,
        context: () => globalThis.ZarlenTenantSession?.context(),
        url: zarlenImportApiUrl,
        fetch: platform.network.fetch,
        announce: (answer) => (isOwned() ? announceServerWarnings(answer) : answer),
      },
      path,
      body,
    );
  }

  function announceServerWarnings<Answer>(answer: Answer): Answer {
    const warnings = isRecord(answer) ? answer.warnings : undefined;
    if (Array.isArray(warnings) && warnings.length > 0) send(page, 'zarlen:server-warnings', warnings);
    return answer;
  }

  /** The first tick takes a phone as long as a paint, which comes before. To wait for one each time would have the page painted. */
  let hasTicked = false;
  function tick(): void {
    hasTicked = true;
    globalThis.navigator?.vibrate?.(TICK_MS);
  }

  return {
    tap() {
      if (platform.phone?.haptics) platform.phone.haptics.tap().catch(() => {});
      else if (hasTicked) tick();
      else onceShown(platform.timers, tick);
    },
    toast,
    withdraw,
    nf: (value) => (value ?? 0).toLocaleString('en-US'),
    withReadCache,
    readCache: () => cache,
    accountNaturalMinor,
    accountNaturalMinorFresh,
    majorOf,
    minorTotalToMajor: majorOf,
    isMissingCanonicalBook: (error) => error instanceof Object && 'code' in error && error.code === 'NO_CANONICAL_BOOK',
    captureWriteView,
    postCanonical,
    postImportBatch: (path, rows, bodyKey = 'rows', importId, isCheck) =>
      postCanonical(path, {
        [bodyKey]: rows,
        ...(importId && { import_id: importId }),
        ...(isCheck && { check_only: true }),
      }),
    zarlenImportApiUrl,
    announceServerWarnings,
  };
}

function zarlenImportApiUrl(path: string): string {
  const address = `/api${path}`;
  return globalThis.__zarlenApiUrl?.(address) ?? address;
}

function wholeMinor(value: unknown, code: string, message: string): bigint {
  try {
    return documentMoney.whole(value);
  } catch {
    throw new CodedError(code, message);
  }
}

const adviceOf = ({ message, code, phrase }: ServerWarning): string =>
  say(refusalText({ error: message || code, phrase }) ?? '');
