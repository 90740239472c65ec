/**
 * How the server and its devices prove to each other that they hold the same records. Both hash this text with
 * SHA-256: the ids in lower case and in the order of their code units, one a line.
 */
export const manifestText = (ids: readonly string[]): string =>
  ids
    .map((id) => id.toLowerCase())
    .sort()
    .join('\n');

/** The stock of one product as a line of the manifest. Products without stock have no line. */
export const stockLine = (productId: string, qtyScaled: bigint | number | string): string =>
  `${productId.toLowerCase()}:${qtyScaled}`;

/** What a manifest says of one kind of record. */
export interface ManifestEntry {
  count: number;
  digest: string;
}

/** Answer of `GET /api/sync/manifest`: what a book holds that was pulled up to this change. */
export interface SyncManifest {
  tenant_id: string;
  data_epoch: number;
  upto: number;
  head_seq: number;
  entities: Record<string, ManifestEntry>;
  stock: { products: number; digest: string };
}
