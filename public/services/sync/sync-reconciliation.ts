/*
 * Downloads the server's log from its start, keeps the latest state of each supported record, and
 * hands that with a snapshot of this device to the installed evidence for comparison. A check
 * takes the snapshot first, then reads the log and the server's stock at the log's end. Afterwards
 * it asks again for the log's end, the data version, the session and the device's content, and
 * throws if one of them differs. A report therefore describes one state of both sides.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { stockLine } from '../../../packages/sync/manifest.ts';
import type { SyncChange, SyncPullPage } from '../../../packages/sync/wire.ts';
import { startDownload } from '../../core/save-file.ts';
import type { Platform } from '../../platform/platform.ts';
import { publish } from '../../shared/publish.ts';
import type { Uploader } from '../../shared/uploader.ts';
import { readPosition, readRecords, readShell } from './sync-reconciliation/device-snapshot.ts';
import type { ReconciliationReport, RecoveryRecord } from './sync-reconciliation-evidence.ts';

/** What this device holds of a business, as evidence. */
export interface RecoverySnapshot {
  readonly version: 2;
  readonly tenantId: string;
  readonly capturedAt: string;
  /** Of each product, in ten-thousandths. */
  readonly stockRows: readonly { readonly product_id: string; readonly quantity: string }[];
  readonly cursor: number;
  /** Operations that wait in the queue. */
  readonly pending: number;
  readonly records: readonly RecoveryRecord[];
}

export interface CheckedReport extends ReconciliationReport {
  readonly capturedAt: string;
  readonly serverCursor: number;
  /**
   * Equal to serverCursor in a finished report, because the download ends only when the cursor has
   * reached the head.
   */
  readonly serverHead: number;
  readonly dataEpoch: number;
  readonly pending: number;
}

/**
 * Compares what this device holds with the server's whole log, for whoever looks for the cause of a difference. It reads
 * and never writes, and finds out by itself when something moved meanwhile.
 */
export interface Reconciliation {
  compare: NonNullable<typeof globalThis.DodevaVyncReconciliationEvidence>['compare'];
  capture(): RecoverySnapshot;
  check(): Promise<CheckedReport>;
  /** Both files are for people who help: they hold the business's figures. */
  saveDevice(): Promise<void>;
  saveReport(): Promise<CheckedReport>;
}

declare global {
  var DodevaVyncReconciliation: Reconciliation | undefined;
}

const PAGE_SIZE = 200;
/**
 * At 200 changes a page this allows 2,000,000 changes. A log that still has more by then ends in
 * an error, not in a partial report.
 */
const MAX_PAGES = 10_000;
const MOVED = 'The books changed during the check. Check again in a moment';

