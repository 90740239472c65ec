/** The widths that app.css names, for scripts that act where a sheet changes its layout: `matchMedia(PHONE).matches`. */
export const PHONE = '(max-width: 600px)';
export const PHONE_ON_ITS_SIDE = '(max-width: 640px)';
export const TABLET = '(max-width: 768px)';
/** The menu is a drawer. */
export const DRAWER = '(max-width: 900px)';

/** The page stands on a phone. */
export const isNarrow = () => globalThis.matchMedia?.(PHONE).matches === true;
