/** One read that a sale form needs, as it stands. */
export interface ReferenceSlot<Value = unknown> {
  readonly name: string;
  readonly path: string;
  status: 'loading' | 'ready' | 'error' | 'paused';
  /** Where the value came from: "server", "device" or what the form's own reader says. Nothing without a value. */
  source: string | null;
  value: Value | null;
  error: ReadFailure | null;
  /** Why the server could not be asked, while the device's value stands in. */
  refreshError: ReadFailure | null;
}

export interface ReadFailure {
  message: string;
  status?: number | undefined;
  code?: string | undefined;
}

export interface ReferenceLoadOptions {
  read(path: string, options: { signal: AbortSignal }): Promise<unknown>;
  /** Asks the device book at the same time. */
  deviceRead?: ((path: string) => Promise<unknown>) | undefined;
  readSource?: ((answer: unknown) => string) | undefined;
  /** False once the form no longer wants anything. */
  current(): boolean;
  changed(slot: ReferenceSlot): void;
}

/** The reads of a sale form by name. Each goes its own way; nothing is kept between forms. */
export interface ReferenceLoads<References> {
  /** Starts a read, or starts it again. Ends when the read has; a failure shows in the slot. */
  load<Name extends keyof References & string>(
    name: Name,
    path: string,
    validate: (answer: unknown) => References[Name],
  ): Promise<void>;
  ready(name: keyof References): boolean;
  value<Name extends keyof References>(name: Name): References[Name] | null;
  slot<Name extends keyof References>(name: Name): ReferenceSlot<References[Name]> | undefined;
  pause(): void;
  /** Loads again whatever `pause` found. */
  resume(): void;
  retry(name: keyof References): Promise<void>;
  close(): void;
}

export function saleReferenceLoads<References>(options: ReferenceLoadOptions): ReferenceLoads<References> {
  const { read, deviceRead, readSource = () => 'server', current, changed } = options;
  const slots: { [Name in keyof References]?: ReferenceSlot<References[Name]> } = {};
  const reads = new Map<keyof References, StartedRead>();
  let isOpen = true;

  async function load<Name extends keyof References & string>(
    name: Name,
    path: string,
    validate: (answer: unknown) => References[Name],
  ): Promise<void> {
    if (!isOpen) return;
    reads.get(name)?.cancel.abort();
    const cancel = new AbortController();
    const slot: ReferenceSlot<References[Name]> = { name, path, status: 'loading', ...EMPTY };
    slots[name] = slot;
    reads.set(name, { slot, cancel, isPaused: false, again: () => load(name, path, validate) });

    /** What comes too late, or for a form that has gone, changes nothing. */
    const show = (change: Partial<ReferenceSlot<References[Name]>>) => {
      if (!isOpen || !current() || cancel.signal.aborted) return;
      changed(Object.assign(slot, change));
    };

    async function readDevice(ask: (path: string) => Promise<unknown>): Promise<void> {
      const value = validate(await ask(path));
      if (slot.source || isAccessRefusal(slot.error)) return;
      show({ status: 'ready', source: 'device', value, error: null, refreshError: slot.error });
    }

    async function readServer(): Promise<void> {
      const answer = await read(path, { signal: cancel.signal });
      try {
        show({ ...EMPTY, status: 'ready', source: readSource(answer), value: validate(answer) });
      } catch (error) {
        show({ ...EMPTY, status: 'error', error: failure(error) });
      }
    }

    show({});
    await null;
    if (deviceRead) readDevice(deviceRead).catch(() => {});
    await readServer().catch((reason: unknown) => {
      const error = failure(reason);
      if (slot.source && !isAccessRefusal(error)) show({ refreshError: error });
      else show({ ...EMPTY, status: 'error', error });
    });
  }

  return {
    load,
    ready: (name) => slots[name]?.status === 'ready',
    value: (name) => slots[name]?.value ?? null,
    slot: (name) => slots[name],
    pause() {
      for (const started of reads.values()) {
        started.cancel.abort();
        started.isPaused = true;
        if (started.slot.status === 'loading') started.slot.status = 'paused';
      }
    },
    resume() {
      for (const started of [...reads.values()]) if (started.isPaused) void started.again();
    },
    retry: async (name) => reads.get(name)?.again(),
    close() {
      isOpen = false;
      for (const { cancel } of reads.values()) cancel.abort();
    },
  };
}

interface StartedRead {
  slot: Pick<ReferenceSlot, 'status'>;
  cancel: AbortController;
  isPaused: boolean;
  again(): Promise<void>;
}

const EMPTY = { source: null, value: null, error: null, refreshError: null };

/** The server's word that this person may not read: the device's copy never stands in for it. */
function isAccessRefusal(error: ReadFailure | null): boolean {
  return error?.status === 401 || error?.status === 403;
}

function failure(error: unknown): ReadFailure {
  return error instanceof Error ? error : new Error(String(error));
}
