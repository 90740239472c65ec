/*
 * Reads the categories of goods and runs a small dialog in which they are added, renamed and
 * deleted. The form at the top adds; each listed row is a form of its own, and the id it carries
 * tells the shared submit handler to rename instead. Additions, renames and deletions go through
 * one function that locks the controls, sends, reads the list again and redraws it. The caller
 * hears of changes once, when the dialog closes, and only if a change went through.
 */
import { rowAction, serveActions } from '../../components/actions.ts';
import type { Page, Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { personsPlace } from '../../core/persons-place.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html, icons, safeHtml, ui } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { unlessOff } from '../../services/api/unless-off.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { validators } from '../../services/response-validators.ts';
import { codeOf, reasonOf } from '../../shared/reason-of.ts';

/** The groups that goods stand in; nothing where the business has none. */
export async function readCategories(place: Pick<Place, 'get'>): Promise<Fields[] | undefined> {
  // An undefined answer is passed on as it is, so that a caller can tell it from an empty list.
  // Anything else has to pass the array check first.
  const answer = await unlessOff(place.get('/categories'));
  return answer === undefined ? undefined : validators.array(answer, 'GET /categories').map(fieldsOf);
}

/** Keeps the groups that goods stand in. `changed` is called at the end, when there is anything new. */
export async function categoriesModal(page: Page, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const read = async () => validators.array(await dialog.get('/categories'), 'Categories').map(fieldsOf);
  // Read before the dialog is opened: if this fails, the promise rejects and no empty dialog is
  // left standing.
  const categories = await read();
  let isChanged = false;
  // The flag is looked at on closing, so three changes give one call and none gives no call.
  const { el } = dialog.open(MARKUP, { small: true, onClose: () => void (isChanged && changed()) });
  const controls = part<HTMLFieldSetElement>(el, 'fieldset');
  const list = part(el, '[data-list]');
  const draw = (rows: readonly Fields[]) => {
    list.innerHTML = rows.map(rowMarkup).join('') || ui.empty({ icon: 'tag', title: say('No categories yet') });
  };
  const pathOf = (id: string) => `/categories/${encodeURIComponent(id)}`;

  /** One change after the other, and then the list as the server has it. */
  async function change(send: () => Promise<unknown>, done?: string): Promise<void> {
    // The disabled fieldset is the lock as well: a second submit or delete during a running change
    // is dropped, not queued.
    if (controls.disabled) return;
    controls.disabled = true;
    try {
      await send();
      // Set before the list is read again, so a change that went through still counts when that
      // reading fails.
      isChanged = true;
      if (done) dialog.toast(done);
      draw(await read());
    } catch (error) {
      const isOffline = codeOf(error) === 'DEVICE_OFFLINE';
      dialog.toast(isOffline ? 'Connect before you save. Nothing was saved.' : reasonOf(error), 'error');
    } finally {
      controls.disabled = false;
    }
  }

  // Submit events bubble, so one listener on the root also serves rows that a later redraw puts
  // in.
  el.addEventListener('submit', async (event) => {
    event.preventDefault();
    const form = event.target as HTMLFormElement;
    const field = part<HTMLInputElement>(form, 'input');
    const [name, id] = [field.value.trim(), form.dataset.record];
    // The `required` attribute lets blanks through; a name of three spaces is trimmed to nothing
    // and stops here.
    if (!name) {
      dialog.toast('Enter a name for the category.', 'error');
      field.focus();
      return;
    }
    const place = personsPlace();
    if (id) await change(() => dialog.put(pathOf(id), { name }), 'Category renamed');
    else {
      await change(async () => {
        await dialog.post('/categories', { name });
        // Cleared only after the server took the name; a refused one stays in the field to be
        // corrected.
        field.value = '';
      });
    }
    // A redraw replaces the rows, so after a rename the old field is detached and the first input
    // is used. The field for a new name lies outside the list and stays connected.
    place.leadTo(field.isConnected ? field : part(el, 'input'));
  });
  serveActions(dialog, el, {
    async delete(id) {
      const isWanted = await confirmReviewedAction(dialog.active, {
        title: 'Delete category?',
        message: 'Some products are in this category. Move them to another one first.',
        confirmText: 'Delete',
        danger: true,
      });
      if (isWanted) await change(() => dialog.del(pathOf(id)), 'Category deleted');
    },
  });
  draw(categories);
}

const MARKUP = html`<div class="dialog">
  <div class="dialog__head">
    <h2>Categories</h2>
    <button type="button" class="btn btn--ghost" data-close>Close</button>
  </div>
  <fieldset class="dialog">
    <form class="category-row">
      <input required maxlength="120" dir="auto" placeholder="New category name" aria-label="New category name">
      <button class="btn btn--primary" aria-label="Add category">${safeHtml(icons.plus)}</button>
    </form>
    <div class="dialog" data-list></div>
  </fieldset>
</div>`;

const rowMarkup = ({
  id,
  name,
  product_count = 0,
}: Fields) => html`<form class="category-row" data-record="${String(id)}">
  <input required maxlength="120" dir="auto" value="${String(name)}" aria-label="Category name">
  <small class="muted">${inMarkup([Number(product_count) === 1 ? '{count} item' : '{count} items', { count: fmt.num(product_count) }])}</small>
  <button class="mini-btn" title="Rename" aria-label="Rename">${safeHtml(icons.check)}</button>
  ${safeHtml(rowAction('delete', '', { icon: 'trash', hint: 'Delete' }))}
</form>`;
