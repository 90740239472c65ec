/*
 * Loads the feature policy and, unless told not to, the modules, and lets a person edit and save
 * the one and switch the other. Each mount ends the one before on the same host, and requests go
 * through a workflow tied to the host and the identity, which is asked whether it is still active
 * before late answers are drawn. A save redraws only the list of features; switching a module or
 * reloading mounts the whole screen again. Two flags guard this: one for unsaved selections, one
 * for a running write.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { element } from '../../core/element.ts';
import { say, tell } from '../../core/phrases.ts';
import { ApiError } from '../../shared/api-error.ts';
import { markSaved } from '../../shared/dismissal.ts';
import { listen, send } from '../../shared/events.ts';
import type { ModuleRow } from '../../shared/module-row.ts';
import { signedIn } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { getFromServer, postToServer, put } from '../api.ts';
import { type OwnedWorkflow, ownedViewWorkflow } from '../view-workflow.ts';
import { drawFeatures } from './business-features/feature-list.ts';
import { type Configuration, editSelections, readConfiguration, type View } from './business-features/selections.ts';

interface Options {
  /** False where another part of the screen switches the modules. */
  modules?: boolean;
}

/** Ends what the last mount on a host has installed. */
const mounts = new WeakMap<HTMLElement, AbortController>();

/**
 * Shows which features the business uses and what each role may do with them, to be narrowed. Ends once it is drawn, and
 * fails with a sentence for the person where it can't be.
 */
export async function mountBusinessCapabilities(host: HTMLElement, options: Options = {}): Promise<void> {
  // Takes the window listeners of the earlier mount away; otherwise each mount on this host would
  // add another set.
  mounts.get(host)?.abort();
  const mounted = new AbortController();
  const { signal } = mounted;
  mounts.set(host, mounted);
  // What is shown belongs to one business and one session, so it goes as soon as either ends.
  for (const event of ['zarlen:tenant-reset', 'zarlen:session-cleared'] as const) {
    listen(window, event, () => release(host, mounted), { signal });
  }
  const flow = ownedViewWorkflow(host, identity, { get: getFromServer, put, post: postToServer });

  const status = element('p', { role: 'status' });
  tell(status, 'Loading business features and role actions…');
  host.replaceChildren(status);
  // Both requests run side by side, and either one failing fails the mount. Without a request for
  // modules the value stays undefined, and draw then leaves the switches out.
  const [answer, modules] = await Promise.all([
    flow.get('/capabilities'),
    options.modules === false ? undefined : flow.get('/modules'),
  ]);
  draw({ host, flow, signal, status, options }, readConfiguration(answer), modules);
}

function release(host: HTMLElement, mounted: AbortController): void {
  // Comes first and without a condition, so the listeners go even when the host has already left
  // the page.
  mounted.abort();
  if (host.isConnected) host.replaceChildren();
}

/**
 * A function and not a value, so that it gives the page and the signed-in person of the moment it
 * is called.
 */
const identity = () => [location.hash, ...signedIn()];

interface Screen {
  readonly host: HTMLElement;
  readonly flow: OwnedWorkflow;
  readonly signal: AbortSignal;
  readonly status: HTMLElement;
  readonly options: Options;
}

