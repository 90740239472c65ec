/** What starts after everything else on the page, because it refines what is drawn or decides by what is there. */
import { installInOrder } from './boot/startup/units.ts';
import { browserPlatform } from './platform/browser-platform.ts';

installInOrder(browserPlatform(), [
  // Refinements of the drawn shell: phone motion, figures in full, accessibility.
  // Business access, the book's sync, the reads from the device book.
  // The hosted front end, last of all: it draws only when the shell doesn't own the page.
]);
