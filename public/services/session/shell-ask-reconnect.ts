/*
 * Fills in and opens the sheet that asks for a password before waiting records go up. The
 * published function takes what it needs from the shell, writes the waiting count, the business
 * and the last known email into the sheet, and then puts it in place of whatever sheets are open.
 * Records that the server can't take are counted separately, with their reasons joined into one
 * short text.
 */
import { icons } from '../../core/icons.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { type Phrase, say } from '../../core/phrases.ts';
import { reasonText } from '../../core/refusal-text.ts';
import { areBooksComing } from '../../shared/device-book.ts';
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { BlockedEntry, QueueFacts, SyncBuckets } from '../../shared/shell-queue.ts';
import type { ShellSettings } from '../../shared/shell-records.ts';

interface ReconnectNeeds {
  $<Found extends HTMLElement = HTMLElement>(selector: string): Found | null;
  readonly S: ShellSettings;
  closeSheets(): void;
  err(id: string, message: string, asks?: 'asks'): void;
  queueSnapshot(): QueueFacts;
  sheet(selector: `#${string}`, on: boolean): void;
  syncBuckets(): SyncBuckets;
}

declare global {
  /**
   * Opens the sheet that asks who uploads: the server files every record under the business of whoever sends it, and
   * nobody can move it afterwards.
   */
  var DodevaVhellAskReconnect: ShellFunctionModule<ReconnectNeeds, () => void> | undefined;
}

/** More would fill the sheet. */
const REASONS_SHOWN = 2;

const USES = {
  $: true,
  S: true,
  closeSheets: true,
  err: true,
  queueSnapshot: true,
  sheet: true,
  syncBuckets: true,
} as const;

const reconnectModule = shellFunctionModule(
  USES,
  ({ $, S, closeSheets, err, queueSnapshot, sheet, syncBuckets }: ReconnectNeeds) =>
    function askReconnect() {
      // While books are still coming, `syncBuckets` isn't called and nothing counts as blocked, so
      // `showHeld` empties its notice.
      const { blocked } = areBooksComing() ? { blocked: [] } : syncBuckets();
      // An unknown count shows as "?", while a true 0 stays "0".
      write($('#rcPend'), String(queueSnapshot().pending ?? '?'));
      write($('#rcBiz'), S.tenant);
      const email = $<HTMLInputElement>('#rcEmail');
      if (email) email.value = S.user?.email ?? '';
      err('rcWarn', '');
      showHeld($('#rcHeld'), blocked);
      // Closing comes first, for afterwards it could take this sheet away again. The focus comes
      // last, since a hidden field can't take it.
      closeSheets();
      sheet('#reconnectSheet', true);
      // Mostly the same person comes back.
      (email?.value ? $('#rcPass') : email)?.focus();
    },
);

export const installAskReconnect = () => publish('DodevaVhellAskReconnect', reconnectModule);

function write(host: HTMLElement | null, text: string): void {
  if (host) host.textContent = text;
}

/** Tells of records that are held back. They may stay for long, and nothing is wrong with the upload. */
function showHeld(host: HTMLElement | null, blocked: readonly BlockedEntry[]): void {
  if (!host) return;
  host.classList.add('asks');
  host.innerHTML =
    blocked.length > 0
      ? html`<div class="warnbox">${safeHtml(icons.archive)}<span data-no-i18n>${say(heldBack(blocked))}</span></div>`
      : '';
}

/** Why records can't be sent, each reason once. */
export function reasonsOf(blocked: readonly BlockedEntry[], shown = REASONS_SHOWN): string {
  // Compares the finished texts, so two causes with the same wording count as one.
  const reasons = [...new Set(blocked.map(({ why }) => reasonText(why)))];
  // Five reasons with two shown leave 3: "a; b; and 3 other reasons". With two or fewer this is 0
  // or negative, and nothing is added.
  const more = reasons.length - shown;
  const told = reasons.slice(0, shown);
  if (more > 0) told.push(more === 1 ? say('and 1 other reason') : say(['and {count} other reasons', { count: more }]));
  return told.join('; ');
}

/**
 * `count` is of records, not reasons: three records held for one reason give 3 and a single
 * reason.
 */
function heldBack(blocked: readonly BlockedEntry[]): Phrase {
  const values = { count: blocked.length, reasons: reasonsOf(blocked) };
  return blocked.length === 1
    ? ['1 record the server cannot take yet ({reasons}) stays on this device. It is not lost.', values]
    : ['{count} records the server cannot take yet ({reasons}) stay on this device. They are not lost.', values];
}
