import type { CapabilityPolicy, featureForPath } from './business-capabilities.ts';
import type { TenantIdentity } from './tenant-identity.ts';

/** The rights of the signed-in role, as the server confirmed them last. */
export interface AccessPolicy {
  readonly policy: CapabilityPolicy;
  /** Capability keys. */
  readonly allowed: readonly string[];
  /** Route permissions; absent in a policy from before the server listed them. */
  readonly permissions?: readonly string[];
  /** The person's role as it is now. */
  readonly role?: string;
}

/**
 * What the person may see and do in the business, asked before a screen offers it. The server tests every request again.
 * Without a policy a signed-in person may do nothing, and before the sign-in nothing is refused.
 */
export interface BusinessAccess {
  /** Null before a policy has loaded. The object stays the same as long as nothing in it changes. */
  snapshot(): AccessPolicy | null;
  /** Whether the role may make this request. The path is without `/api`. */
  may(method: string, path: string, body?: unknown): boolean;
  /** Whether the role may do this with a feature, such as "print" with "sales.invoices". */
  mayAction(feature: string, action: string): boolean;
  pageAllowed(page: string, path?: string): boolean;
  /** Whether the role may do all of this with everything that the report is made of. Without actions: look at it. */
  reportAllowed(report: string, actions?: readonly string[]): boolean;
  featureForPath: typeof featureForPath;
  /** Somebody has signed in. The answer is on its way while their books open, whose first page is then drawn with it. */
  askEarly(person: Pick<TenantIdentity, 'tenantId' | 'userId' | 'role'>): void;
  /**
   * Call it just before something is printed or leaves the device: the server is asked about this one action. Fails with a
   * sentence for the person. Offline, the last policy decides for those who keep the whole book.
   */
  authorize(feature: string, action: string, options?: { offline?: boolean }): Promise<void>;
  /** Asks the server again: what was asked before doesn't count. Gives the policy now in force, or null. Never fails. */
  refresh(): Promise<AccessPolicy | null>;
  /** Lets go of the policy and, unless told otherwise, of its copy on this device. */
  reset(erase?: boolean): void;
  /** Takes away what the role may not use: on the whole page, or in these parts of it. */
  apply(roots?: Iterable<ParentNode>): void;
}

declare global {
  var ZarlenBusinessAccess: BusinessAccess | undefined;
}
