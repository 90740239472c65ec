/** When something was kept on this device, as the device writes times. A text that names no time stays as it is. */
export function savedTime(iso: string, more: Intl.DateTimeFormatOptions = {}): string {
  const at = new Date(iso);
  if (Number.isNaN(at.getTime())) return iso;
  const parts: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' };
  return new Intl.DateTimeFormat(undefined, { ...parts, ...more }).format(at);
}
