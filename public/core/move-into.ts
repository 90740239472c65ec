type Movable = HTMLInputElement | HTMLTextAreaElement;

/** Moves a field without taking the focus, or what is marked in it, from the person. */
export function moveInto(
  wrap: HTMLElement & { moveBefore?(node: Node, before: Node | null): void },
  field: Movable,
): void {
  if (wrap.moveBefore && wrap.isConnected) {
    wrap.moveBefore(field, null);
    return;
  }
  const hadFocus = document.activeElement === field;
  // Fields for numbers and dates have no selection.
  const { selectionStart, selectionEnd } = field;
  wrap.append(field);
  if (!hadFocus) return;
  field.focus({ preventScroll: true });
  if (selectionStart !== null) field.setSelectionRange(selectionStart, selectionEnd);
}
