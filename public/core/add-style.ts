const added = new Set<string>();

/** Adds the styles of a page that is loaded when it is first opened. Only frames around pages use the layer `shell`. */
export function addStyle(text: string, layer: 'page' | 'shell' = 'page'): void {
  if (added.has(text)) return;
  added.add(text);
  const style = document.createElement('style');
  style.textContent = `@layer ${layer}{${text}}`;
  document.head.append(style);
}
