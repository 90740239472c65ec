/*
 * Shows the costing method in use and, while the server still allows a change, a list to choose
 * another from. The section's loader asks for the present state and returns either a plain
 * sentence or the select with its button. The save action sends the chosen value through the same
 * section, to the same path that was read.
 */
import { COSTING_METHODS, isCostingMethod } from '../../../packages/accounting-core/costing-methods.ts';
import { actionButton, serveActions } from '../../components/actions.ts';
import { wordOptions } from '../../components/filters.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf, refuse } from '../../services/answers/answer-reading.ts';
import { settingsMarkup } from '../settings/read-only.ts';
import { openSection } from './section.ts';

/**
 * A method that isn't in the shared list is shown by its raw name instead of leaving a blank.
 */
const labelOf = (method: string) => (isCostingMethod(method) ? COSTING_METHODS[method] : method);

const PATH = '/settings/costing-method';

/** How goods get their cost. It is settled for good once stock has moved. */
export async function openCostingMethod(page: Page, host: HTMLElement): Promise<void> {
  const section = openSection(page, host, 'The costing method could not be loaded:', async () => {
    const { costing_method: method, can_change: isFree, methods } = fieldsOf(await page.get(PATH));
    if (!method) refuse('the server returned an unexpected reply');
    const present = String(method);
    // Only a real `true` opens the choice. If the field is missing or holds the text "true", the
    // method is shown as settled.
    if (isFree !== true) {
      return html`<p><b>${inMarkup(labelOf(present))}</b> <span class="muted">${inMarkup('It stays as it is: goods were bought or sold already.')}</span></p>`;
    }
    // Without a list from the server, every method known to the shared package is offered.
    const offered = Array.isArray(methods) ? methods.map(String) : Object.keys(COSTING_METHODS);
    const options = wordOptions(
      offered.map((one) => [one, labelOf(one)]),
      present,
    );
    return settingsMarkup(html`<div class="field-row">
      <select name="costing_method" aria-label="Costing method">${options}</select>
      ${safeHtml(actionButton('save-costing', 'Save costing method', { isMain: true }))}
    </div>`);
  });
  serveActions(page, host, {
    'save-costing': () => {
      // Looked up at the moment of the press, because the select doesn't exist until the section
      // has loaded.
      const costing_method = part<HTMLSelectElement>(host, 'select').value;
      return section.change(() => page.put(PATH, { costing_method }), 'Costing method saved');
    },
  });
  await section.load();
}
