import { definePage, fromServer } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { element } from '../core/element.ts';
import { say } from '../core/phrases.ts';
import { mountSettingsHub } from '../services/settings/settings-hub.ts';
import { backupCard } from './settings/backup.ts';
import type { SettingsCard } from './settings/card.ts';
import { openDesk } from './settings/desk.ts';
import { securityCard } from './settings/security.ts';

/** In the order of the page; within each section of the hub they keep it. */
const CARDS: readonly SettingsCard[] = [backupCard, securityCard];

/** What the owner settles for the whole business. What only one device does differently stands in the shell's own settings. */
export const settingsPage = definePage(async (page) => {
  const desk = await openDesk(page);
  const shown = await Promise.all(CARDS.map(async (card) => ({ card, ...(await card.open(desk)) })));

  page.root.innerHTML = pageHead({ title: 'Settings', about: 'Business profile, preferences, backup' });
  for (const { card, markup, serve } of shown) {
    const section = element('section', { class: 'card', ...(card.id && { id: card.id }) });
    section.innerHTML = markup;
    section.prepend(element('h3', { 'data-i18n': card.title }, say(card.title)));
    page.root.append(section);
    serve?.(section);
  }
  mountSettingsHub(page.root);
}, fromServer);
