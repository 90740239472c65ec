/**
 * What is told: the business's feed has grown, or sales have other taxes, services, open days or another main bank, a
 * correction waits for approval or was decided, somebody has another role or the business other modules, or the books turned out to be
 * of an earlier day. Devices ask for these. Whatever somebody does is `work`: pages that show it read it again.
 */
export type News = 'change' | 'work' | 'tax' | 'approval' | 'rights' | 'put-back';

/** Who waits for news of a business: the open event streams. */
const listeners = new Map<string, Set<Listener>>();
type Listener = (news: News, tenantId: string) => void;
/** In place of a business: who listens hears of every one. */
export const ALL = '*';
const woken = new Set<string>();

/** Tells the listeners of the business, once the transaction that is running has ended. */
export function wake(tenantId: string, news: News = 'change'): void {
  const call = `${news} ${tenantId}`;
  if (woken.has(call)) return;
  woken.add(call);
  // A transaction runs without a pause, so a task that waits its turn finds it committed.
  queueMicrotask(() => {
    woken.delete(call);
    for (const who of [tenantId, ALL]) for (const tell of listeners.get(who) ?? []) tell(news, tenantId);
  });
}

/** Calls back at every change until the returned function is called. */
export function listen(tenantId: string, tell: Listener): () => void {
  const ofTenant = listeners.get(tenantId) ?? new Set();
  listeners.set(tenantId, ofTenant.add(tell));
  return () => {
    ofTenant.delete(tell);
    if (ofTenant.size === 0) listeners.delete(tenantId);
  };
}
