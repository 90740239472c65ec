/** An element that the markup of a screen is known to hold. */
export function part<Found extends HTMLElement = HTMLElement>(root: ParentNode, selector: string): Found {
  const found = root.querySelector<Found>(selector);
  if (!found) throw new Error(`The screen lacks ${selector}`);
  return found;
}
