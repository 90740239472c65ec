import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, type Phrase } from '../../../core/phrases.ts';
import { askBeforeImport } from './ask.ts';

/** A row that may stand for something that is there already. */
export interface Alike {
  /** What the row says, and where it is known also what is there. */
  readonly about: readonly (readonly string[])[];
  /** It is more likely something new. */
  readonly isNew?: boolean;
}

export interface AlikeQuestion {
  readonly title: string;
  readonly message: Phrase;
  /** The label of the box that ticks all of them. */
  readonly all: string;
}

/** Each term keeps its own direction: otherwise the parts of a phone number change places behind a name in Urdu. */
const termsOf = (about: Alike['about']) =>
  safeHtml(about.map((terms) => terms.map((term) => html`<bdi>${term}</bdi>`).join(' · ')).join(' = '));

/** Above this, nobody ticks them one by one. */
const MOST_TICKS = 200;
const PREVIEW = 5;

/** Asks which of these are new, and gives their places. Null when the person doesn't go on. */
export function askWhichAreNew(
  { title, message, all }: AlikeQuestion,
  found: readonly Alike[],
): Promise<ReadonlySet<number> | null> {
  const isTicked = found.length <= MOST_TICKS;
  const rows = isTicked
    ? found.map(
        ({ about, isNew }, at) =>
          html`<label class="check"><input type="checkbox" name="new" value="${at}" ${safeHtml(isNew ? 'checked' : '')}><span data-no-i18n>${termsOf(about)}</span></label>`,
      )
    : [
        html`<p class="hint">${inMarkup(['First {shown} of {count} rows', { shown: PREVIEW, count: found.length }])}</p>`,
        ...found.slice(0, PREVIEW).map(({ about }) => html`<p data-no-i18n>${termsOf(about)}</p>`),
      ];
  const ticksIn = (form: HTMLElement) => [...form.querySelectorAll<HTMLInputElement>('[name="new"]')];
  const masterIn = (form: HTMLElement) => form.querySelector<HTMLInputElement>('[name="all"]');
  return askBeforeImport(
    title,
    html`<p>${inMarkup(message)}</p>
      ${safeHtml(found.length > 1 ? html`<label class="check"><input type="checkbox" name="all"><b>${inMarkup(all)}</b></label>` : '')}
      ${safeHtml(rows.join(''))}`,
    (form) => {
      const [ticks, master] = [ticksIn(form), masterIn(form)];
      const isNew = (at: number) => (isTicked ? ticks[at]?.checked : master?.checked);
      return new Set(found.flatMap((_, at) => (isNew(at) ? [at] : [])));
    },
    (form) => {
      const master = masterIn(form);
      master?.addEventListener('change', () => {
        for (const tick of ticksIn(form)) tick.checked = master.checked;
      });
    },
  );
}
