/** What starts after everything else on the page, because it refines what is drawn or decides by what is there. */
import { installInOrder } from './boot/startup/units.ts';
import { installPageRoutes } from './modules/page-routes.ts';
import { browserPlatform } from './platform/browser-platform.ts';
import { installBusinessAccess } from './services/business-access.ts';
import { installBookOpening } from './services/hosted-book-boot.ts';
import { installHostedFrontEnd } from './services/hosted-entry.ts';
import { installInactivitySignOut } from './services/inactivity-sign-out.ts';
import { installRouteWarmUp } from './services/route-warm-up.ts';
import { installSessionTaken } from './services/session-taken.ts';

installInOrder(browserPlatform(), [
  // Refinements of the drawn shell: phone motion, figures in full, accessibility.
  // Business access, the book's sync, the reads from the device book.
  installBusinessAccess,
  installBookOpening,
  // The screens of the server, for the shell too.
  installPageRoutes,
  installRouteWarmUp,
  installInactivitySignOut,
  installSessionTaken,
  // The hosted front end, last of all: it draws only when the shell doesn't own the page.
  installHostedFrontEnd,
]);
