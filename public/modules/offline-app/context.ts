/**
 * The shell is one context that sections fill. How a section is written:
 *
 *  1. It is a file of its own here, with one exported function: `installPull(shell: Shell): PullFunctions`.
 *  2. It declares what it adds, in its own file, and gives exactly that back. The compiler compares both:
 *       export interface PullFunctions { pullNow(): Promise<number> }
 *       declare module './context.ts' { interface ShellFunctions extends PullFunctions {} }
 *  3. It calls every other section by name, `shell.persist()`, or takes the name out once: `const { $, D, persist } = shell`.
 *     Both work at any time, also for sections that are built after it. Only don't call them while it is being built.
 *  4. Values that one section keeps and services change stand in a group: declare `PULL_STATE` in `ShellStates`. It is there,
 *     empty, before the first section, and is always the same record. What only the section needs is a plain variable.
 *  5. What draws a page is a function like any other, and has its row in `renders.ts`. A change of the book names no page: it
 *     says `persist()`, or `queue()` when there is something to send, and then tells the person by `saySaved('…')`.
 *  6. It stands in the list of `offline-app.ts`, in its place. A field of its own in `S`: see `ShellSettings`.
 *  7. Some functions lie in `public/services`, published by a global name such as `DodevaVhellGstUI`: a section offers them
 *     by `shellForwarder`, which fetches them at each call (`public/shared/shell-function-module.ts`).
 */
import { CodedError } from '../../../packages/shared/coded-error.ts';
import type { Platform } from '../../platform/platform.ts';
import type { DocumentCounters, ShellBook, ShellSettings, StoreState } from '../../shared/shell-records.ts';
import type { ExactFieldFunctions } from './exact-fields.ts';
import type { KernelFunctions } from './kernel.ts';

/** What is there before the first section. */
export interface ShellGround {
  readonly platform: Platform;
  /** The shell's part of the page. The hosted front end uses some of the same ids, so look nowhere else. */
  readonly root: HTMLElement;
  /** The business's lists. */
  readonly D: ShellBook;
  /** Settings and session. */
  readonly S: ShellSettings;
  /** The last number used for each kind of document. */
  readonly SEQ: DocumentCounters;
  /** The first element that matches inside the shell, or inside `within`. */
  $<Found extends HTMLElement = HTMLElement>(selector: string, within?: ParentNode): Found | null;
  $$<Found extends HTMLElement = HTMLElement>(selector: string, within?: ParentNode): Found[];
  /** Whether a function is there yet. Calling one that isn't fails with `SHELL_FUNCTION_MISSING`. */
  offers(name: keyof ShellFunctions): boolean;
  /** Calls a function if it is there: for redraws and notices, which nobody misses where their section is missing. */
  callIfThere<Name extends keyof ShellFunctions>(
    name: Name,
    ...values: Parameters<ShellFunctions[Name]>
  ): ReturnType<ShellFunctions[Name]> | undefined;
  /** Builds the next of the sections that the sign-in screen can do without. False when all of them stand. */
  buildNext(): boolean;
  /** Builds all that are left, for somebody who needs them now. False when none was. */
  complete(): boolean;
}

/** Every function that a section offers to the others. Sections add theirs from their own files. */
export interface ShellFunctions extends KernelFunctions, ExactFieldFunctions {}

/** Every group of values that services change. The names end in `_STATE`. */
export interface ShellStates {
  readonly STORE_STATE: StoreState;
}

export interface Shell extends ShellGround, ShellFunctions, ShellStates {}

/** Builds one part of the shell and gives back the functions that it adds. */
export type Section = (shell: Shell) => Partial<ShellFunctions>;

/** The `later` sections are built one by one, or all at once as soon as anybody calls what isn't there. */
export function createShell(
  ground: Pick<ShellGround, 'platform' | 'root' | 'D' | 'S' | 'SEQ'>,
  sections: readonly Section[],
  later: readonly Section[] = [],
): Shell {
  const functions = new Map<PropertyKey, (...values: never[]) => unknown>();
  const left = [...later];
  let isBuilding = false;
  const held = new Map<PropertyKey, unknown>();
  const known: ShellGround = {
    ...ground,
    $: (selector, within = ground.root) => within.querySelector(selector),
    $$: (selector, within = ground.root) => [...within.querySelectorAll<never>(selector)],
    offers: (name) => find(name) !== undefined,
    callIfThere(name, ...values) {
      const target = find(name);
      return target && Reflect.apply(target, undefined, values);
    },
    buildNext() {
      const [next] = left;
      try {
        if (next) build(next);
      } catch (error) {
        // Nobody may work with a shell that lacks a section: whoever needs one from here on gets this failure.
        left[0] = () => {
          throw error;
        };
        throw error;
      }
      left.shift();
      return left.length > 0;
    },
    complete() {
      const wasOpen = left.length > 0 && !isBuilding;
      while (left.length > 0 && !isBuilding) known.buildNext();
      return wasOpen;
    },
  };

  function find(name: PropertyKey) {
    // A section that is being built gets what stands above it.
    if (!functions.has(name)) known.complete();
    return functions.get(name);
  }

  /** Asks for the function when it is called, so that sections may take names out before their owner is built. */
  const forwarder =
    (name: string) =>
    (...values: unknown[]): unknown => {
      const target = find(name);
      if (!target) throw new CodedError('SHELL_FUNCTION_MISSING', `The shell has no "${name}"`);
      return Reflect.apply(target, undefined, values);
    };

  const shell = new Proxy(known, {
    get(_, name) {
      if (name in known) return Reflect.get(known, name);
      // Whoever waits for something looks for a "then": the shell is no promise.
      if (typeof name !== 'string' || name === 'then') return undefined;
      if (!held.has(name)) held.set(name, name.endsWith('_STATE') ? {} : forwarder(name));
      return held.get(name);
    },
  }) as Shell;

  function build(section: Section): void {
    isBuilding = true;
    try {
      for (const [name, add] of Object.entries(section(shell))) {
        if (name in known || functions.has(name)) throw new Error(`Two sections of the shell add "${name}"`);
        functions.set(name, add);
      }
    } finally {
      isBuilding = false;
    }
  }

  for (const section of sections) build(section);
  return shell;
}
