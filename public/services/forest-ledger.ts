import type { Platform } from '../platform/platform.ts';
import { publish } from '../shared/publish.ts';
import { followKeyboard } from './frame/forest-ledger-keyboard.ts';
import { createMobileMotion } from './frame/forest-ledger-motion.ts';
import { whenParsed } from './frame/forest-ledger-page.ts';
import { addFigureIcons, equipConnectionChip } from './frame/forest-ledger-touches.ts';

/** Refines the shell: motion on phones, room for the on-screen keyboard, icons on the figures of the dashboard. */
export const installForestLedger = (platform: Platform) => whenParsed(() => refineShell(platform));

function refineShell(platform: Platform): void {
  const root = document.getElementById('zarlenRoot');
  if (!root || root.dataset.forestLedger) return;
  root.dataset.forestLedger = 'true';
  publish('ZarlenMobileMotion', createMobileMotion(platform, root));
  addFigureIcons(root);
  equipConnectionChip(root);
  followKeyboard(platform, root);
}
