import { listen, type PageTargets } from '../../shared/events.ts';

/**
 * Calls `redraw` whenever a screen must compose its texts again: after the language was switched, and once more when its
 * words have arrived. They may still be on their way now, too. Returns what ends that.
 */
export function onLanguageChange(page: PageTargets, redraw: () => void): () => void {
  const ended = new AbortController();

  async function redrawWithWords(): Promise<void> {
    const i18n = globalThis.ZarlenI18n;
    const spoken = i18n?.language();
    if (!i18n || !spoken || i18n.isPackLoaded(spoken)) return;
    const arrived = await i18n.loadPack(spoken);
    if (arrived && !ended.signal.aborted && i18n.language() === spoken) redraw();
  }

  void redrawWithWords();
  const change = () => {
    redraw();
    void redrawWithWords();
  };
  listen(page, 'zarlen:language-change', change, ended);
  return () => ended.abort();
}
