const added = new Set<string>();

/** Brings the looks of a page that is loaded when somebody first opens it. Only frames around pages name another layer. */
export function addStyle(text: string, layer: 'page' | 'shell' = 'page'): void {
  if (added.has(text)) return;
  added.add(text);
  const style = document.createElement('style');
  style.textContent = `@layer ${layer}{${text}}`;
  document.head.append(style);
}
