/*
 * Makes an HTML element in one call, with string children passed through `withoutOverrides` and
 * nodes moved in as they are.
 */
import { withoutOverrides } from '../shared/reading-order.ts';

/** Text goes in as text, wherever it came from. */
export function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  attributes: Readonly<Record<string, string>>,
  ...content: (Node | string)[]
): HTMLElementTagNameMap[Name] {
  const made = document.createElement(name);
  // Even an empty value sets the attribute, so `hidden: ''` hides; leave the key out to go
  // without.
  for (const [attribute, value] of Object.entries(attributes)) made.setAttribute(attribute, value);
  made.append(...content.map((part) => (typeof part === 'string' ? withoutOverrides(part) : part)));
  return made;
}
