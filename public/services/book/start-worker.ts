/** Runs a script beside the page until it is stopped. */
export function startWorker(script: string): { readonly worker: Worker; stop(): void } {
  const address = URL.createObjectURL(new Blob([script], { type: 'text/javascript' }));
  const worker = new Worker(address);
  return {
    worker,
    stop() {
      worker.terminate();
      URL.revokeObjectURL(address);
    },
  };
}
