/** Opens and closes the menu of the public pages on a phone. */

const toggle = document.querySelector<HTMLButtonElement>('.menu-toggle');
const menu = document.getElementById('site-nav');

if (toggle && menu) {
  const show = (isOpen: boolean) => {
    menu.classList.toggle('nav-open', isOpen);
    toggle.setAttribute('aria-expanded', String(isOpen));
    toggle.textContent = isOpen ? '×' : '☰';
  };
  toggle.addEventListener('click', () => show(!menu.classList.contains('nav-open')));
  menu.addEventListener('click', ({ target }) => {
    if (target instanceof Element && target.closest('a')) show(false);
  });
  document.addEventListener('keydown', ({ key }) => {
    if (key !== 'Escape') return;
    // Whoever was in the menu goes on from its button.
    if (menu.classList.contains('nav-open') && menu.contains(document.activeElement)) toggle.focus();
    show(false);
  });
}
