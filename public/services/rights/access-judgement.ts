import type { AccessPolicy, BusinessAccess } from '../../shared/business-access.ts';
import {
  capabilityRefusal,
  featureForPath,
  REPORT_DOCUMENT_SOURCES,
  requestCapabilityKeys,
} from '../../shared/business-capabilities.ts';
import { opensWith, pageOf } from '../../shared/pages.ts';
import type { TenantIdentity } from '../../shared/tenant-identity.ts';

/** What the person may do by the policy that is held now. Without a person everything is open, without a policy nothing. */
export interface AccessJudgement extends Pick<BusinessAccess, 'may' | 'mayAction' | 'pageAllowed' | 'reportAllowed'> {
  /** As `may`, for the few dozen requests without a body that each drawing asks about: it keeps what they need. */
  mayOpen(method: string, path: string): boolean;
}

export function judgeAccess(
  identity: () => TenantIdentity | null,
  snapshot: () => AccessPolicy | null,
): AccessJudgement {
  function holdsAll(keys: readonly string[]): boolean {
    const access = snapshot();
    if (!access || capabilityRefusal(access.policy, identity()?.role || 'unknown', keys)) return false;
    return keys.every((key) => access.allowed.includes(key));
  }

  const may = (method: string, path: string, body?: unknown) =>
    identity() ? holdsAll(requestCapabilityKeys(method, path, body)) : true;

  /** To find the feature of a request takes a look at all paths. */
  const keysOfPages = new Map<string, readonly string[]>();
  function mayOpen(method: string, path: string): boolean {
    if (!identity()) return true;
    const name = `${method} ${path}`;
    const keys = keysOfPages.get(name) ?? requestCapabilityKeys(method, path);
    keysOfPages.set(name, keys);
    return holdsAll(keys);
  }

  const mayAction = (feature: string, action: string) => holdsAll([`${feature}.${action}`]);

  function pageAllowed(id: string, path?: string): boolean {
    const page = pageOf(id);
    if (!page) return !path || may('GET', path);
    // Everybody may open the dashboard, where they begin. It shows only what they may see.
    return id === 'dashboard' || opensWith({ may: mayOpen, permissions: snapshot()?.permissions }, page);
  }

  function reportAllowed(report: string, actions: readonly string[] = ['view']): boolean {
    const sources = Object.hasOwn(REPORT_DOCUMENT_SOURCES, report) ? REPORT_DOCUMENT_SOURCES[report] : undefined;
    const features = sources?.map((path) => featureForPath(path) ?? '');
    return features?.every((feature) => actions.every((action) => mayAction(feature, action))) ?? false;
  }

  return { may, mayOpen, mayAction, pageAllowed, reportAllowed };
}
