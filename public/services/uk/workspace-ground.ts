import { element } from '../../core/element.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { onRelease } from '../../shared/release-events.ts';
import { documentLease } from '../document-delivery.ts';
import { createUKFields, type UKFields } from './fields.ts';
import { keepEnglish } from './keep-english.ts';
import type { UKWords } from './workspace-words.ts';

/** What whoever opens a UK workspace says about its life. */
export interface UKMount {
  readonly signal?: AbortSignal;
  readonly isCurrent?: () => boolean;
  readonly platform?: Platform;
  /** Given what to ask before the workspace is closed: whether what was typed may go. */
  guard?(mayClose: () => Promise<boolean>): void;
}

/** The areas of a UK workspace, how long anything may be drawn in them, and whether somebody has typed there. */
export interface UKGround extends UKFields {
  readonly platform: Platform;
  readonly words: UKWords;
  /** Ends with the workspace. */
  readonly signal: AbortSignal;
  readonly summary: HTMLElement;
  /** Tells of a change that is unconfirmed, or of a copy that is shown. */
  readonly notice: HTMLElement;
  readonly navigation: HTMLElement;
  readonly work: HTMLElement;

  /** False once the workspace has closed or the business has changed: nothing may be drawn or sent then. */
  active(): boolean;
  /** Writes the status line. */
  say(...texts: readonly string[]): void;
  /** Something was typed in the work area that no server has. Choices that record nothing are `data-no-draft`. */
  isTyped(): boolean;
  /** Nothing that was typed is left to ask about: the work area was drawn anew, or saved. */
  drawn(): void;
}

const LOCKS =
  'After 15 quiet minutes the book locks, and what is typed here and not saved is discarded. Save before you look for papers.';

/** Draws the areas of a workspace into its host. They are emptied when its business or person goes. */
export function openUKGround(host: HTMLElement, words: UKWords, mount: UKMount): UKGround {
  const { platform = browserPlatform(), isCurrent = () => true } = mount;
  const life = new AbortController();
  const { signal } = life;
  const lease = documentLease(platform.page);
  const active = () => host.isConnected && !signal.aborted && lease() && isCurrent();

  const status = element(
    'p',
    { class: 'uk-status', role: 'status', 'aria-live': 'polite', [words.statusMark]: '' },
    words.loading,
  );
  const summary = element('section', { class: 'uk-summary' });
  const notice = element('div', { 'data-uk-pending': '' });
  const navigation = element('nav', { class: 'toolbar uk-sections', 'aria-label': words.sections });
  const work = element('div', { class: 'uk-work' });

  let isTyped = false;
  for (const event of ['input', 'change']) {
    work.addEventListener(event, ({ target }) => {
      if (target instanceof Element && target.closest('form:not([data-no-draft])')) isTyped = true;
    });
  }

  host.setAttribute(...words.host);
  // These workspaces are in English whatever language the person reads.
  keepEnglish(host);
  const first = words.summaryFirst ? [summary, notice] : [notice, summary];
  host.replaceChildren(
    ...(words.title ? [element('h3', {}, words.title)] : []),
    ...[status, ...first, element('p', { class: 'muted' }, LOCKS), navigation, work],
    element('p', { class: 'muted' }, words.disclaimer),
  );
  onRelease(platform.page, 'document', end, { signal });
  mount.signal?.addEventListener('abort', () => life.abort(), { signal });
  if (mount.signal?.aborted) life.abort();

  function end(): void {
    life.abort();
    host.replaceChildren();
  }

  return {
    ...createUKFields(platform, words, active),
    platform,
    words,
    signal,
    summary,
    notice,
    navigation,
    work,
    active,
    say(...texts) {
      status.textContent = texts.join(' ');
    },
    isTyped: () => isTyped,
    drawn() {
      isTyped = false;
      const dialog = host.closest('.overlay');
      if (dialog && active()) globalThis.ZarlenDismissal?.markClean(dialog);
    },
  };
}
