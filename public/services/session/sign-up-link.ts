/** A link from the website may ask for the sign-up. */
export const asksForSignUp = ({ search = '', hash = '' }: Partial<Location> = {}): boolean =>
  new URLSearchParams(search).get('auth') === 'signup' || /^#\/signup\b/.test(hash);

/** Shows one of the two forms with which everything begins. */
export function showAuthTab(root: ParentNode, tab: 'in' | 'up'): void {
  for (const one of root.querySelectorAll<HTMLElement>('.authtab'))
    one.classList.toggle('on', one.dataset.atab === tab);
  root.querySelector('#paneIn')?.classList.toggle('hide', tab !== 'in');
  root.querySelector('#paneUp')?.classList.toggle('hide', tab !== 'up');
}
