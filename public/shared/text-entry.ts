const TEXT_ENTRY = 'input, textarea, select, [contenteditable=""], [contenteditable="true"]';

/** Somebody may be typing there, so single keys and the keys of text editing belong to it. */
export const isTextEntry = (target: EventTarget | null): boolean =>
  target instanceof Element && target.closest(TEXT_ENTRY) !== null;
