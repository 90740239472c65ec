import { fmt } from '../../core/fmt.ts';

/** When something was kept on this device, in the words of the screen. A text that names no time stays as it is. */
export function savedTime(iso: string): string {
  const at = new Date(iso);
  return Number.isNaN(at.getTime()) ? iso : fmt.moment(at.toISOString());
}
