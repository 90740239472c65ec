import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText } from '../../../core/phrases.ts';
import { write } from '../../../core/write-list.ts';
import { readyBook } from '../../../services/book/whole-book.ts';
import { owns } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';
import { noteMarkup } from './party-markup.ts';

/** From empty books to the first sale: where each step is taken. Nothing is stored, and none is ever ticked off. */
export interface SetupGuideFunctions {
  renderDailySetup(): void;
  /** The owner has entered nothing yet, so the home leads here. */
  isUnbegun(): boolean;
}

declare module '../context.ts' {
  interface ShellFunctions extends SetupGuideFunctions {}
}

type Way = readonly [label: string, page: string, action?: string];

export function installSetupGuide(shell: Shell): SetupGuideFunctions {
  const { $, dailyButton, merchantHasModule, dailyMayCreate } = shell;

  function stepMarkup(title: string, note: string, ways: readonly (Way | false)[], about = ''): string {
    const buttons = ways.flatMap((way) => {
      if (!way || (!way[2] && shell.callIfThere('hasScreen', way[1]) === false)) return [];
      const [label, value, action = 'go'] = way;
      return dailyButton(label, action, value).markup;
    });
    return html`<section class="card">
      <h2>${inMarkup(title)}</h2>
      ${safeHtml(about && html`<p><b>${ownText(about)}</b></p>`)}
      <p>${inMarkup(note)}</p>
      <div class="daily-actions">${safeHtml(buttons.join(''))}</div>
    </section>`;
  }

  function guideMarkup(): string {
    const { businessName = '', currency = '' } = globalThis.ZarlenTenantSession?.context() ?? {};
    if (!businessName || shell.dailyRole() !== 'owner') {
      return alertMarkup('Business setup is available to the signed-in owner.');
    }
    if (!businessName.trim() || !/^[A-Z]{3}$/.test(currency)) {
      return alertMarkup('Business identity is unavailable. Reconnect and sign in before continuing setup.');
    }
    const steps = [
      stepMarkup(
        '1. Review your business',
        'Review business type, tax status and fiscal dates. Logo and contact details are optional.',
        [
          ['Settings', 'settings'],
          ['Business settings', 'systemsettings'],
          ['Capabilities', 'capabilities'],
        ],
        `${businessName} · ${currency}`,
      ),
      stepMarkup(
        '2. Record genuine opening balances',
        'Enter the cash, bank, stock and party balances you actually start with, using their opening dates. Review opening equity after all opening entries are posted.',
        [
          ['Cash & bank', 'cashregisters'],
          ['Opening balance controls', 'controls'],
        ],
      ),
      stepMarkup(
        '3. Add the records you use',
        'Add a real customer or supplier. Add items or services only when your business uses them.',
        [
          ['Customers', 'customers', 'kind'],
          ['Suppliers', 'suppliers', 'kind'],
          merchantHasModule('inventory') && ['Items', 'stock'],
          merchantHasModule('services') && ['Services', 'services'],
        ],
      ),
      stepMarkup(
        '4. Record your first transaction',
        'Review the party, date, currency, quantities, amounts and payment source before saving a real sale or purchase. Read the resulting statement and sync status afterwards.',
        [
          dailyMayCreate('sale') && ['New sale', merchantHasModule('pos') ? 'pos' : 'salesnew'],
          dailyMayCreate('purchase') && shell.moduleIsEnabled('purchasing') && ['New purchase', 'purchases'],
        ],
      ),
    ];
    return `<div class="daily-page">
      ${noteMarkup('Choose the steps your business needs. Optional steps can wait; no example transactions are added.')}
      ${steps.join('')}
      ${dailyButton('Continue to Home', 'go', 'dashboard').markup}
    </div>`;
  }

  return {
    renderDailySetup: () => write($('#dailySetup'), guideMarkup()),
    isUnbegun() {
      if (!owns(shell.dailyRole()) || !shell.bookIsEmpty()) return false;
      try {
        return !readyBook(shell.canonicalRead()).isPartial;
      } catch {
        // On a new device of a running business, the lists are only on their way.
        return false;
      }
    },
  };
}

const alertMarkup = (text: string) => html`<p class="note" role="alert">${inMarkup(text)}</p>`;
