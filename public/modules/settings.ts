/*
 * Builds the settings page from a list of cards. The desk is opened first, because every card is
 * opened with it; the cards then load side by side and are drawn in the order of the list. Each
 * section is filled, put on the page, given its behaviour and, for someone who may not change the
 * business, closed. The hub and the page's own action come last, when all the sections are there.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead, pageName } from '../components/page-head.ts';
import { element } from '../core/element.ts';
import { inMarkup, say } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { mountSettingsHub } from '../services/settings/settings-hub.ts';
import { shellOwnsPage } from '../services/staff/hosted-menu.ts';
import { loadSettingsCard } from '../services/taxes/settings-cards.ts';
import { screenLink } from './pos/page.ts';
import { backupCard } from './settings/backup.ts';
import { businessProfileCard } from './settings/business-profile.ts';
import type { SettingsCard } from './settings/card.ts';
import { currencyCard } from './settings/currency.ts';
import { databaseCard } from './settings/database.ts';
import { openDesk } from './settings/desk.ts';
import { devicesCard } from './settings/devices.ts';
import { diagnosticsCard } from './settings/diagnostics.ts';
import { ecoModeCard } from './settings/eco-mode.ts';
import { mainBankCard } from './settings/main-bank.ts';
import { permissionsCard } from './settings/permissions.ts';
import { readOnlyNote } from './settings/read-only.ts';
import { securityCard } from './settings/security.ts';
import { supportCard } from './settings/support.ts';
import { complianceCard, taxCard } from './settings/tax.ts';
import { voiceCommandsCard } from './settings/voice-commands.ts';

/** In the order of the page, which each section of the hub keeps. */
const CARDS: readonly SettingsCard[] = [
  businessProfileCard,
  currencyCard,
  mainBankCard,
  taxCard,
  backupCard,
  ecoModeCard,
  devicesCard,
  voiceCommandsCard,
  securityCard,
  permissionsCard,
  supportCard,
  ...(loadSettingsCard.compliance ? [complianceCard] : []),
  databaseCard,
  diagnosticsCard,
];

/** What is settled for the whole business, and what each person settles for themselves. */
export const settingsPage = definePage(async (page) => {
  const desk = await openDesk(page);
  // Promise.all keeps the order of the list, whichever card is ready first. One card that throws
  // stops the whole page, so a card that has nothing to show returns undefined instead.
  const opened = await Promise.all(CARDS.map(async (card) => ({ card, shown: await card.open(desk) })));

  // This replaces what the root held, so it comes before the sections are appended.
  page.root.innerHTML = headMarkup(desk.mayChange);
  for (const { card, shown } of opened) {
    if (!shown) continue;
    const { markup, serve } = shown;
    const section = element('section', { class: 'card', ...(card.id && { id: card.id }) });
    section.innerHTML = markup;
    // Added after the markup, which would otherwise overwrite it.
    if (card.title) section.prepend(element('h2', { 'data-i18n': card.title }, say(card.title)));
    page.root.append(section);
    // By now the section is filled and on the page, so a card can look up its own parts.
    serve?.(section);
    // Runs after serve, so that controls which serve drew are closed as well.
    if (!card.isForAll && !desk.mayChange) close(section);
  }
  mountSettingsHub(page.root);
  serveActions(page, page.root, { features: () => openFeatures(page) });
}, fromServer);

/** Inside the shell this is a screen of its own. */
async function openFeatures(page: Page): Promise<void> {
  // Loaded only when someone opens the features, not with the page.
  const { mountBusinessCapabilities } = await import('../services/rights/business-features.ts');
  const { el } = page.dialog().open(html`<section></section>
    <button type="button" class="btn btn--ghost" data-close>${inMarkup('Close')}</button>`);
  const host = el.querySelector('section');
  if (host) await mountBusinessCapabilities(host);
}

function headMarkup(mayChange: boolean): string {
  // Inside the shell the hub lists them all.
  const links = shellOwnsPage()
    ? []
    : [
        mayChange ? actionButton('features', 'Business features & role actions') : '',
        screenLink('/users', 'Staff accounts'),
        screenLink('/business-controls', 'Period, stock and counter controls'),
        screenLink('/integrations', 'Connections'),
      ];
  const head = pageHead({
    title: pageName('systemsettings'),
    about: 'Business profile, preferences, backup',
    buttons: screenLink('/conflicts', 'Sync Conflicts'),
  });
  // The toolbar is left out when there are no links, so no empty paragraph remains.
  return html`${safeHtml(head)}
    ${safeHtml(links.join('') && html`<p class="toolbar">${safeHtml(links.join(''))}</p>`)}
    ${safeHtml(mayChange ? '' : readOnlyNote())}`;
}

/** What changes nothing for the business stays usable. */
function close(card: HTMLElement): void {
  // A control counts as changing something when it sits in a form or carries the mark. A button
  // outside a form and without the mark stays enabled.
  const settings = 'form :is(input, select, textarea, button), [data-settings-field]';
  for (const control of card.querySelectorAll<HTMLInputElement>(settings)) control.disabled = true;
}
