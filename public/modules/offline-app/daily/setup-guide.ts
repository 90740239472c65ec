/*
 * Draws the owner's checklist for starting the books and tells Home whether, and where, to show a
 * tile that leads to it. The steps are worked out anew at each use from the modules and the books,
 * so a step is done as soon as its data is there. What was put aside is kept as one of the
 * person's own choices, marked with the business it belongs to. `findOpen` combines both, and also
 * stores its last sure answer on the device for times when the books aren't complete.
 */
import { anyPlace, fromServer } from '../../../components/page.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText } from '../../../core/phrases.ts';
import { write } from '../../../core/write-list.ts';
import { lacksDocuments } from '../../../shared/device-book.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { owns } from '../../../shared/roles.ts';
import { businessKey, businessKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import { hasMoneyOpening } from './home-figures.ts';
import { noteMarkup } from './party-markup.ts';

/** From empty books to the first sale: where each step is taken. The books themselves say which are done. */
export interface SetupGuideFunctions {
  renderDailySetup(): void;
  /**
   * As long as some step is neither done nor put aside, the owner's home leads here. What turns out only while somebody has the
   * other buttons before them comes behind those.
   */
  setupPlace(): 'usual' | 'last' | undefined;
}

declare module '../context.ts' {
  interface ShellFunctions extends SetupGuideFunctions {}
}

/**
 * Without an action the second entry is a page to go to. With one it is the value handed to that
 * action, which may be empty.
 */
type Way = readonly [label: string, page: string, action?: string];

interface Step {
  readonly key: string;
  readonly title: string;
  readonly note: string;
  /**
   * An entry is `false` where the person may not do it; `stepMarkup` skips it.
   */
  readonly ways: readonly (Way | false)[];
  readonly isDone: () => boolean;
}

export function installSetupGuide(shell: Shell): SetupGuideFunctions {
  const { $, D, DAILY_ACTIONS_STATE: ACTIONS, dailyButton, merchantHasModule, dailyMayCreate } = shell;
  const { local } = shell.platform.storage;

  /** Only a book that has many documents still lacks some. */
  const hasSold = () => lacksDocuments(D) || D.invoices.length > 0;

  // A function and not a list, because modules, rights and books can change while the app is open.
  // Steps that don't fit the business come out as `false`, and `steps` removes them.
  const offered = (): readonly (Step | false)[] => [
    {
      key: 'business',
      title: 'Your business',
      note: 'Its kind, its taxes and its year. Logo and contact details are optional.',
      ways: [
        ['Business settings', 'systemsettings'],
        ['Capabilities', 'capabilities'],
      ],
      // Everybody was asked for this at the sign-up.
      isDone: () => true,
    },
    {
      key: 'money',
      title: 'Money in the drawer and at the bank',
      note: 'Count it once. From then on your books know what lies there.',
      ways: [['What do you have today?', '', 'money-openings']],
      isDone: () => hasMoneyOpening(shell),
    },
    merchantHasModule('inventory') && {
      key: 'goods',
      title: 'Goods on the shelf',
      note: 'Enter each thing with how many of it there are, or bring in a list that you have.',
      ways: [
        ['Add an item', 'item', 'form'],
        ['Bring in a list', 'goodslist'],
      ],
      // What the till sold by its name alone lies on no shelf yet.
      isDone: () => D.items.some(({ so, s, neg }) => (neg ? Number(s) > 0 : so || Number(s))),
    },
    !merchantHasModule('inventory') &&
      merchantHasModule('services') && {
        key: 'services',
        title: 'What you do for customers',
        note: 'Enter each service with its price.',
        ways: [['Services', 'services']],
        isDone: hasSold,
      },
    {
      key: 'people',
      title: 'Who owes you, and whom you owe',
      note: 'Enter each with what is owed today.',
      ways: [
        ['Customers', 'customers', 'kind'],
        ['Suppliers', 'suppliers', 'kind'],
      ],
      isDone: () => D.customers.length + D.suppliers.length > 0,
    },
    {
      key: 'sale',
      title: 'Your first sale',
      note: 'Sell something, and see on Home how the day goes.',
      ways: [dailyMayCreate('sale') && ['New sale', merchantHasModule('pos') ? 'pos' : 'salesnew']],
      isDone: hasSold,
    },
  ];
  const steps = () => offered().filter((step) => step !== false);

  // What somebody doesn't need is put aside, on all their devices

  const business = () => globalThis.ZarlenTenantSession?.context()?.tenantId ?? '';
  // All entries share one text, parted by spaces, so neither a business id nor a step key may
  // contain one. Splitting an empty text gives one empty entry, which the filter removes.
  const aside = () => (shell.ownChoice('setup_aside') ?? '').split(' ').filter(Boolean);
  // With the business in the entry, as in `b1/goods`, putting a step aside in one business leaves
  // it open in the others.
  const isAside = ({ key }: Pick<Step, 'key'>) => aside().includes(`${business()}/${key}`);

  // Starts from the entries that are there, those of other businesses included, since the whole
  // text is written back. The set keeps a step that is put aside twice from being listed twice.
  // The choice is stored before it is exchanged and before the page is drawn from it.
  function putAside(keys: readonly string[]): void {
    const all = new Set([...aside(), ...keys.map((key) => `${business()}/${key}`)]);
    shell.chooseOwn('setup_aside', [...all].join(' '));
    shell.exchangeOwnChoices();
    renderDailySetup();
  }

  function stepMarkup(step: Step): string {
    const { key, title, note, ways } = step;
    const isDone = step.isDone();
    const buttons = ways.flatMap((way) => {
      // Only a plain `false` from `hasScreen` hides a way, so an unknown answer leaves the button
      // there. Ways with an action of their own aren't checked against the screens.
      if (!way || (!way[2] && shell.callIfThere('hasScreen', way[1]) === false)) return [];
      const [label, value, action = 'go'] = way;
      return dailyButton(label, action, value).markup;
    });
    if (!isDone && !isAside(step)) buttons.push(dailyButton('Not needed', 'setup-aside', key).markup);
    // Done wins: a step that was put aside and later fulfilled shows Done. An open one gets no
    // mark, but the Not needed button above.
    const mark = isDone ? 'Done' : isAside(step) && 'Not needed';
    return html`<section class="card" data-step="${key}">
      <h2>${inMarkup(title)} ${mark ? safeHtml(html`<span class="pill">${isDone ? '✓\u00a0' : ''}${inMarkup(mark)}</span>`) : ''}</h2>
      <p>${key === 'business' ? ownText(aboutBusiness()) : inMarkup(note)}</p>
      <div class="daily-actions">${safeHtml(buttons.join(''))}</div>
    </section>`;
  }

  function aboutBusiness(): string {
    const { businessName = '', currency = '' } = globalThis.ZarlenTenantSession?.context() ?? {};
    return `${businessName} · ${currency}`;
  }

  function guideMarkup(): string {
    const { businessName = '', currency = '' } = globalThis.ZarlenTenantSession?.context() ?? {};
    if (!businessName || shell.dailyRole() !== 'owner') {
      return alertMarkup('Business setup is available to the signed-in owner.');
    }
    // A name made of spaces, or a currency that isn't three capital letters, stops the guide here:
    // PKR passes, Rs doesn't.
    if (!businessName.trim() || !/^[A-Z]{3}$/.test(currency)) {
      return alertMarkup('It isn’t known which business this is. Connect and sign in, then go on.');
    }
    // Only chooses the sentence at the top. Steps that are done or put aside are still drawn
    // below, with their mark.
    const left = steps().filter((step) => !step.isDone() && !isAside(step));
    return `<div class="daily-page">
      ${noteMarkup(left.length > 0 ? 'Tell your books what is there today. Each step takes a minute, in any order.' : 'Everything is set up.')}
      ${steps().map(stepMarkup).join('')}
      ${dailyButton('Continue to Home', 'go', 'dashboard').markup}
    </div>`;
  }

  /** Undefined as long as nobody knows. */
  function findOpen(): boolean | undefined {
    // Stored for each business, so that the answer for one isn't taken for another on the same
    // device.
    const key = businessKey(businessKeys.setupOpen, business());
    // A new device of a running business has its lists only on their way.
    if (shell.bookExtent() !== 'whole') return local.read(key) === '1' || undefined;
    // Only complete books can prove that a step is open. The answer is stored for the next time
    // they aren't; then a stored 1 gives true, and anything else undefined, never false.
    const isOpen = steps().some((step) => !isAside(step) && !step.isDone());
    if (isOpen) local.write(key, '1');
    else local.remove(key);
    return isOpen;
  }

  /** Where it stands during a visit of Home. Whether it does follows from what the device knows at each drawing. */
  let placed: { readonly visit: string; readonly place: 'usual' | 'last' } | undefined;

  const renderDailySetup = () => write($('#dailySetup'), guideMarkup());

  Object.assign(ACTIONS, {
    'setup-aside': (key) => putAside([key]),
    async 'money-openings'() {
      const { openMoneyOpenings } = await import('../../cashbook/money-openings-form.ts');
      // Runs when the form reports that it was saved. The step is put aside as well, so it no
      // longer counts as open even if the books show no opening.
      const saved = () => {
        // An empty drawer leaves nothing in the books that would tell.
        putAside(['money']);
        return shell.takeNews();
      };
      // A form that can't be opened, for instance because its data didn't come, is reported as a
      // toast.
      await openMoneyOpenings(anyPlace(fromServer()), saved).catch((error) => shell.toast(reasonOf(error)));
    },
  } satisfies DailyActions);

  return {
    renderDailySetup,
    // The place is fixed at the first drawing of a visit, so that the other tiles don't move under
    // a finger. If the books are still coming at first, the place becomes last and nothing is
    // shown; if a step then turns out to be open during that visit, the tile appears behind the
    // others. A new route revision, or another business, decides anew.
    setupPlace() {
      if (!owns(shell.dailyRole())) return undefined;
      const visit = [business(), shell.callIfThere('routeRevision')].join(' ');
      const isOpen = findOpen();
      if (placed?.visit !== visit) placed = { visit, place: isOpen ? 'usual' : 'last' };
      return isOpen ? placed.place : undefined;
    },
  };
}

const alertMarkup = (text: string) => html`<p class="note" role="alert">${inMarkup(text)}</p>`;
