/** The business that this page works for and the person who signed in. Holds no credential. */
export interface TenantIdentity {
  userId: string;
  email: string;
  /** The full name, where the business knows it. */
  displayName?: string;
  tenantId: string;
  /** The id of the business: the value of `tenantId`. */
  businessId: string;
  businessName: string;
  role: string;
  /** The book's currency: an ISO 4217 code in upper case. */
  currency: string;
  /** IANA name; the business day is the date there. */
  timezone: string;
  modules: string[];
  regulated_stock_requires_connection: boolean;
}

declare global {
  /** Who is signed in on this page. Its time zone follows the business's setting at once. */
  var __ZARLEN_ME__: TenantIdentity | null | undefined;
  /** Who is signed in, as the sign-in told it. */
  var __ZARLEN_AUTH_CONTEXT: TenantIdentity | null | undefined;
}
