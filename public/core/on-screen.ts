/**
 * Tells later whether the person still looks at what is drawn here. Inside the shell a page that was left only hides, and may
 * have another address when somebody comes back to it. Everywhere else the address is the page.
 */
export function onScreen(container: Element): () => boolean {
  const page = container.closest('#zarlenRoot .page');
  const { hash } = location;
  return () => (page ? page.classList.contains('on') : location.hash === hash);
}
