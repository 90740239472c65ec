import { PAGES } from '../shared/pages.ts';

/** The module that a business must use for a route's screen. Routes that aren't here are always there. */
export const MODULE_ROUTES: Readonly<Record<string, string>> = Object.fromEntries(
  Object.values(PAGES).flatMap(({ path, module }) => (path && module ? [[path, module]] : [])),
);

/** The path is taken as it is, without a query. */
export const moduleForRoute = (path: string): string | undefined =>
  Object.hasOwn(MODULE_ROUTES, path) ? MODULE_ROUTES[path] : undefined;
