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
  let drawn: string | undefined;
  async function load(): Promise<void> {
    newest += 1;
    const own = newest;
    const isWanted = () => own === newest && page.active();
    try {
      const markup = await draw();
      // Where nothing has changed, a button that was pressed meanwhile stays, and so does what somebody has chosen.
      if (isWanted() && markup !== drawn) {
        host.innerHTML = markup;
        drawn = markup;
      }
      delete host.dataset.readingFailed;
    } catch (error) {
      if (!isWanted()) return;
      drawn = undefined;
      unavailable('alert', failed)(host, error, load);
      host.dataset.readingFailed = '';
    }
  }
  return {
    load,
    async change(work, done) {
      try {
        await work();
      } catch (error) {
        page.toast(reasonOf(error, 'That could not be done'), 'error');
        // Whoever tries again at once needn't wait for it.
        void load();
        return;
      }
      page.toast(done);
      await load();
    },
  };
}
