import { say } from '../core/phrases.ts';
import type { Platform } from '../platform/platform.ts';
import { listen, send } from '../shared/events.ts';
import { publish } from '../shared/publish.ts';
import { isTextEntry } from '../shared/text-entry.ts';

/** A change of something that isn't posted yet. States are plain data. */
export interface UndoStep<State = unknown> {
  /** Whose step it is: "form" for the entry-form sheet, else the name of a page of the shell. */
  scope: string;
  label?: string;
  before: State;
  after: State;
  /** Puts a state back on the screen. Where that isn't allowed any more, it changes nothing and gives the reason. */
  apply(state: State): string | undefined;
}

export type UndoResult = { ok: true; label: string } | { ok: false; reason: string };

export interface UndoState {
  /** The label of the newest step, or null. */
  undo: string | null;
  redo: string | null;
  depth: number;
  max: number;
}

/**
 * Undoes and redoes what a person changes before it is posted, whole states at a time. What is posted is corrected by a
 * return or a reversal: screens clear their steps when they post.
 */
export interface UndoHistory {
  /** False when nothing has changed. */
  record<State>(step: UndoStep<State>): boolean;
  undo(): UndoResult;
  redo(): UndoResult;
  /** Forgets the steps of one scope, or all. */
  clear(scope?: string): void;
  state(): UndoState;
  /** As `state`, for the buttons of one screen. */
  stateFor(scope: string): UndoState;
}

declare global {
  var ZarlenUndo: UndoHistory | undefined;
}

/** The states as they were: what the screen changes later changes nothing here. */
interface KeptStep extends Pick<UndoStep, 'scope' | 'apply'> {
  readonly label: string;
  readonly before: string;
  readonly after: string;
}

const MAX = 50;

const WAYS = {
  undo: { state: 'before', done: 'Undone', none: 'Nothing to undo.', elsewhere: 'Nothing to undo on this screen.' },
  redo: { state: 'after', done: 'Redone', none: 'Nothing to redo.', elsewhere: 'Nothing to redo on this screen.' },
} as const;

type Way = keyof typeof WAYS;

export function createUndoHistory({ page }: Pick<Platform, 'page'>): UndoHistory {
  const steps: Record<Way, KeptStep[]> = { undo: [], redo: [] };

  const labelOf = (way: Way) => steps[way].at(-1)?.label ?? null;
  const changed = () => send(page, 'zarlen:undo-changed', { undo: labelOf('undo'), redo: labelOf('redo') });

  function move(way: Way): UndoResult {
    const { state, none, elsewhere } = WAYS[way];
    const step = steps[way].at(-1);
    if (!step) return { ok: false, reason: say(none) };
    if (!isOnScreen(step.scope)) return { ok: false, reason: say(elsewhere) };
    const reason = step.apply(JSON.parse(step[state]));
    if (reason) return { ok: false, reason };
    steps[way].pop();
    steps[way === 'undo' ? 'redo' : 'undo'].push(step);
    changed();
    return { ok: true, label: step.label };
  }

  function clear(scope?: string): void {
    for (const way of ['undo', 'redo'] as const) {
      steps[way] = scope ? steps[way].filter((step) => step.scope !== scope) : [];
    }
    changed();
  }

  for (const event of ['zarlen:tenant-reset', 'zarlen:session-cleared', 'zarlen:book-lock'] as const) {
    listen(page, event, () => clear());
  }

  return {
    record({ scope, label = '', before, after, apply }) {
      if (!scope || typeof apply !== 'function') {
        throw new TypeError('An undo step needs a scope and an apply function');
      }
      const [was, is] = [before, after].map((state) => JSON.stringify(state) ?? 'null') as [string, string];
      if (was === is) return false;
      steps.undo.push({ scope, label, before: was, after: is, apply: apply as UndoStep['apply'] });
      if (steps.undo.length > MAX) steps.undo.shift();
      steps.redo = [];
      changed();
      return true;
    },
    undo: () => move('undo'),
    redo: () => move('redo'),
    clear,
    state: () => ({ undo: labelOf('undo'), redo: labelOf('redo'), depth: steps.undo.length, max: MAX }),
    stateFor(scope) {
      const own = (way: Way) => (steps[way].at(-1)?.scope === scope ? labelOf(way) : null);
      const depth = steps.undo.filter((step) => step.scope === scope).length;
      return { undo: own('undo'), redo: own('redo'), depth, max: MAX };
    },
  };
}

export function installUndo(platform: Platform): void {
  const history = publish('ZarlenUndo', createUndoHistory(platform));
  addEventListener('keydown', (event) => {
    const way = wayOf(event);
    if (!way || history.state()[way] === null) return;
    event.preventDefault();
    const result = history[way]();
    globalThis.DodevaVhell?.toast?.(result.ok ? `${say(WAYS[way].done)}: ${result.label}` : result.reason);
  });
}

/** In a text field these keys undo the typing. */
function wayOf({ key, ctrlKey, metaKey, altKey, shiftKey, target }: KeyboardEvent): Way | undefined {
  if (!(ctrlKey || metaKey) || altKey || isTextEntry(target)) return undefined;
  const letter = key.toLowerCase();
  if (letter === 'z') return shiftKey ? 'redo' : 'undo';
  return letter === 'y' && !shiftKey ? 'redo' : undefined;
}

function isOnScreen(scope: string): boolean {
  if (scope === 'form') return document.querySelector('#formSheet.on') !== null;
  const shown = document.querySelector('#zarlenRoot .page.on');
  return !shown || shown.id === `p-${scope}`;
}
