/*
 * Turns a catalogue of features into grouped fieldsets of tick boxes for one view, narrowed by a
 * search text. Data flows down from the drawing through group and feature to the single box. A
 * tick goes straight into the shared `selections`, and only then is the caller told through
 * `changed`. Ticking redraws nothing here: a box keeps its own state until `drawFeatures` runs
 * again and rebuilds the host from `selections`.
 */
import { BY_ID } from '../../../../packages/accounting-core/modules.ts';
import { element } from '../../../core/element.ts';
import { type Phrase, say, tell } from '../../../core/phrases.ts';
import type { Choice, Configuration, Feature, Selections, View } from './selections.ts';

interface Drawing {
  readonly configuration: Configuration;
  readonly selections: Selections;
  readonly view: View;
  readonly query: string;
  /** `inGroup`: one of many that were turned together. */
  changed(inGroup: boolean): void;
}

/** Draws the features that contain what is searched for, in their groups. */
export function drawFeatures(host: HTMLElement, drawing: Drawing): void {
  const query = drawing.query.trim().toLowerCase();
  // Every text contains the empty string, so a blank search shows the whole catalogue.
  const shown = drawing.configuration.catalogue.filter((feature) => wordsOf(feature).includes(query));
  // A set keeps the order of first appearance, so groups stand in catalogue order even when their
  // features are scattered through it.
  const groups = [...new Set(shown.map(({ group }) => group))];
  const ofGroup = (name: string) => shown.filter(({ group }) => group === name);
  // Most features say the same of themselves.
  const notes = [...new Set(shown.map(noteOf))];
  host.replaceChildren(
    ...notes.map((note) => element('p', { class: 'muted' }, note)),
    ...groups.map((name) => drawGroup(name, ofGroup(name), drawing)),
  );
  if (groups.length === 0) tell(host, 'No matching capability or action.');
}

/** Its name stands beside it already. */
const noteOf = ({ label, description }: Feature) => description.replace(`${label}. `, '');

/** A person finds a feature in their own language, too. */
function wordsOf({ label, group, description, actions }: Feature): string {
  const words = [label, group, description, ...actions];
  // Words are joined by spaces, so a query can also match across the end of one entry and the
  // start of the next.
  return [...words, ...words.map(say)].join(' ').toLowerCase();
}

function drawGroup(name: string, features: readonly Feature[], drawing: Drawing): HTMLElement {
  const group = element('details', { class: 'features-group', open: '' }, element('summary', {}, name));
  const turnAll = (text: string, isOn: boolean) => {
    const button = element('button', { type: 'button', class: 'btn btn--sm' }, text);
    button.addEventListener('click', () => {
      // Locked boxes are disabled, so `input:enabled` leaves them and their selections alone.
      for (const box of group.querySelectorAll<HTMLInputElement>('input:enabled')) {
        // Setting `checked` from code fires no change event. That is why each choice is recorded
        // here by hand and `changed` is called just once, after the loop.
        box.checked = isOn;
        drawing.selections.choose(drawing.view, box.value, isOn);
      }
      drawing.changed(true);
    });
    return button;
  };
  group.append(
    element('div', { class: 'toolbar' }, turnAll('Select All', true), turnAll('Clear All', false)),
    ...features.map((feature) => drawFeature(feature, drawing)),
  );
  return group;
}

function drawFeature(feature: Feature, drawing: Drawing): HTMLElement {
  const { configuration, selections, view } = drawing;
  const { label, requires, module } = feature;
  const choices = selections.choices(feature, view);
  // The business view gives one choice per feature; a role's view gives one per action, so a
  // feature with a single action is drawn as a line there too.
  const isLine = choices.length === 1;
  const frame = element('fieldset', isLine ? { class: 'is-line' } : {}, element('legend', {}, label));
  // A required feature that isn't in the catalogue is shown by its id.
  const labelOf = (id: string) => configuration.catalogue.find((other) => other.id === id)?.label ?? id;
  const remark = (...phrases: readonly Phrase[]) => {
    const line = element('p', { class: 'muted' });
    tell(line, ...phrases);
    frame.append(line);
  };
  if (requires.length > 0) remark('Requires:', requires.map((id) => say(labelOf(id))).join(', '));
  if (!configuration.modules.includes(module)) {
    remark(['Requires enabled module: {module}.', { module: say(BY_ID.get(module)?.name ?? module) }]);
  }
  frame.append(...choices.map((choice) => drawChoice(choice, drawing)));
  return frame;
}

function drawChoice({ key, text, isOn, locked }: Choice, { selections, view, changed }: Drawing): HTMLElement {
  const box = element('input', { type: 'checkbox', value: key });
  box.checked = isOn;
  box.disabled = locked !== undefined;
  box.addEventListener('change', () => {
    // Recorded before `changed` is called, so that the caller already finds the new choice in
    // `selections`.
    selections.choose(view, key, box.checked);
    changed(false);
  });
  const words = element('span', {}, element('span', {}, text));
  if (locked) words.append(' — ', element('span', {}, locked));
  return element('label', { class: 'check' }, box, words);
}
