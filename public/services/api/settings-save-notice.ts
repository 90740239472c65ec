import { type PageTargets, type SettingsSaveNotice, send } from '../../shared/events.ts';

let notices = 0;

/**
 * Tells the settings screen how far a save is. Whoever saves keeps the id that "saving" gave and ends with "saved" or
 * "failed" under it, naming the same fields. "reverted": a switch that saves by itself went back.
 */
export function notifySettingsSave(
  page: PageTargets,
  phase: SettingsSaveNotice['phase'],
  fields: object = {},
  id: string = nextId(),
): string {
  send(page, 'zarlen:settings-save', { phase, fields: Object.keys(fields), id });
  return id;
}

function nextId(): string {
  notices += 1;
  return String(notices);
}
