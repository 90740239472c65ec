/*
 * Fills `#dailyMore` with buttons to pages and actions, and with selects for language and layout.
 * `GROUPS` is a fixed table that `renderDailyMore` filters anew at each draw by role, rights,
 * modules and what is installed, so a change in these shows with the next draw. When `phoneSimple`
 * says so, the parts from `simpleMoreParts` stand in place of all this. The language select
 * belongs to the parts, so its options can be filled only after they are written. One listener on
 * the container handles both selects.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, say } from '../../../core/phrases.ts';
import { writeList } from '../../../core/write-list.ts';
import { chooseInterface } from '../../../services/frame/shell-workspace/interface-choice.ts';
import { languageChoices } from '../../../services/i18n/language-choices.ts';
import { helpLink } from '../../../services/settings/help-link.ts';
import { card, choice, section } from '../../../services/shell-assets/parts.ts';
import type { InterfaceModeName } from '../../../shared/interface-mode.ts';
import { administers, keepsBooks, owns } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';
import { simpleMoreParts } from './simple-more.ts';

/** The last tab of a phone: what the other four don't lead to. */
export interface MoreScreenFunctions {
  renderDailyMore(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends MoreScreenFunctions {}
}

type ByRole = (role: string) => boolean;

/**
 * Every condition that is given must hold; one that is left out restricts nothing.
 */
interface Way {
  readonly label: string;
  /** The page that it opens, or what the action takes. */
  readonly value: string;
  /**
   * Without it the button gets the action `go`, with `value` as the page.
   */
  readonly action?: string;
  /** Shown to whoever may create such a record. */
  readonly creates?: string;
  readonly module?: string;
  readonly for?: ByRole;
}

/**
 * Asked at each draw, not once at start. If the developer tools are absent, the comparison with
 * `true` fails and the way stays hidden.
 */
const develops: ByRole = (role) => administers(role) && globalThis.ZarlenDeveloperTools?.enabled() === true;

/**
 * Groups and ways appear in this order. A `for` on the group hides all of it, one on a way hides
 * just that button.
 */
const GROUPS: readonly { readonly title?: string; readonly for?: ByRole; readonly ways: readonly Way[] }[] = [
  {
    ways: [
      { label: 'Money in', action: 'money', value: 'in', creates: 'rcpt' },
      { label: 'Money out', action: 'money', value: 'out', creates: 'pay' },
      { label: 'Action centre', value: 'actions' },
      { label: 'Collections', value: 'collections' },
      { label: 'Supplier payments', value: 'payables' },
      { label: 'Stock', value: 'stock', module: 'inventory' },
      { label: 'Purchases', value: 'purchases', module: 'purchasing' },
      { label: 'Expenses', value: 'expenses' },
    ],
  },
  {
    title: 'Accounting',
    for: keepsBooks,
    ways: [
      { label: 'Cash & bank', value: 'cashbook' },
      { label: 'Journal entries', value: 'journal' },
      { label: 'Reconciliation', value: 'recon' },
      { label: 'Reports', value: 'reports' },
    ],
  },
  {
    title: 'Business',
    ways: [
      { label: 'Settings', value: 'settings' },
      { label: 'Integrations', value: 'integrations', for: develops },
      { label: 'Business setup', value: 'setup', for: owns },
      { label: 'Capabilities', value: 'capabilities', for: owns },
      { label: 'Sync & backup', value: 'sync' },
      { label: 'Lock app', action: 'lock-app', value: '' },
    ],
  },
];

export function installMoreScreen(shell: Shell): MoreScreenFunctions {
  const { $, DAILY_ACTIONS_STATE: ACTIONS, callIfThere } = shell;

  function isOffered(way: Way, role: string): boolean {
    // A way with an action needs that action in `ACTIONS`; its `value` is no page then. A page is
    // hidden only by a plain `false` from `hasScreen`, so any other answer leaves it on offer.
    const isThere = way.action ? way.action in ACTIONS : callIfThere('hasScreen', way.value) !== false;
    return (
      isThere &&
      (!way.creates || shell.dailyMayCreate(way.creates)) &&
      (!way.module || shell.merchantHasModule(way.module)) &&
      way.for?.(role) !== false
    );
  }

  function groupMarkup({ title, for: isFor, ways }: (typeof GROUPS)[number], role: string): readonly string[] {
    const offered = isFor?.(role) === false ? [] : ways.filter((way) => isOffered(way, role));
    // Returning nothing also drops the heading: a role that `keepsBooks` rejects sees no
    // "Accounting" title over an empty space.
    if (offered.length === 0) return [];
    const buttons = offered.map(({ label, action = 'go', value }) => shell.dailyButton(label, action, value).markup);
    // The first group has no title and yields an empty string, which `filter(Boolean)` removes
    // before the parts are written.
    return [title ? section(title) : '', `<div class="daily-actions">${buttons.join('')}</div>`];
  }

  function renderDailyMore(): void {
    const role = shell.dailyRole();
    // Without the book lock this is false, and the note speaks of setting a PIN.
    const hasPin = globalThis.ZarlenBookLock?.status().mode === 'pin';
    const lock = hasPin
      ? 'Locking saves the books and asks for the PIN to open them again.'
      : 'Set a PIN to lock the books on this device.';
    const groups = GROUPS.flatMap((group) => groupMarkup(group, role));
    const parts = shell.callIfThere('phoneSimple')
      ? simpleMoreParts(shell)
      : [card(choicesMarkup()), ...groups, html`<p class="daily-note">${inMarkup(lock)}</p>`, helpLink('btn')];
    writeList($('#dailyMore'), parts.filter(Boolean));
    const i18n = globalThis.ZarlenI18n;
    const language = $<HTMLSelectElement>('#dailyLanguage');
    // The parts just written need not contain a language select; then there is nothing to fill.
    if (!i18n || !language) return;
    writeList(
      language,
      languageChoices(i18n).map(({ outerHTML }) => outerHTML),
    );
    // Must follow the options: a select can't take a value for which it has no option yet.
    language.value = i18n.language();
  }

  // Added once to the container, so it outlives the redrawing of what is inside. Any select other
  // than `dailyLanguage` is taken as the choice of layout, so a further select here needs its own
  // branch.
  $('#dailyMore')?.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLSelectElement)) return;
    shell.tap();
    if (target.id === 'dailyLanguage') globalThis.ZarlenI18n?.setLanguage(target.value);
    else chooseInterface(target.value as InterfaceModeName);
  });

  return { renderDailyMore };
}

function choicesMarkup(): string {
  const mode = globalThis.ZarlenInterfaceMode;
  // The single option holds the place until `renderDailyMore` writes the real choices.
  const language = choice('dailyLanguage', 'Language', '<option value="en">English</option>');
  // The layout is offered on phones only; elsewhere, or without the interface service, the
  // language stands alone.
  if (!mode?.isPhone()) return language;
  const options = LAYOUTS.map(([name, label]) => {
    const isChosen = safeHtml(name === mode.effective() ? 'selected' : '');
    return html`<option value="${name}" data-i18n="${label}" ${isChosen}>${say(label)}</option>`;
  });
  const note = inMarkup('Changes the layout only. Your books and permissions stay the same.');
  return `${language}${choice('dailyInterface', 'Interface', options.join(''))}
    ${html`<p class="daily-note">${note}</p>`}`;
}

/**
 * The first of each pair is compared with `mode.effective()` and handed to `chooseInterface`, so
 * it must be a valid mode name; the second is the label.
 */
const LAYOUTS = [
  ['simple', 'Simple'],
  ['professional', 'Professional'],
] as const;
