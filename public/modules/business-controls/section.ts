import type { Page } from '../../components/page.ts';
import { unavailable } from '../../components/register.ts';
import type { Phrase } from '../../core/phrases.ts';
import { reasonOf } from '../../shared/reason-of.ts';

/** One part of the page. */
export interface Section {
  load(): Promise<void>;
  /** Does what the person asked for and says what came of it. The server's state is read again in either case. */
  change(work: () => Promise<unknown>, done: Phrase): Promise<void>;
}

/** A part that reads what it shows. Why it can't be read stands in its place. */
export function openSection(page: Page, host: HTMLElement, failed: string, draw: () => Promise<string>): Section {
  let newest = 0;
  async function load(): Promise<void> {
    newest += 1;
    const own = newest;
    const isWanted = () => own === newest && page.active();
    try {
      const markup = await draw();
      if (isWanted()) host.innerHTML = markup;
      delete host.dataset.readingFailed;
    } catch (error) {
      if (!isWanted()) return;
      unavailable('alert', failed)(host, error, load);
      host.dataset.readingFailed = '';
    }
  }
  return {
    load,
    async change(work, done) {
      try {
        await work();
        page.toast(done);
      } catch (error) {
        page.toast(reasonOf(error, 'That could not be done'), 'error');
      }
      await load();
    },
  };
}
