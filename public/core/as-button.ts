/** Something larger than a button, such as a card, that is pressed like one: by touch, with Enter and with Space. */
export function asButton(element: HTMLElement, press: () => void): void {
  element.setAttribute('role', 'button');
  element.tabIndex = 0;
  element.addEventListener('click', press);
  element.addEventListener('keydown', (event) => {
    if (event.target !== element || (event.key !== 'Enter' && event.key !== ' ')) return;
    event.preventDefault();
    press();
  });
}
