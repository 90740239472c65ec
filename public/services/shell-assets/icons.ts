import { drawing, icons as kit } from '../../core/icons.ts';

/** The icons of the kit, and those that only the frame of the shell needs. */
export const icons = {
  ...kit,
  bell: drawing('bell', 'M6 16.5V11a6 6 0 0 1 12 0v5.5l1.5 2h-15ZM10 21h4'),
  dots: drawing(
    'dots',
    'M4 12a1 1 0 1 0 2 0a1 1 0 1 0-2 0ZM11 12a1 1 0 1 0 2 0a1 1 0 1 0-2 0ZM18 12a1 1 0 1 0 2 0a1 1 0 1 0-2 0Z',
  ),
  globe: drawing('globe', 'M3.5 12a8.5 8.5 0 1 0 17 0a8.5 8.5 0 1 0-17 0M3.5 12h17M12 3.5c5 5 5 12 0 17-5-5-5-12 0-17'),
  home: drawing('home', 'M4 11l8-7 8 7M6 9.5V20h4.5v-5.5h3V20H18V9.5'),
  menu: drawing('menu', 'M4 6.5h16M4 12h16M4 17.5h16'),
  mic: drawing('mic', 'M9 6.5a3 3 0 0 1 6 0V11a3 3 0 0 1-6 0ZM5.5 11a6.5 6.5 0 0 0 13 0M12 17.5V21M9 21h6'),
  store: drawing(
    'store',
    'M4.5 10v10h15V10M3.5 9.5L5.5 4h13l2 5.5a2.8 2.8 0 0 1-5.6 0 2.8 2.8 0 0 1-5.7 0 2.8 2.8 0 0 1-5.7 0ZM9.5 20v-5.5h5V20',
  ),
};