function draw(screen: Screen, loaded: Configuration, modules: unknown): void {
  const { host, flow, signal, status, options } = screen;
  // Replaced together with the selections after a save, since the selections are made from it.
  let configuration = loaded;
  let selections = editSelections(configuration);
  let view: View = 'business';
  let isUnsaved = false;
  /** One write at a time. */
  let isBusy = false;

  const search = element('input', { type: 'search', autocomplete: 'off' });
  const views = element('select', {}, optionFor('business', 'Business features'));
  views.append(...Object.keys(configuration.role_compatibility).map((role) => optionFor(role, `${role} actions`)));
  // Another page of the shell isn't opened over selections that would be lost.
  const features = element('div', { class: 'features', 'data-protect-navigation': '' });
  const save = element('button', { type: 'button', class: 'btn btn--primary' }, 'Save selections');
  const reload = element('button', { type: 'button', class: 'btn' }, 'Reload saved selections');

  // Reads the current variables at each call, because a save puts new objects in place of the
  // configuration and the selections.
  const drawList = () =>
    drawFeatures(features, {
      configuration,
      selections,
      view,
      query: search.value,
      changed(inGroup) {
        isUnsaved = true;
        const next = inGroup ? ['What belongs together is switched on together.'] : [];
        tell(status, 'Unsaved selections.', ...next);
      },
    });

  /** Until the answer takes the place of what is shown, nothing of it can be chosen or pressed. */
  function hold(): () => void {
    isBusy = true;
    features.inert = true;
    // Collects only the buttons that are enabled now. One that was disabled for its own reason,
    // such as a module that can't be switched off, therefore stays disabled when the hold ends.
    const buttons = host.querySelectorAll<HTMLButtonElement>('button:enabled');
    for (const button of buttons) button.disabled = true;
    return () => {
      isBusy = false;
      features.inert = false;
      for (const button of buttons) button.disabled = false;
    };
  }

  async function saveSelections(): Promise<void> {
    if (isBusy || !flow.active()) return;
    // Hides the outer function of the same name: here it ends the hold and doesn't empty the host.
    const release = hold();
    tell(status, 'Saving selections…');
    try {
      const answer = await flow.put('/capabilities', selections.policy());
      // Only the policy is taken from the answer; the rest of the configuration stays as loaded.
      // An answer that isn't a record puts false in its place, which readConfiguration has to
      // judge.
      configuration = readConfiguration({ ...configuration, policy: isRecord(answer) && answer.policy });
      selections = editSelections(configuration);
      isUnsaved = false;
      markSaved(host);
      tell(status, 'Selections saved. Historical records are retained.');
      send(window, 'zarlen:capability-policy-saved');
      await globalThis.ZarlenBusinessAccess?.refresh();
      // The person may have left or changed during the wait, and then this list is no longer
      // theirs to see.
      if (flow.active()) drawList();
    } catch (error) {
      if (!flow.active()) return;
      // A conflict keeps the selections on the screen and still unsaved. Only Reload replaces them
      // with what the server has.
      const isChanged = error instanceof ApiError && error.status === 409;
      const advice = isChanged ? ['Somebody else has changed this meanwhile. Reload to see it.'] : [];
      tell(status, 'Not saved:', reasonOf(error), ...advice);
    } finally {
      release();
    }
  }

  async function switchModule({ id, enabled }: ModuleRow): Promise<void> {
    if (isBusy || !flow.active()) return;
    // Switching a module ends in a new mount, which would throw the unsaved selections away.
    if (isUnsaved) {
      tell(status, 'Save first, then change this.');
      return;
    }
    const release = hold();
    try {
      if (enabled) await flow.post(`/modules/${encodeURIComponent(id)}/disable`, {});
      else await flow.post('/modules/enable', { modules: [id] });
      // The busy flag is still set here, which keeps the listener of this screen from mounting as
      // well; the next line does it once.
      send(window, 'zarlen:modules-changed');
      // Not awaited: the loading line is already in the host when this returns, so the release in
      // finally only touches buttons that are no longer shown.
      void mountAgain(host, options);
    } catch (error) {
      if (!flow.active()) return;
      tell(status, reasonOf(error));
    } finally {
      release();
    }
  }

  search.addEventListener('input', drawList);
  views.addEventListener('change', () => {
    view = views.value;
    drawList();
  });
  save.addEventListener('click', () => void saveSelections());
  reload.addEventListener('click', () => {
    if (isBusy) return;
    // Reloading gives up the unsaved selections on purpose, so the host is marked as saved first.
    if (isUnsaved) markSaved(host);
    void mountAgain(host, options);
  });
  const ask = (event: Event) => {
    // Makes the browser ask before the page is left, but only while there is something to lose and
    // the host is still on the page.
    if (isUnsaved && host.isConnected) event.preventDefault();
  };
  window.addEventListener('beforeunload', ask, { signal });
  // What a feature needs may be there now, or gone. What is being chosen stays.
  listen(
    window,
    'zarlen:modules-changed',
    () => {
      if (!isUnsaved && !isBusy && flow.active()) void mountAgain(host, options);
    },
    { signal },
  );

  const revision = configuration.policy.revision;
  tell(status, ['Saved revision {revision}.', { revision }], 'Nothing changes until you save.');
  drawList();
  const drawn = element(
    'div',
    { class: 'features-screen' },
    element('h2', {}, 'Business features & role actions'),
    element(
      'p',
      {},
      'Choose what this business uses, and take away from a role what it shouldn’t do. The owner may always do everything.',
    ),
    element(
      'div',
      { class: 'grid2' },
      element('label', { class: 'f' }, element('span', {}, 'Find a feature or action'), search),
      element('label', { class: 'f' }, element('span', {}, 'Configure'), views),
    ),
    status,
    features,
    element('div', { class: 'toolbar' }, save, reload),
  );
  // The answer is of unknown shape; anything but a list, undefined included, draws no switches.
  if (Array.isArray(modules)) drawn.append(moduleSwitches(modules, switchModule));
  host.replaceChildren(drawn);
}

/**
 * Relies on the mount putting its status line into the host before its first await. The line can
 * thus be picked up right after the call, and a failure is told there instead of being thrown.
 */
async function mountAgain(host: HTMLElement, options: Options): Promise<void> {
  const mounting = mountBusinessCapabilities(host, options);
  const status = host.firstElementChild;
  await mounting.catch((error: unknown) => tell(status, reasonOf(error)));
}

function moduleSwitches(rows: readonly ModuleRow[], turn: (row: ModuleRow) => Promise<void>): HTMLElement {
  const drawRow = (row: ModuleRow) => {
    const button = element(
      'button',
      { type: 'button', class: 'btn' },
      row.enabled ? 'Disable module' : 'Enable module',
    );
    // Only switching off is barred beforehand. Enabling is left to the server, whose refusal then
    // appears in the status line.
    button.disabled = row.enabled && row.can_disable === false;
    button.addEventListener('click', () => void turn(row));
    const state = element('span', { 'data-i18n-auto': '' }, row.enabled ? 'enabled' : 'disabled');
    return element(
      'div',
      { class: 'card__head' },
      element('span', {}, element('span', {}, row.name), ' — ', state),
      button,
    );
  };
  const heading = element('summary', {}, 'What needs what');
  return element('details', {}, heading, ...rows.filter(({ core }) => !core).map(drawRow));
}

const optionFor = (value: string, text: string) => element('option', { value, 'data-i18n': text }, say(text));
