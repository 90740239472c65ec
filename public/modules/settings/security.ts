/*
 * Puts the form for a person's own password on a card and lets the shared service handle it
 * through the page's post.
 */
import { part } from '../../core/part.ts';
import { passwordForm, servePassword } from '../../services/session/own-password.ts';
import type { SettingsCard } from './card.ts';

export const securityCard: SettingsCard = {
  title: 'Security & User Credentials',
  isForAll: true,
  open: ({ page }) => ({
    markup: passwordForm(),
    serve: (card) => servePassword(page, part<HTMLFormElement>(card, 'form'), page.post),
  }),
};
