import { element } from '../../core/element.ts';
import { personsPlace } from '../../core/persons-place.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { UKGround } from './workspace-ground.ts';

/** The person compares the latest record, and goes on from its revision with what they have typed. */
export interface UKComparison {
  latest(): Promise<{
    readonly revision: number;
    show(parent: HTMLElement): unknown;
    /** Makes it the revision of the next save. */
    use(): unknown;
  }>;
}

/** What the form shows has changed too, so it is drawn again. */
export interface UKAnew {
  readonly label: string;
  draw(): unknown;
}

/** Forms that were drawn from a record which somebody else has changed. */
export interface StaleForms {
  /** Nothing may be sent from the form before the latest record was compared. */
  mustCompare(form: HTMLFormElement): boolean;
  /** Puts a button into the form with which the person goes on from the latest record. */
  offer(form: HTMLFormElement, stale: UKComparison | UKAnew): void;
}

/** `isBusy`: something is being sent or read, and the buttons do nothing. */
export function watchStaleForms({ words, active, say, button }: UKGround, isBusy: () => boolean): StaleForms {
  const outdated = new WeakSet<HTMLFormElement>();

  async function compare(form: HTMLFormElement, { latest }: UKComparison, opener: HTMLButtonElement): Promise<void> {
    const isOpen = () => active() && form.isConnected;
    if (isBusy() || opener.disabled || !isOpen()) return;
    const place = personsPlace();
    opener.disabled = true;
    try {
      const { revision, show, use } = await latest();
      if (!isOpen()) return;
      const view = element('section', { class: 'uk-comparison' }, element('h4', {}, words.comparison));
      await show(view);
      const take = button(`Use reviewed revision ${revision}`, () => {
        if (!isOpen()) return;
        outdated.delete(form);
        use();
        view.remove();
        opener.remove();
        say(words.compared(revision));
      });
      view.append(take);
      form.querySelector('.uk-comparison')?.remove();
      form.prepend(view);
      place.leadTo(take);
    } catch (error) {
      if (isOpen()) say(words.notCompared, reasonOf(error));
    } finally {
      opener.disabled = false;
    }
  }

  return {
    mustCompare: (form) => outdated.has(form),
    offer(form, stale) {
      form.querySelector('[data-uk-stale]')?.remove();
      const isComparison = 'latest' in stale;
      if (isComparison) outdated.add(form);
      const opener: HTMLButtonElement = isComparison
        ? button(words.compare, () => compare(form, stale, opener))
        : button(stale.label, () => active() && !isBusy() && stale.draw());
      opener.dataset.ukStale = '';
      form.append(opener);
    },
  };
}
