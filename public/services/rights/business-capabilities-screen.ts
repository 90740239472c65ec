/*
 * Draws the modules and tools of the business as a searchable list of collapsible areas, from the
 * module rows it is given. Each render works out names, needs and locks from those rows, builds
 * the elements, filters them once and then swaps them in for whatever the host held. The preset
 * form is made before the advice section, because the advice gets a handle on it. Searching
 * afterwards only hides, shows and opens what is already drawn, so a changed module row needs
 * another render.
 */
import { element } from '../../core/element.ts';
import { type Phrase, say, tell } from '../../core/phrases.ts';
import type { ModuleRow } from '../../shared/module-row.ts';
import { publish } from '../../shared/publish.ts';
import { newArea } from '../settings/settings-hub/groups.ts';
import { adviceSection } from './business-capabilities-screen/advice.ts';
import { presetSection } from './business-capabilities-screen/presets.ts';
import { TOOL_GROUPS, type Tool } from './business-capabilities-screen/tools.ts';

export interface BusinessType {
  readonly id: string;
  readonly label: string;
  /** Module ids. */
  readonly recommends: readonly string[];
}

/** Makes these modules the optional ones of the business. */
export type ApplyPreset = (type: string, modules: readonly string[]) => unknown;

export interface AdvisorOptions {
  /** As what the books are set up. */
  currentType(): string | null | undefined;
  loadChart(): Promise<unknown>;
  /** Gives the saved account. */
  addAccount(account: { code: string; name: string; type: string }): Promise<unknown>;
  canAdd(): boolean;
}

/**
 * The screen on which the owner chooses what the business uses. It only draws: its buttons say in `data-daily` what a press
 * means, for whoever handles the presses of the daily pages.
 */
export interface BusinessCapabilities {
  render(
    host: HTMLElement,
    rows: readonly ModuleRow[],
    types?: readonly BusinessType[],
    applyPreset?: ApplyPreset,
    advisor?: AdvisorOptions,
  ): void;
}

declare global {
  var ZarlenBusinessCapabilities: BusinessCapabilities | undefined;
}

const NOTE = 'Choose what your business does. What you switch off disappears from the menu; what you entered stays.';
const PHARMACY = 'Medicines that are sold without a prescription, with their lots and expiry dates.';

const render: BusinessCapabilities['render'] = (host, rows, types, applyPreset, advisor) => {
  // A dependency that has no row of its own is shown by its id.
  const nameOf = (id: string) => rows.find((row) => row.id === id)?.name ?? id;
  // The form needs both the types and the callback. An empty list of types still draws it, with
  // its submit button disabled.
  const presets =
    Array.isArray(types) && applyPreset ? presetSection(rows, types, applyPreset, advisor?.currentType()) : undefined;
  // Advice can do without presets: it then leaves out its button for reviewing a starting set.
  const advice = advisor?.loadChart ? adviceSection(advisor, presets) : undefined;

  const search = element('input', {
    type: 'search',
    autocomplete: 'off',
    placeholder: 'Search capabilities and tools',
    'aria-label': 'Find a capability or tool',
  });
  const count = element('p', { class: 'muted', role: 'status' });
  const enabled = new Set(rows.filter((row) => row.enabled).map(({ id }) => id));
  // Counts direct needs of enabled modules only. A disabled module that lists this id doesn't
  // stand in the way of switching it off.
  const usersOf = (id: string) => rows.filter((row) => row.enabled && row.dependencies.includes(id));
  const modules = rows.map((row) => moduleRow(row, row.dependencies.map(nameOf), usersOf(row.id)));
  // A tool is locked if its module is off or has no row at all; toolRow then gets the name of that
  // module. A tool without a module is never locked here.
  const groups = TOOL_GROUPS.map(({ title, tools }) => ({
    title,
    rows: tools.map((tool) =>
      toolRow(tool, tool.module && !enabled.has(tool.module) ? nameOf(tool.module) : undefined),
    ),
  }));
  // Has to be read before replaceChildren below removes the old areas. It carries over which ones
  // were open when the screen is drawn again.
  const openBefore = [...host.querySelectorAll('.settings-area[open] > summary')].map(({ textContent }) => textContent);
  const sections = [{ title: 'Business capabilities', rows: modules }, ...groups].map(({ title, rows }) => {
    // The comparison is by identity: only the first section holds the modules array itself, so
    // that one starts open.
    const area = newArea(title, rows === modules || openBefore.includes(title));
    area.append(element('div', {}, ...rows));
    // Keeps how the area stood when drawn, since the filter changes area.open and needs a state to
    // go back to.
    return { rows, area, isOpen: area.open };
  });

  function filter(): void {
    // An empty query is part of every text, so clearing the search shows each row again. " Stock "
    // is searched as "stock".
    const query = search.value.trim().toLocaleLowerCase();
    for (const section of sections) {
      for (const row of section.rows) row.hidden = !row.textContent.toLocaleLowerCase().includes(query);
      // An area without rows counts as wholly hidden, because every is true for an empty list.
      section.area.hidden = section.rows.every(({ hidden }) => hidden);
      // Any query opens the areas, as a match in a closed one wouldn't be seen. Without a query
      // each goes back to how it was drawn.
      section.area.open = section.isOpen || query !== '';
    }
    const shown = (list: readonly HTMLElement[]) => list.filter(({ hidden }) => !hidden).length;
    tellCount(count, shown(modules), shown(groups.flatMap((group) => group.rows)));
  }

  search.addEventListener('input', filter);
  // Runs once before the first input, so that the count line has its text from the start.
  filter();
  host.classList.add('business-capabilities');
  host.replaceChildren(
    element('p', { class: 'note' }, NOTE),
    ...(advice ? [advice] : []),
    element('label', { class: 'f' }, element('span', {}, 'Find a capability or tool'), search),
    ...(presets ? [presets.section] : []),
    count,
    ...sections.map(({ area }) => area),
  );
};

