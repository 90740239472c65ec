/*
 * Builds the page of report cards and writes their number into the menus. Both start from
 * `cards()`, which looks at the kind of business and its modules on every call, so count and page
 * follow the same rule; the board pack is an extra that isn't counted. `bookNote` makes the notice
 * the page shows while figures are missing, and it is shared through the shell.
 */
import { icons } from '../../../core/icons.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { writeList, writeText } from '../../../core/write-list.ts';
import { REPORT_CARDS, type ReportCard, type ReportKey } from '../../../services/reports/report-cards.ts';
import { isBookOpening } from '../../../shared/device-book.ts';
import { leads } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';

/** All reports that the business may want, whether their figures can be read yet or not. */
export interface ReportHubFunctions {
  buildHub(): void;
  /** In the menus. */
  countReports(): void;
  /** Why there are no figures on this page, with a way to try again. */
  bookNote(lead: string, reason: string): string;
}

declare module '../context.ts' {
  interface ShellFunctions extends ReportHubFunctions {}
}

/**
 * Typed by the cards' own icon keys, so a new key without an entry here fails the type check. The
 * values go into the page as markup, unescaped.
 */
const ICONS: Readonly<Record<ReportCard['i'], string>> = {
  coa: icons.book,
  tb: icons.scale,
  pl: icons.chart,
  bs: icons.dashboard,
  cf: icons.swap,
  age: icons.history,
  led: icons.file,
  sale: icons.receipt,
  stk: icons.box,
  tax: icons.tag,
  fa: icons.archive,
  pr: icons.users,
  star: icons.star,
};

export function installReportHub(shell: Shell): ReportHubFunctions {
  const { $, S } = shell;

  /** A restaurant or a workshop is a service that keeps stock, too. */
  const cards = () => {
    const keepsStock = S.biz !== 'service' || shell.merchantHasModule('inventory');
    // A card with both marks must pass both tests. A 'service' with the inventory module gets the
    // `inv` cards but no `mfg` ones; without that module it gets neither.
    return REPORT_CARDS.filter(({ inv, mfg }) => (!inv || keepsStock) && (!mfg || S.biz === 'manufacturing'));
  };

  const cardMarkup = ({ k, n, d, i }: ReportCard) =>
    html`<button type="button" class="rcard" data-rep="${k satisfies ReportKey}">
      ${safeHtml(ICONS[i] ?? '')}<b>${inMarkup(n)}</b><small>${inMarkup(d)}</small></button>`;

  const boardPack = () =>
    html`<button type="button" class="rcard" data-go="boardpack">${safeHtml(icons.chart)}<b>${inMarkup('Board pack')}</b>
      <small>${inMarkup('A month for the board: seven pages, shared as one PDF in English or Urdu')}</small></button>`;

  function note(): string {
    // Without a boot record the state is undefined, which counts as not ready yet and not as
    // failed.
    const { state } = globalThis.__ZARLEN_CANONICAL_BOOT__ ?? {};
    const lead = state === 'failed' ? 'Your books can’t be opened' : 'Figures are not ready on this device yet';
    return shell.bookNote(lead, 'Waiting for your books.');
  }

  return {
    buildHub() {
      const shown = cards();
      // Taken from the cards that are left, so no heading stands over an empty group. A set keeps
      // the first appearance: cards of groups A, B, A give A with two cards, then B.
      const groups = new Set(shown.map(({ g }) => g));
      // The order here is the order on the page: board pack for those who lead, then the note,
      // then the groups.
      writeList($('#repHub'), [
        ...(leads(shell.dailyRole()) ? [boardPack()] : []),
        // While they open, the note would come and go above what somebody taps.
        ...(shell.canonicalFiguresReady() || isBookOpening() ? [] : [note()]),
        ...[...groups].map((group) => {
          const own = shown.filter(({ g }) => g === group).map(cardMarkup);
          return html`<section><div class="sec"><h2>${inMarkup(group)}</h2></div>
            <div class="rgrid">${safeHtml(own.join(''))}</div></section>`;
        }),
      ]);
    },

    countReports() {
      for (const id of ['repCount', 'rRepN']) writeText($(`#${id}`), String(cards().length));
    },

    // The boot record's own reason goes before the caller's, which stands in when that one is
    // missing or empty.
    bookNote: (lead, reason) =>
      html`<div class="note" role="status"><b>${inMarkup(lead)}</b>
        <p>${inMarkup(globalThis.__ZARLEN_CANONICAL_BOOT__?.reason || reason)}
          ${inMarkup('Sign in and sync, or try again.')}</p>
        <button type="button" class="btn" data-retry-book>${inMarkup('Retry initialization')}</button></div>`,
  };
}
