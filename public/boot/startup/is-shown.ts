/**
 * Only the element's own display counts, so a hidden ancestor goes unnoticed.
 */
export function isShown(id: string): boolean {
  const element = document.getElementById(id);
  return element !== null && getComputedStyle(element).display !== 'none';
}
