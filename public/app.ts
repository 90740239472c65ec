/** What starts after everything else on the page, because it refines what is drawn or decides by what is there. */
import { installInOrder } from './boot/startup/units.ts';
import { installPageRoutes } from './modules/page-routes.ts';
import { browserPlatform } from './platform/browser-platform.ts';
import { installBusinessAccess } from './services/business-access.ts';
import { installRouteWarmUp } from './services/frame/route-warm-up.ts';
import { installBookOpening } from './services/offline/hosted-book-boot.ts';
import { installInactivitySignOut } from './services/session/inactivity-sign-out.ts';
import { installSessionTaken } from './services/session/session-taken.ts';
import { installHostedFrontEnd } from './services/staff/hosted-entry.ts';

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
