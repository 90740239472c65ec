/** How far the long works of each business are, up to 1. */
const works = new Map<string, number>();

export const progressOf = (tenantId: string): number | undefined => works.get(tenantId);

/** Notes how far work on a book is. Without a number it is done, or was given up. */
export function noteProgress(tenantId: string, done?: number): void {
  if (done === undefined) works.delete(tenantId);
  else works.set(tenantId, done);
}
