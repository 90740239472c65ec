import { keepingFocus } from '../../../core/keep-focus.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, type Phrase } from '../../../core/phrases.ts';
import { isUploaderNotice, listen } from '../../../shared/events.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { Shell } from '../context.ts';

/**
 * What a daily page asks the server for arrives late: by then its element may belong to somebody else. What the server fills
 * by itself is one call, which says how it stands, drops a late answer, and asks again when one was overtaken by a change:
 *
 *   void shell.fillFromServer($('#dailyCollections'), {
 *     offline: 'Collections needs a connection.',
 *     loading: 'Loading current receivables from the server…',
 *     failed: 'Could not load receivables',
 *     read: async ({ get }) => readReport(await get('/reports/collections')),
 *     draw(report, host) { host.innerHTML = html`…`; },
 *   });
 *
 * Everything else takes a guard just before it asks, and calls it after every wait: once it is false, nothing is drawn.
 */
export interface DailyGuardFunctions {
  /** Ends when the element is filled, or belongs to somebody else. Never fails. */
  fillFromServer<Answer>(host: HTMLElement | null, part: ServerPart<Answer>): Promise<void>;

  /**
   * Gives a check that is true while the host is on the page, nothing newer was begun in it, nothing was written anywhere,
   * and the business, the person and the connection are those of now. What is read from the device book alone may outlive
   * the connection.
   */
  dailyReadGuard(host: Element, allowOfflineDraft?: boolean): () => boolean;
  /** Gives a check as `dailyReadGuard` does, for a write of the page's own: it outlives what is written, its own notice too. */
  dailyWriteGuard(host: Element, allowOfflineDraft?: boolean): () => boolean;

  tenantGeneration(): number;
  /** The role may not read this, so another try would only fail again. */
  roleRefused(error: unknown): boolean;
}

export interface ServerPart<Answer> {
  /** What is said without a connection, and the way to what there is on the device. */
  readonly offline: Phrase;
  readonly instead?: TrustedMarkup;
  readonly signedOut?: Phrase;
  /** Until the first answer. What is there already stays until the next one. */
  readonly loading: Phrase;
  /**
   * Markup of what will stand there, without its figures, and with a note in it that says why. It has the size of the answer:
   * whatever lies below, and is tapped meanwhile, stays in its place.
   */
  readonly shape?: (note: TrustedMarkup) => string;
  /** What is missing when it fails. The reason and another try stand beside it. */
  readonly failed: Phrase;
  read(server: Uploader): Promise<Answer>;
  /** An answer that it can't show fails here, and is reported like one that never came. */
  draw(answer: Answer, host: HTMLElement): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends DailyGuardFunctions {}
}

const SIGNED_OUT = 'Sign in to load this from the server.';

export function installDailyGuards({ S, platform }: Shell): DailyGuardFunctions {
  /** What was begun last in each element. */
  const latest = new WeakMap<Element, object>();
  /** What stands in an element stays until the next answer, but for nobody else. */
  const filled = new WeakMap<Element, OwnerSnapshot>();
  let written = 0;

  for (const event of ['zarlen:tenant-reset', 'zarlen:tenant-active'] as const) listen(platform.page, event, dropReads);
  for (const event of ['zarlen:server-write', 'zarlen:remote-change'] as const) {
    // The uploader tells what was posted here before.
    listen(platform.page, event, (_, notice) => isUploaderNotice(notice) || dropReads());
  }

  function dropReads(): void {
    written += 1;
  }

  function guard(host: Element, allowOfflineDraft: boolean, isOver: () => boolean): () => boolean {
    const own = {};
    latest.set(host, own);
    const owner = businessOwner(() => [S.cur, allowOfflineDraft || S.online]);
    return () => host.isConnected && latest.get(host) === own && !isOver() && owner.holds();
  }

  function roleRefused(error: unknown): boolean {
    return (
      error instanceof Object &&
      'status' in error &&
      error.status === 403 &&
      'code' in error &&
      error.code === 'FORBIDDEN'
    );
  }

  async function fillFromServer<Answer>(host: HTMLElement | null, part: ServerPart<Answer>): Promise<void> {
    if (!host) return;
    const isOurs = guard(host, true, () => false);
    const note = (markup: string) => {
      filled.delete(host);
      host.innerHTML = part.shape?.(safeHtml(markup)) ?? markup;
    };
    host.removeAttribute('aria-busy');
    const server = globalThis.ZarlenUploader;
    if (!S.online) return note(html`<p class="note">${inMarkup(part.offline)}</p>${part.instead}`);
    if (!server?.isAuthenticated()) return note(html`<p class="note">${inMarkup(part.signedOut ?? SIGNED_OUT)}</p>`);

    if (!filled.get(host)?.holds()) note(html`<p class="note" role="status">${inMarkup(part.loading)}</p>`);
    host.setAttribute('aria-busy', 'true');
    const before = written;
    const [answer] = await Promise.allSettled([Promise.resolve(server).then((asked) => part.read(asked))]);
    if (!isOurs()) return;
    if (written !== before || !S.online) return fillFromServer(host, part);
    host.removeAttribute('aria-busy');
    try {
      if (answer.status === 'rejected') throw answer.reason;
      keepingFocus(host, () => part.draw(answer.value, host));
      filled.set(host, businessOwner());
    } catch (error) {
      const retry = roleRefused(error)
        ? ''
        : html`<button type="button" class="btn" data-retry>${inMarkup('Retry')}</button>`;
      const reason = html`<div class="note" role="alert">${inMarkup(part.failed)}: ${inMarkup(reasonOf(error))}</div>`;
      note(reason + retry);
      host.querySelector('[data-retry]')?.addEventListener('click', () => fillFromServer(host, part));
    }
  }

  return {
    fillFromServer,
    dailyReadGuard(host, allowOfflineDraft = false) {
      const before = written;
      return guard(host, allowOfflineDraft, () => written !== before);
    },
    dailyWriteGuard: (host, allowOfflineDraft = false) => guard(host, allowOfflineDraft, () => false),
    tenantGeneration: () => globalThis.ZarlenTenantSession?.generation() ?? 0,
    roleRefused,
  };
}
