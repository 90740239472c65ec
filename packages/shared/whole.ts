/**
 * Lets the compiler name each place that a new field needs: `{ … } satisfies Whole<SaleTerms, 'dueDate'>` doesn't compile as long as
 * it lacks one of the terms, other than those named behind.
 */
export type Whole<Terms, Left extends keyof Terms = never> = { [Name in Exclude<keyof Terms, Left>]: Terms[Name] };

/** The same for columns and what is sent, where `dueDate` is `due_date`, beside whatever else stands there. */
export type WholeRow<Terms, Left extends keyof Terms = never> = Readonly<Record<string, unknown>> &
  Record<Written<Exclude<keyof Terms, Left>>, unknown>;

type Written<Name> = Name extends `${infer First}${infer Rest}`
  ? `${First extends Lowercase<First> ? First : `_${Lowercase<First>}`}${Written<Rest>}`
  : Name extends string
    ? Name
    : never;
