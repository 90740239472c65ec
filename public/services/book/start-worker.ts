import { createPacking, type Packing } from '../../local/packing.ts';

/** The address of each script. Making one, and giving it back, stops the page until the browser has answered. */
const addresses = new Map<string, string>();

/** Runs a script beside the page until it is stopped. The script is the same each time: what it works on is sent to it. */
export function startWorker(script: string): { readonly worker: Worker; stop(): void } {
  const address = addresses.get(script) ?? URL.createObjectURL(new Blob([script], { type: 'text/javascript' }));
  addresses.set(script, address);
  const worker = new Worker(address);
  return { worker, stop: () => worker.terminate() };
}

/**
 * Has one piece of work done beside the page, and gives what it makes. `make` goes there as text: it may use nothing but what every
 * page has. The page no longer has the buffers that are `given` to it.
 */
export async function makeBeside<Work, Made>(
  make: (work: Work, packing: Packing) => Promise<Made>,
  work: Work,
  given: ArrayBuffer[] = [],
): Promise<Made> {
  const script = `const make = ${make}, packing = (${createPacking})();
    const tell = (made) => postMessage({ made }, Array.isArray(made) ? made : []);
    onmessage = ({ data }) => make(data, packing).then(tell, () => postMessage(null));`;
  const { worker, stop } = startWorker(script);
  const answer = new Promise<Made>((resolve, reject) => {
    const fail = () => reject(new Error('The work beside the page was not done'));
    worker.onmessage = ({ data }: MessageEvent<{ readonly made: Made } | null>) => (data ? resolve(data.made) : fail());
    worker.onerror = fail;
    worker.onmessageerror = fail;
    worker.postMessage(work, given);
  });
  return answer.finally(stop);
}