export const installBusinessCapabilities = () => publish('ZarlenBusinessCapabilities', { render });

function tellCount(line: HTMLElement, modules: number, tools: number): void {
  if (modules + tools === 0) {
    tell(line, 'No matching modules or tools.');
    return;
  }
  // The nouns are put into the message and the numbers are left as placeholders. With 1 module and
  // 3 tools the message is "Showing {modules} business module and {tools} tools.", filled with 1
  // and 3.
  const [module, tool] = [modules === 1 ? 'module' : 'modules', tools === 1 ? 'tool' : 'tools'];
  tell(line, [`Showing {modules} business ${module} and {tools} ${tool}.`, { modules, tools }]);
}

function moduleRow(row: ModuleRow, dependencies: readonly string[], users: readonly ModuleRow[]): HTMLElement {
  const { id, name, description, core, enabled } = row;
  // Only the permission for the direction of the press counts: an enabled module with can_disable
  // false is fixed, whatever can_enable says. Nothing but an explicit false fixes it; a missing
  // value leaves the button usable.
  const isFixed = core || (enabled ? row.can_disable === false : row.can_enable === false);
  // Yields false or an empty value where a text doesn't apply, and flatMap drops those. A core
  // module gets no reason, as its button already says that it is required.
  const texts = [description, id === 'pharmacy' && PHARMACY, isFixed && !core && whyFixed(row, users)].flatMap(
    (phrase) => (phrase ? lineOf(phrase) : []),
  );
  if (dependencies.length > 0) {
    const needs = element('p', { class: 'muted' });
    tell(needs, 'Requires:', dependencies.map(say).join(', '));
    // Hidden and not left out: textContent includes hidden text, so a search for a needed module
    // also finds the enabled ones that require it.
    needs.hidden = enabled;
    texts.push(needs);
  }

  const verb = enabled ? 'Disable' : 'Enable';
  const button = element('button', { type: 'button', class: 'btn' }, core ? 'Required' : verb);
  nameButton(button, core ? 'Core accounting is required' : `${verb} {name}`, name);
  button.disabled = isFixed;
  // A dataset holds strings. The value of enable is the state wanted after the press: "true" on a
  // module that is off now.
  Object.assign(button.dataset, { daily: 'capability', value: id, enable: String(!enabled) });
  const state = core ? 'Required' : enabled ? 'Enabled' : 'Disabled';
  const drawn = rowOf(name, texts, state, enabled, button);
  drawn.dataset.capability = id;
  return drawn;
}

/**
 * Picks the reason for a fixed button. A disabled module gives its enable_reason. An enabled one
 * names the enabled modules that need it, and falls back on its own disable_reason if there are
 * none.
 */
function whyFixed({ enabled, disable_reason, enable_reason }: ModuleRow, users: readonly ModuleRow[]) {
  if (!enabled || users.length === 0) return enabled ? disable_reason : enable_reason;
  const names = users.map(({ name }) => say(name)).join(', ');
  return ['Needed by {names}. Turn that off first.', { names }] as const;
}

function lineOf(phrase: Phrase): HTMLElement {
  const line = element('p', { class: 'muted' });
  tell(line, phrase);
  return line;
}

function toolRow({ name, line, page }: Tool, missing: string | undefined): HTMLElement {
  const button = element('button', { type: 'button', class: 'btn' }, 'Open');
  nameButton(button, 'Open {name}', name);
  // Without a missing module the button is enabled and the badge below stays hidden, though its
  // text can still be searched.
  button.disabled = missing !== undefined;
  Object.assign(button.dataset, { daily: 'go', value: page });
  const state =
    missing === undefined ? 'Available · subject to your role' : (['Enable {name} first', missing] as const);
  return rowOf(name, [element('p', { class: 'muted' }, line)], state, missing === undefined, button);
}

function rowOf(
  name: string,
  texts: readonly HTMLElement[],
  state: string | readonly [message: string, name: string],
  isOn: boolean,
  button: HTMLElement,
): HTMLElement {
  // Most is on: only what isn't needs a mark. The search finds both.
  const badge = element('span', { class: 'badge' });
  badge.hidden = isOn;
  tell(badge, typeof state === 'string' ? state : [state[0], { name: say(state[1]) }]);
  const words = element('div', {}, element('h4', {}, name), ...texts, badge);
  return element('div', { class: 'capability' }, words, button);
}

/** Many buttons read the same; whoever hears them needs to know of what. */
function nameButton(button: HTMLElement, message: string, name: string): void {
  button.setAttribute('aria-label', say([message, { name: say(name) }]));
}