export function createReconciliation({ clock }: Pick<Platform, 'clock'>): Reconciliation {
  // Read once, here: the evidence has to be on globalThis before this function runs, and a later
  // replacement isn't noticed.
  const evidence = globalThis.DodevaVyncReconciliationEvidence;
  if (!evidence) throw new Error('The reconciliation evidence must be installed first');
  const { compare, identity, supported, validStock } = evidence;

  function capture(): RecoverySnapshot {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
    // A missing book fails here too, since its undefined tenant differs from the session's.
    if (!tenantId || book?.identity.tenantId !== tenantId) {
      throw new Error('Open this shop’s books before checking them');
    }
    const records = readRecords(book, tenantId);
    const known = new Set(records.map(({ type, id }) => identity(type, id)));
    for (const record of readShell()) {
      // A shell document is added only when the device book has none of that type and id, and only
      // once if the shell repeats it. One without an id can't be matched, so it is kept each time.
      if (record.id && known.has(identity(record.type, record.id))) continue;
      records.push(record);
      if (record.id) known.add(identity(record.type, record.id));
    }
    // Nothing in a capture awaits, so records, stock, cursor and queue are read in one go, with no
    // other task in between.
    return { version: 2, tenantId, capturedAt: clock.iso(), ...readPosition(book, tenantId), records };
  }

  async function check(): Promise<CheckedReport> {
    const { ZarlenUploader: uploader, ZarlenTenantSession: session } = globalThis;
    if (!uploader?.isAuthenticated() || uploader.isEpochBlocked() || uploader.isRebuilding()) {
      throw new Error('Sign in to this book and resolve its data-version warning first');
    }
    // Taken before the first await: whatever the device book changes during the download shows up
    // against the second capture below.
    const device = capture();
    const generation = session?.generation();
    const dataEpoch = await uploader.serverEpoch();
    const { records, cursor, head } = await readLog(uploader, device.tenantId);
    const stock = await readServerStock(uploader, device.tenantId, dataEpoch, cursor, head);

    const digest = globalThis.ZarlenDeviceRebuild?.verify.idDigest;
    if (!digest) throw new Error('Recovery digest verification is unavailable');
    // Stock is compared through a count and a digest of these lines, so the device's have to be
    // built with the shared stockLine.
    const lines = device.stockRows.map(({ product_id, quantity }) => stockLine(product_id, quantity));
    const deviceStock = { products: lines.length, digest: await digest(lines) };

    // Asks for one change after the end. If the log ended at 450 and change 451 has arrived since,
    // the head no longer matches and the check stops.
    const probe = await uploader.pull(cursor, 1);
    if (probe.head !== head || probe.cursor !== cursor || probe.has_more || probe.changes.length > 0) {
      throw new Error(MOVED);
    }
    const epochNow = await uploader.serverEpoch();
    // The generation is compared as well as the tenant, so a session that was renewed for the same
    // shop is also refused.
    const isSame = session?.generation() === generation && session?.context()?.tenantId === device.tenantId;
    if (epochNow !== dataEpoch || !isSame) throw new Error('The shop or data version changed during the check');
    if (contentOf(capture()) !== contentOf(device)) {
      throw new Error('The device book changed during reconciliation; capture again');
    }
    // The log may be called complete here because readLog returns only after its last page and
    // throws otherwise.
    const report = compare(
      { ...device, stock: deviceStock, currency: session?.context()?.currency },
      { tenantId: device.tenantId, complete: true, records, stock },
    );
    const { capturedAt, pending } = device;
    return { ...report, capturedAt, serverCursor: cursor, serverHead: head, dataEpoch, pending };
  }

  /** The latest state of every record that the log tells of. */
  async function readLog(uploader: Uploader, tenantId: string) {
    // Keyed by type and id and filled in log order, so a later change replaces the earlier one and
    // a deletion removes it.
    const latest = new Map<string, RecoveryRecord>();
    let cursor = 0;
    let head: number | undefined;
    for (let pages = 0; pages < MAX_PAGES; pages += 1) {
      const page = await uploader.pull(cursor, PAGE_SIZE);
      checkPage(page, cursor);
      // The first page sets the head for the whole download. A later page with another head means
      // the log has grown, and its pages no longer describe one state.
      head ??= page.head;
      if (page.head !== head) throw new Error(MOVED);
      let previous = cursor;
      for (const change of page.changes) {
        checkChange(change, tenantId, previous, page.cursor);
        previous = change.server_seq;
        note(change);
      }
      cursor = page.cursor;
      // After checkPage, no further page means that the cursor equals the head.
      if (!page.has_more) return { records: [...latest.values()], cursor, head };
    }
    throw new Error('Recovery download did not finish');

    function note({ op_type, payload, entity_id }: SyncChange): void {
      const [type = '', operation] = op_type.split(':');
      // Types that the evidence doesn't support are left out before their payload is parsed, so
      // its content can't stop the check.
      if (!supported(type)) return;
      const told: unknown = typeof payload === 'string' ? JSON.parse(payload) : payload;
      // Of a deleted record the change may say nothing but this.
      const record = operation === 'DELETE' ? (told ?? { id: entity_id }) : told;
      if (!isRecord(record) || !isText(record.id)) throw new Error('Recovery record has no identity');
      // An update isn't merged into the earlier state: its payload is taken as the whole record.
      if (operation === 'DELETE') latest.delete(identity(type, record.id));
      else latest.set(identity(type, record.id), { ...record, id: record.id, type });
    }
  }

  async function readServerStock(uploader: Uploader, tenantId: string, epoch: number, upto: number, head: number) {
    const manifest = await uploader.get(`/sync/manifest?data_epoch=${epoch}&upto=${upto}`);
    // The stock counts only if it was worked out for the same tenant, data version, log position
    // and head as the records just read.
    const isExact =
      isRecord(manifest) &&
      manifest.tenant_id === tenantId &&
      manifest.data_epoch === epoch &&
      manifest.upto === upto &&
      manifest.head_seq === head;
    if (isExact && validStock(manifest.stock)) return manifest.stock;
    throw new Error('The server recovery manifest is incomplete or changed');
  }

  async function saveReport(): Promise<CheckedReport> {
    const report = await check();
    await save('korvel-sync-reconciliation.json', report);
    return report;
  }

  return {
    compare,
    capture,
    check,
    // Being async, this turns an error from capture into a rejected promise instead of throwing at
    // the caller.
    saveDevice: async () => save('korvel-device-recovery.json', capture()),
    saveReport,
  };
}

export const installReconciliation = (platform: Platform) =>
  publish('DodevaVyncReconciliation', createReconciliation(platform));

/**
 * Checks a page against the position it was asked from. From 0 with a head of 450, a cursor of 200
 * must say that there is more, and a cursor of 450 that there isn't. A page that promises more
 * without moving on is refused, or the same request would repeat. An empty log, with everything at
 * 0, passes.
 */
function checkPage({ changes, cursor, head, has_more }: SyncPullPage, since: number): void {
  const isWhole =
    Array.isArray(changes) &&
    Number.isSafeInteger(cursor) &&
    cursor >= since &&
    Number.isSafeInteger(head) &&
    head >= cursor &&
    has_more === cursor < head &&
    !(has_more && cursor === since);
  if (!isWhole) throw new Error('Incomplete recovery download');
}

/**
 * Sequence numbers must rise strictly and stay within the page, but may have gaps: after 200 and
 * up to 400, the numbers 201 and 205 pass, while a second 205 is refused.
 */
function checkChange({ tenant_id, server_seq, op_type }: SyncChange, tenantId: string, after: number, upto: number) {
  if (tenant_id !== tenantId || !Number.isSafeInteger(server_seq) || server_seq <= after || server_seq > upto) {
    throw new Error('Invalid recovery page identity or sequence');
  }
  // Applies to types the evidence doesn't support as well, because it runs before they are left
  // out.
  if (!/^[a-z_]+:(CREATE|UPDATE|DELETE)$/.test(op_type)) throw new Error('Unsupported financial recovery operation');
}

/** What must be the same before and after. */
const contentOf = ({ cursor, pending, records, stockRows }: RecoverySnapshot) =>
  JSON.stringify([cursor, pending, records, stockRows]);

async function save(name: string, value: object): Promise<void> {
  const text = JSON.stringify(value, null, 2);
  const type = 'application/json';
  const download = globalThis.__zarlenDownloadLocal;
  if (!download) return startDownload(new Blob([text], { type }), name);
  try {
    await download(name, text, type);
  } catch (error) {
    // A failure of this download function is logged and not passed on, so saveReport still returns
    // its report.
    console.error('Export failed', error);
  }
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';
