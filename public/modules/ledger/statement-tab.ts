import type { Page } from '../../components/page.ts';
import { pinStatementEdges } from '../../components/statements/statement-edges.ts';
import { addStyle } from '../../core/add-style.ts';
import { element } from '../../core/element.ts';
import { keepingFocus } from '../../core/keep-focus.ts';
import { say } from '../../core/phrases.ts';
import { ui } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import { renderReportFailure } from '../../services/report-state.ts';
import look from '../../styles/statement.css';
import { ScopeError } from './statement-scope.ts';

/**
 * One statement on the screen. Each tab of the page is a function that draws into its `host`:
 *
 *   const load = tab.open(async ({ get }) => {
 *     statementDate(asOf, 'bsAsOf');
 *     const statement = readSheet(await get(`/ledger/balance-sheet?as_of=${asOf}`));
 *     showStatement(tab.host, sheetMarkup(statement));
 *     tab.report(statement);
 *   });
 *   await load();
 *
 * `load` never fails: the reason stands in the place of the figures.
 */
export interface StatementTab {
  readonly page: Page;
  readonly host: HTMLElement;
  /** What the address asks for. */
  readonly params: URLSearchParams;
  /** Says what is read whenever this is called, or a change in the books makes what is shown old. */
  open(read: Loader): () => Promise<void>;
  /** What can be exported and printed now; nothing while a statement is read. */
  report(shown: Report): void;
}

export interface Report {
  readonly data: Fields | readonly Fields[];
  /** The days in a file's name. */
  readonly range?: string;
}

export interface StatementRequest {
  /** False once something else was asked. */
  active(): boolean;
  /** The same is read again, because the books have changed. */
  readonly isRenewal?: boolean;
  /** Fails once something else was asked, and then nobody hears of it. */
  get(path: string): Promise<unknown>;
}

type Loader = (request: StatementRequest) => Promise<void>;

export interface Statement {
  load(): Promise<void>;
  /**
   * The books have changed: what is shown is read once more, however often this is called. An answer on its way is still shown
   * first: in a busy shop the next sale is always faster than a slow line.
   */
  renew(): void;
}

const NOTE_AFTER_MS = 150;
const SCOPE_ERROR = 'ledgerScopeError';

export function ownStatement(page: Page, host: HTMLElement, draw: Loader): Statement {
  // The fields above the statement are there before its header.
  addStyle(look);
  let newest = {};
  let isReading = false;
  let isOutdated = false;
  const isOwn = () => host.isConnected && page.active();

  async function read(isRenewal: boolean): Promise<void> {
    isOutdated = false;
    if (!isOwn()) return;
    const token = {};
    newest = token;
    isReading = true;
    const active = () => newest === token && isOwn();
    clearScopeErrors(host);
    host.ariaBusy = 'true';
    const stopNote = browserPlatform().timers.after(NOTE_AFTER_MS, () => active() && noteLoading(host));
    try {
      await draw({
        active,
        isRenewal,
        async get(path) {
          const answer = await page.get(path);
          if (!active()) throw new Error('Another report was asked for.');
          return answer;
        },
      });
      if (active()) host.querySelector('[data-statement-loading]')?.remove();
    } catch (error) {
      if (active() && !isOutdated) statementFailure(host, error, load);
    } finally {
      stopNote();
      if (newest === token) {
        host.ariaBusy = null;
        isReading = false;
        if (isOutdated) void read(true);
      }
    }
  }
  const load = () => read(false);

  return {
    load,
    renew() {
      if (isOutdated) return;
      isOutdated = true;
      // One change is often told in several ways.
      queueMicrotask(() => isOutdated && !isReading && void read(true));
    },
  };
}

/**
 * Shows a statement in the place of the one before. Of that only the fields stay by which it was chosen: somebody may still be
 * typing in them.
 */
export function showStatement(host: HTMLElement, markup: string): void {
  const next = element('div', {});
  next.innerHTML = markup;
  const [header, nextHeader] = [host, next].map((place) => place.querySelector<HTMLElement>('.stmt-head'));
  const controls = header?.querySelector('[data-statement-controls]');
  keepingFocus(host, () => {
    if (!header || !nextHeader || !controls) {
      host.replaceChildren(...next.childNodes);
      return;
    }
    const parts = [...nextHeader.children];
    const at = parts.findIndex((part) => part.matches('[data-statement-controls]'));
    for (const old of [...header.children]) if (old !== controls) old.remove();
    controls.before(...parts.slice(0, at));
    controls.after(...parts.slice(at + 1));
    nextHeader.remove();
    for (const old of [...host.childNodes]) if (old !== header) old.remove();
    host.append(...next.childNodes);
  });
  pinStatementEdges(host);
}

function noteLoading(host: HTMLElement): void {
  if (!host.querySelector('.stmt-head')) return;
  host.querySelector('[data-statement-loading]')?.remove();
  const text = host.querySelector('.num')
    ? 'Loading. The figures below are the ones from before.'
    : 'Loading the selected report.';
  const marks = {
    class: 'note',
    role: 'status',
    'data-statement-loading': '',
    'data-screen-only': '',
    'data-i18n': text,
  };
  host.prepend(element('p', marks, say(text)));
}

/** The reason takes the place of the figures. Which report it is, and the fields to choose another, stay. */
export function statementFailure(host: HTMLElement, error: unknown, retry: () => unknown): void {
  const { activeElement: focused } = document;
  const header = host.querySelector<HTMLElement>('.stmt-head');
  for (const status of header?.querySelectorAll('.chip:not(button)') ?? []) status.remove();
  const panel = element('div', {});
  host.replaceChildren(...(header ? [header] : []), panel);
  if (error instanceof ScopeError) showScopeError(host, panel, error);
  else renderReportFailure(panel, error, retry);
  if (focused instanceof HTMLElement && host.contains(focused)) focused.focus({ preventScroll: true });
}

function showScopeError(host: HTMLElement, panel: HTMLElement, { message, fieldIds }: ScopeError): void {
  const text = (tag: 'h2' | 'p', words: string) => element(tag, { 'data-i18n': words }, say(words));
  panel.className = 'report-error';
  panel.id = SCOPE_ERROR;
  panel.role = 'alert';
  panel.dataset.reportState = 'invalid-scope';
  panel.append(
    text('h2', 'Check report dates'),
    text('p', message),
    text('p', 'No report figures are shown until the dates are corrected.'),
  );
  for (const id of fieldIds) {
    const field = host.querySelector(`#${id}`);
    if (!field) continue;
    field.ariaInvalid = 'true';
    field.setAttribute('data-report-date-error', '');
    field.setAttribute('aria-describedby', [field.getAttribute('aria-describedby'), SCOPE_ERROR].join(' ').trim());
  }
}

export function clearScopeErrors(host: HTMLElement): void {
  for (const field of host.querySelectorAll('[data-report-date-error]')) {
    field.ariaInvalid = null;
    field.removeAttribute('data-report-date-error');
    const others = (field.getAttribute('aria-describedby') ?? '').split(' ').filter((id) => id !== SCOPE_ERROR);
    if (others.some(Boolean)) field.setAttribute('aria-describedby', others.join(' '));
    else field.removeAttribute('aria-describedby');
  }
}

export const loadingMarkup = () => ui.skeleton(8);
