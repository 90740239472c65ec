/** The address of each script. Making one, and giving it back, stops the page until the browser has answered. */
const addresses = new Map<string, string>();

/** Runs a script beside the page until it is stopped. The script is the same each time: what it works on is sent to it. */
export function startWorker(script: string): { readonly worker: Worker; stop(): void } {
  const address = addresses.get(script) ?? URL.createObjectURL(new Blob([script], { type: 'text/javascript' }));
  addresses.set(script, address);
  const worker = new Worker(address);
  return { worker, stop: () => worker.terminate() };
}
