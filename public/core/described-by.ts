/** Ties a field to a text that explains it, beside those that it has. */
export function describe(field: Element, id: string): void {
  field.setAttribute('aria-describedby', [...new Set([...descriptions(field), id])].join(' '));
}

export function endDescription(field: Element, id: string): void {
  const left = descriptions(field).filter((other) => other !== id);
  if (left.length > 0) field.setAttribute('aria-describedby', left.join(' '));
  else field.removeAttribute('aria-describedby');
}

const descriptions = (field: Element) => field.getAttribute('aria-describedby')?.match(/\S+/g) ?? [];
