/** Who waits for news of a business: the open event streams. */
const listeners = new Map<string, Set<() => void>>();
const woken = new Set<string>();

/** Tells the listeners that the business's feed has grown, once the transaction that is running has ended. */
export function wake(tenantId: string): void {
  if (woken.has(tenantId)) return;
  woken.add(tenantId);
  // A transaction runs without a pause, so a task that waits its turn finds it committed.
  queueMicrotask(() => {
    woken.delete(tenantId);
    for (const tell of listeners.get(tenantId) ?? []) tell();
  });
}

/** Calls back at every change until the returned function is called. */
export function listen(tenantId: string, tell: () => void): () => void {
  const ofTenant = listeners.get(tenantId) ?? new Set();
  listeners.set(tenantId, ofTenant.add(tell));
  return () => {
    ofTenant.delete(tell);
    if (ofTenant.size === 0) listeners.delete(tenantId);
  };
}
