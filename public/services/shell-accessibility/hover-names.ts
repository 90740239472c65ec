/** Shows the spoken name of controls that are only an icon when the pointer rests on them. */
export interface HoverNames {
  /** Names the controls within, by default those of the whole page. */
  apply(root?: unknown): void;
}

declare global {
  var ZarlenHoverNames: HoverNames | undefined;
}

/** What may be only an icon. */
export const ICON_CONTROLS = ':is(button, a, [role="button"])';
const NAMED = `${ICON_CONTROLS}[aria-label]`;
/** A lone symbol such as × or › is an icon, too. */
const HAS_WORDS = /[\p{L}\p{N}]/u;

export function createHoverNames(): HoverNames {
  const ours = new WeakSet<Element>();

  function name(control: Element): void {
    const label = control.getAttribute('aria-label') ?? '';
    if (!label.trim() || HAS_WORDS.test(control.textContent)) return;
    if (control.hasAttribute('title') && !ours.has(control)) return;
    if (control.getAttribute('title') !== label) control.setAttribute('title', label);
    ours.add(control);
  }

  return {
    apply(root) {
      const within = root instanceof Element || root instanceof Document ? root : document;
      if (within instanceof Element && within.matches(NAMED)) name(within);
      for (const control of within.querySelectorAll(NAMED)) name(control);
    },
  };
}
