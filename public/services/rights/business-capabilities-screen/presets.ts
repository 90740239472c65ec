/*
 * Builds a form in which a business type ticks its recommended modules, and submitting hands the
 * type and the ticked ids to the given callback. The boxes start from what is enabled now. Picking
 * a type, or calling the reviewer, overwrites the ticks, but nothing is applied before the submit,
 * which reads the form as it then stands.
 */
import { element } from '../../../core/element.ts';
import type { TypeAdvice } from '../../../shared/business-advisor.ts';
import type { ModuleRow } from '../../../shared/module-row.ts';
import type { ApplyPreset, BusinessType } from '../business-capabilities-screen.ts';

const OFFERED = ['retail', 'wholesaler', 'service', 'manufacturing'];

/** The form with the usual starting sets. */
export interface Presets {
  readonly section: HTMLDetailsElement;
  /**
   * Shows the starting set that fits to be looked over, with what this very trade needs ticked: a restaurant starts from
   * a shop's set. Undefined where none is offered.
   */
  reviewerFor(advice: Pick<TypeAdvice, 'type' | 'preset'>): (() => void) | undefined;
}

export function presetSection(
  modules: readonly ModuleRow[],
  types: readonly BusinessType[],
  apply: ApplyPreset,
  currentType?: string | null,
): Presets {
  // The present type is offered besides the usual ones, if types has it. Otherwise the form
  // couldn't start from it.
  const offered = types.filter(({ id }) => OFFERED.includes(id) || id === currentType);
  const choice = element('select', { 'aria-label': 'Business preset' });
  choice.append(...offered.map(({ id, label }) => element('option', { value: id, 'data-i18n': label }, label)));
  // Core modules get no box, so their ids are never among those handed to apply.
  const boxes = modules.filter(({ core }) => !core).map(boxFor);
  // An empty type would switch every optional module off.
  const submit = element('button', { type: 'submit', class: 'btn btn--primary' }, 'Apply selected tools');
  submit.disabled = offered.length === 0;

  const form = element(
    'form',
    {},
    element('label', { class: 'f' }, element('span', {}, 'Suggested starting set'), choice),
    element(
      'fieldset',
      {},
      element('legend', {}, 'Edit optional tools before applying'),
      ...boxes.map(({ label }) => label),
    ),
    element(
      'p',
      { class: 'muted' },
      'This switches on the tools you ticked and switches off the others. What you entered stays.',
    ),
    submit,
  );
  const section = element('details', { class: 'card' }, element('summary', {}, 'Business presets'), form);

  // Overwrites ticks made by hand. A type that isn't in types recommends nothing, which clears
  // every box.
  function tickRecommended(type = choice.value): void {
    const recommended = types.find(({ id }) => id === type)?.recommends ?? [];
    for (const { box } of boxes) box.checked = recommended.includes(box.value);
  }
  // Wrapped so that the event doesn't arrive as the type.
  choice.addEventListener('change', () => tickRecommended());
  // Whoever applies the form as it stands changes nothing.
  if (offered.some(({ id }) => id === currentType)) choice.value = String(currentType);
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    // A recommendation can tick a disabled box too; such a module can't be enabled, so it is left
    // out.
    const chosen = boxes.filter(({ box }) => box.checked && !box.disabled).map(({ box }) => box.value);
    if (choice.value) void apply(choice.value, chosen);
  });

  return {
    section,
    reviewerFor({ type, preset }) {
      if (!preset || !offered.some(({ id }) => id === preset)) return undefined;
      return () => {
        // Setting the value by script fires no change event, so the ticks have to be set in the
        // next step.
        choice.value = preset;
        // For the type restaurant with the preset retail, the select says retail while the ticks
        // are those of restaurant, if types has it, and otherwise those of retail.
        tickRecommended(types.some(({ id }) => id === type) ? (type ?? preset) : preset);
        section.open = true;
        section.scrollIntoView({ block: 'start' });
        choice.focus({ preventScroll: true });
      };
    },
  };
}

function boxFor({ id, name, enabled, can_enable }: ModuleRow) {
  const box = element('input', { type: 'checkbox', value: id });
  box.checked = enabled;
  // Locks only what is off and can't be switched on. An enabled module can still be unticked.
  box.disabled = can_enable === false && !enabled;
  return { box, label: element('label', { class: 'check' }, box, element('span', {}, name)) };
}
