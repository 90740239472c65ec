/** The strokes of each icon, on a field of 24 by 24. */
const strokes = {
  eye: 'M2.5 12C4.8 7.8 8 5.5 12 5.5s7.2 2.3 9.5 6.5c-2.3 4.2-5.5 6.5-9.5 6.5S4.8 16.2 2.5 12ZM9 12a3 3 0 1 0 6 0a3 3 0 1 0-6 0',
  dashboard:
    'M5 3.5h4a1.5 1.5 0 0 1 1.5 1.5v6A1.5 1.5 0 0 1 9 12.5H5A1.5 1.5 0 0 1 3.5 11V5A1.5 1.5 0 0 1 5 3.5ZM5 16h4a1.5 1.5 0 0 1 1.5 1.5V19A1.5 1.5 0 0 1 9 20.5H5A1.5 1.5 0 0 1 3.5 19v-1.5A1.5 1.5 0 0 1 5 16ZM15 3.5h4A1.5 1.5 0 0 1 20.5 5v1.5A1.5 1.5 0 0 1 19 8h-4a1.5 1.5 0 0 1-1.5-1.5V5A1.5 1.5 0 0 1 15 3.5ZM15 11.5h4a1.5 1.5 0 0 1 1.5 1.5v6a1.5 1.5 0 0 1-1.5 1.5h-4a1.5 1.5 0 0 1-1.5-1.5v-6a1.5 1.5 0 0 1 1.5-1.5Z',
  box: 'M12 3l8 4.5v9L12 21l-8-4.5v-9ZM4 7.5l8 4.5 8-4.5M12 12v9',
  receipt: 'M5.5 3.5h13v17l-2.2-1.6-2.1 1.6-2.2-1.6-2.2 1.6-2.1-1.6-2.2 1.6ZM9 8.5h6M9 12.5h6',
  users:
    'M5.5 8a3.5 3.5 0 1 0 7 0a3.5 3.5 0 1 0-7 0M2.5 19.5c0-3.3 2.7-5.5 6.5-5.5s6.5 2.2 6.5 5.5M15.5 4.8a3.5 3.5 0 0 1 0 6.4M18 14.5c2.2.8 3.5 2.6 3.5 5',
  truck:
    'M5 17H2.5V6H14v11H9M14 9.5h4l3.5 4V17H19M14 17h1M5 17a2 2 0 1 0 4 0a2 2 0 1 0-4 0M15 17a2 2 0 1 0 4 0a2 2 0 1 0-4 0',
  chart: 'M4 4v16h16M8.5 16v-4M13 16V7.5M17.5 16v-6',
  cog: 'M10.3 5.3L10.6 2.9L13.4 2.9L13.7 5.3L15.6 6.1L17.5 4.6L19.4 6.5L17.9 8.4L18.7 10.3L21.1 10.6L21.1 13.4L18.7 13.7L17.9 15.6L19.4 17.5L17.5 19.4L15.6 17.9L13.7 18.7L13.4 21.1L10.6 21.1L10.3 18.7L8.4 17.9L6.5 19.4L4.6 17.5L6.1 15.6L5.3 13.7L2.9 13.4L2.9 10.6L5.3 10.3L6.1 8.4L4.6 6.5L6.5 4.6L8.4 6.1ZM9.2 12a2.8 2.8 0 1 0 5.6 0a2.8 2.8 0 1 0-5.6 0',
  plus: 'M12 5v14M5 12h14',
  minus: 'M5 12h14',
  scan: 'M4 8V4h4M16 4h4v4M20 16v4h-4M8 20H4v-4M8 8v8M12 8v8M16 8v8',
  search: 'M4 10.5a6.5 6.5 0 1 0 13 0a6.5 6.5 0 1 0-13 0M15.3 15.3l5.2 5.2',
  sun: 'M8 12a4 4 0 1 0 8 0a4 4 0 1 0-8 0M12 2.5v2M12 19.5v2M2.5 12h2M19.5 12h2M5.3 5.3l1.4 1.4M17.3 17.3l1.4 1.4M5.3 18.7l1.4-1.4M17.3 6.7l1.4-1.4',
  moon: 'M20 14.3A8.3 8.3 0 1 1 9.7 4 6.8 6.8 0 0 0 20 14.3Z',
  x: 'M6 6l12 12M18 6L6 18',
  alert: 'M10.7 4.6a1.5 1.5 0 0 1 2.6 0l7.8 13.6a1.5 1.5 0 0 1-1.3 2.3H4.2a1.5 1.5 0 0 1-1.3-2.3ZM12 10v4M12 17v.1',
  check: 'M4.5 12.5l5 5 10-11',
  printer:
    'M7 8.5v-5h10v5M7 17H5a1.5 1.5 0 0 1-1.5-1.5V10A1.5 1.5 0 0 1 5 8.5h14a1.5 1.5 0 0 1 1.5 1.5v5.5A1.5 1.5 0 0 1 19 17h-2M7 14h10v6.5H7Z',
  edit: 'M4 20l1-4.5L15.9 4.6a2.1 2.1 0 0 1 3 0l.5.5a2.1 2.1 0 0 1 0 3L8.5 19ZM14 6.5l3.5 3.5',
  copy: 'M10 8.5h9a1.5 1.5 0 0 1 1.5 1.5v9a1.5 1.5 0 0 1-1.5 1.5h-9A1.5 1.5 0 0 1 8.5 19v-9A1.5 1.5 0 0 1 10 8.5ZM5 15.5A1.5 1.5 0 0 1 3.5 14V5A1.5 1.5 0 0 1 5 3.5h9A1.5 1.5 0 0 1 15.5 5',
  archive: 'M3 4.5h18v4H3ZM4.5 8.5v10A1.5 1.5 0 0 0 6 20h12a1.5 1.5 0 0 0 1.5-1.5v-10M10 12.5h4',
  restore: 'M4.6 9a8 8 0 1 1-.2 5.5M4 4.5V9h4.5',
  history: 'M3.5 12a8.5 8.5 0 1 0 17 0a8.5 8.5 0 1 0-17 0M12 7v5l3.5 2',
  adjust:
    'M3.5 8h9M17.5 8h3M3.5 16h3M11.5 16h9M12.5 8a2.5 2.5 0 1 0 5 0a2.5 2.5 0 1 0-5 0M6.5 16a2.5 2.5 0 1 0 5 0a2.5 2.5 0 1 0-5 0',
  trash:
    'M4 6.5h16M9 6.5V4h6v2.5M6 6.5l.8 12.6A1.5 1.5 0 0 0 8.3 20.5h7.4a1.5 1.5 0 0 0 1.5-1.4L18 6.5M10 10.5v6M14 10.5v6',
  download: 'M12 3.5V15M7.5 10.5l4.5 4.5 4.5-4.5M4.5 16.5v2A1.5 1.5 0 0 0 6 20h12a1.5 1.5 0 0 0 1.5-1.5v-2',
  upload: 'M12 15V3.5M7.5 8L12 3.5 16.5 8M4.5 16.5v2A1.5 1.5 0 0 0 6 20h12a1.5 1.5 0 0 0 1.5-1.5v-2',
  camera:
    'M4.5 7.5h3.2L9.5 5h5l1.8 2.5h3.2A1.5 1.5 0 0 1 21 9v9a1.5 1.5 0 0 1-1.5 1.5h-15A1.5 1.5 0 0 1 3 18V9a1.5 1.5 0 0 1 1.5-1.5ZM8.5 13a3.5 3.5 0 1 0 7 0a3.5 3.5 0 1 0-7 0',
  tag: 'M4 4h7.5l8.4 8.4a1.5 1.5 0 0 1 0 2.1l-5.4 5.4a1.5 1.5 0 0 1-2.1 0L4 11.5ZM7.6 8.2a0.6 0.6 0 1 0 1.2 0a0.6 0.6 0 1 0-1.2 0',
  out: 'M4.5 4h15M12 8.5V20M7 15l5 5 5-5',
  inn: 'M4.5 20h15M12 15.5V4M7 9l5-5 5 5',
  file: 'M13.5 3.5H7A1.5 1.5 0 0 0 5.5 5v14A1.5 1.5 0 0 0 7 20.5h10a1.5 1.5 0 0 0 1.5-1.5V8.5ZM13.5 3.5v5h5M9 12.5h6M9 16h6',
  book: 'M19 16.5V3.5H7.5A2.5 2.5 0 0 0 5 6v12.5M19 16.5H7a2 2 0 0 0 0 4h12ZM9 7.5h6M9 11h6',
  scale: 'M12 3.5v17M8 20.5h8M5 6.5h14M5 6.5L2.5 13a2.6 2.6 0 0 0 5 0ZM19 6.5L16.5 13a2.6 2.6 0 0 0 5 0Z',
  wallet:
    'M5 7h14a1.5 1.5 0 0 1 1.5 1.5v10A1.5 1.5 0 0 1 19 20H5a1.5 1.5 0 0 1-1.5-1.5V7A2.5 2.5 0 0 1 6 4.5h10.5V7M20.5 11.5H16a2 2 0 0 0 0 4h4.5',
  swap: 'M4 8h16M16 4l4 4-4 4M20 16H4M8 12l-4 4 4 4',
  arrowLeft: 'M19.5 12h-15M10.5 6l-6 6 6 6',
  arrowRight: 'M4.5 12h15M13.5 6l6 6-6 6',
  refresh: 'M19.4 9a8 8 0 1 0 .2 5.5M20 4.5V9h-4.5',
  key: 'M3.5 16.5a4 4 0 1 0 8 0a4 4 0 1 0-8 0M10.4 13.6L20 4M16.5 7.5l3 3M13 11l2 2',
  shield: 'M12 3l7.5 3v5.5c0 4.6-2.9 8-7.5 9.5-4.6-1.5-7.5-4.9-7.5-9.5V6Z',
  lock: 'M6.5 10.5h11A1.5 1.5 0 0 1 19 12v7a1.5 1.5 0 0 1-1.5 1.5h-11A1.5 1.5 0 0 1 5 19v-7a1.5 1.5 0 0 1 1.5-1.5ZM8 10.5v-3a4 4 0 0 1 8 0v3M12 14.5v2',
  unlock:
    'M6.5 10.5h11A1.5 1.5 0 0 1 19 12v7a1.5 1.5 0 0 1-1.5 1.5h-11A1.5 1.5 0 0 1 5 19v-7a1.5 1.5 0 0 1 1.5-1.5ZM8 10.5v-3a4 4 0 0 1 7.8-1.3M12 14.5v2',
  cloud: 'M7 19a4.6 4.6 0 0 1-.7-9.1 6 6 0 0 1 11.5 1.4A3.9 3.9 0 0 1 17.5 19Z',
  star: 'M12 3.5L14.4 9.4L20.7 9.9L15.9 14L17.4 20.1L12 16.8L6.6 20.1L8.1 14L3.3 9.9L9.6 9.4Z',
} as const;

