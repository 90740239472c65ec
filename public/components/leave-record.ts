import { shellOwnsPage } from '../services/staff/hosted-menu.ts';

/** From a selected record back to where the person searched for it; without the shell, to the list that holds it. */
export function leaveRecord(list: string): void {
  const search = shellOwnsPage() ? globalThis.DodevaVearchNavigation : undefined;
  if (search) search.back();
  else location.assign(list);
}
