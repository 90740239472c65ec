import { CodedError } from '../../packages/shared/coded-error.ts';

/**
 * One function of the shell that lives in a script of its own. The shell builds it for every call from the values that it
 * has at that moment, so what must last longer than a call belongs in a record that is handed over.
 */
export interface ShellFunctionModule<Needs, Made> {
  /** The names of the shell's values that the function uses, in code-point order. */
  readonly names: readonly (keyof Needs & string)[];
  create(values: Needs): Made;
}

/** Makes the module of one function of the shell. The compiler sees to it that `uses` names exactly what `create` takes. */
export function shellFunctionModule<Needs extends object, Made>(
  uses: Record<keyof NoInfer<Needs>, true>,
  create: (values: Needs) => Made,
): ShellFunctionModule<Needs, Made> {
  const names = Object.freeze(Object.keys(uses).sort()) as readonly (keyof Needs & string)[];
  return Object.freeze({ names, create });
}

/**
 * The shell's side: a function that is called like the one in the module. `shell` has the values by name; those that it
 * doesn't have, such as a section's own tables, stand in `own`.
 */
export function shellForwarder<
  Needs extends object,
  Given extends unknown[],
  Result,
  Own extends Partial<Needs> = object,
>(
  find: () => ShellFunctionModule<Needs, (...given: Given) => Result> | undefined,
  shell: Omit<NoInfer<Needs>, keyof Own>,
  own?: Own,
): (...given: Given) => Result {
  return function forward(this: unknown, ...given) {
    const module = find();
    if (!module)
      throw new CodedError('SHELL_FUNCTION_MISSING', 'A part of the application did not load. Reload the page.');
    const values = module.names.map((name) => [name, Reflect.get(own && name in own ? own : shell, name)]);
    return Reflect.apply(module.create(Object.fromEntries(values) as Needs), this, given);
  };
}