/**
 * The names come from the keys of `strokes`, so a new drawing there is enough to add an icon: the
 * type and `icons` both follow. Where code asks for an `IconName`, a key that was renamed or
 * removed fails at compile time, as in the list of `DIRECTED`. A lookup in `icons` with some other
 * string does compile, but its type includes undefined, so the caller has to deal with a name that
 * has no drawing.
 */
export type IconName = keyof typeof strokes;

/** Icons that follow the direction of reading: "back" points to the right where text runs from right to left. */
const DIRECTED: ReadonlySet<string> = new Set<IconName>(['arrowLeft', 'arrowRight']);

/** Markup of each icon, in the colour of the text around it and a little larger. It is decoration: a word or a label says it. */
export const icons: Readonly<Record<IconName, string>> & Readonly<Record<string, string | undefined>> =
  Object.fromEntries(Object.entries(strokes).map(([name, path]) => [name, drawing(name, path)])) as Record<
    IconName,
    string
  >;

/** An icon made of strokes on a field of 24 by 24. */
export function drawing(name: string, path: string): string {
  // The name decides nothing but the class, and one without an entry in `strokes` is fine: it gets
  // the plain `icon`. So "arrowLeft" gives `icon icon--directed`, while "swap" gives `icon`,
  // though it has arrows too, as they point both ways. The path is the same in either case;
  // turning it round is left to whatever styles the class. `icons` calls this function while the
  // module loads, so `DIRECTED` has to stand above `icons`: a `const` that is read before its line
  // has run throws.
  const kind = DIRECTED.has(name) ? 'icon icon--directed' : 'icon';
  // The field of 24 is shown at 20 pixels, so everything shrinks by 20/24 and a stroke of 1.8
  // comes out 1.5 pixels wide, unless a style sets another size. With `fill="none"` closed shapes
  // stay outlines, so a path has to be drawn as lines, not as areas. The round caps matter for
  // very short strokes: the `v.1` at the end of `alert` is a line of 0.1, and its caps make it the
  // dot of the exclamation mark. `path` goes into the attribute as it is, without `esc`, so it
  // must be plain path data without quotes. As `aria-hidden` keeps the picture from screen
  // readers, a button that has only an icon needs a label of its own.
  return `<svg class="${kind}" width="20" height="20" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true"><path d="${path}"/></svg>`;
}
