const added = new Set<string>();

/** Brings the looks of a screen that is loaded when somebody first opens it. */
export function addStyle(text: string): void {
  if (added.has(text)) return;
  added.add(text);
  const style = document.createElement('style');
  style.textContent = text;
  document.head.append(style);
}
