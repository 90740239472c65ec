import type { Page } from '../../components/page.ts';
import type { Settings } from '../../core/state.ts';

/**
 * One card of the settings page, in a file of its own. `settings.ts` lists them in the order of the page:
 *
 *   export const counterCard: SettingsCard = {
 *     title: 'Counter',
 *     async open(desk) {
 *       const rules = await sectionRead(desk.page, '/counter/rules', readRules);
 *       return {
 *         markup: html`<form>…</form>`,
 *         serve: (card) => serveForm(desk.page, part(card, 'form'), (typed) => desk.save({ … })),
 *       };
 *     },
 *   };
 *
 * What a card saves has its line in `server/business/settings-fields.ts`.
 */
export interface SettingsCard {
  /** By its words and the id the card finds its section, see `settings-hub/groups.ts`. Without one it brings its own. */
  readonly title?: string;
  readonly id?: string;
  /** Everybody may use it. The others can be read, and only who manages the settings changes them. */
  readonly isForAll?: true;
  /**
   * Reads what the card shows. All cards read at the same time; one that fails fails the page. Undefined where the person's
   * role may see none of it: the page has no such card then.
   */
  open(desk: SettingsDesk): ShownCard | Promise<ShownCard | undefined>;
}

export interface ShownCard {
  /** What stands below the title. */
  readonly markup: string;
  /** Gets the card once all of them are on the page. */
  serve?(card: HTMLElement): void;
}

/** The settings of the business, as one opening of the page has them. */
export interface SettingsDesk {
  readonly page: Page;
  readonly mayChange: boolean;
  /** As the server has them now. */
  readonly now: () => Settings;
  /** One of them as text, empty while it has none. */
  readonly value: (name: string) => string;
  /** Changes these and leaves the others. What the server keeps then holds on every screen. */
  readonly save: (changes: Readonly<Record<string, string>>) => Promise<void>;
}
