/*
 * Checks each question about roles against the full list of roles that it should say yes to, so a
 * role too many fails as much as one too few.
 */
import { expect, test } from 'vitest';
import {
  administers,
  fullBookAllowed,
  isRole,
  keepsBooks,
  leads,
  ROLES,
  readsReports,
  seesStock,
  sells,
  worksAtCounter,
} from '../../public/shared/roles.ts';

/**
 * None of these may pass any check, not even a name in the wrong case or one that plain objects
 * inherit.
 */
const STRANGERS = ['', 'Owner', 'waiter', 'toString', null, undefined];

test.each([
  ['settles how the business works', administers, 'owner admin'],
  ['leads', leads, 'owner admin manager'],
  ['keeps the books', keepsBooks, 'owner admin manager accountant'],
  ['reads reports', readsReports, 'owner admin manager accountant viewer'],
  ['sells', sells, 'owner admin manager cashier clerk'],
  ['works at the counter', worksAtCounter, 'cashier clerk'],
  ['sees the stock', seesStock, 'owner admin manager cashier clerk employee viewer'],
  ['keeps the whole book on the device', fullBookAllowed, 'owner accountant'],
  ['belongs to a business', isRole, 'owner admin manager accountant cashier clerk employee viewer'],
])('who %s', (_work, does, who) => {
  // The filter keeps the order of ROLES, so the names in each row have to follow it.
  expect([...ROLES, ...STRANGERS].filter(does)).toEqual(who.split(' '));
});
