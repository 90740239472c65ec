import { nameKey } from '../../../public/shared/own-codes.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { findMaster } from '../masters.ts';

export interface Listed {
  readonly name: string;
  readonly sku?: string | null | undefined;
  readonly barcode?: string | null | undefined;
}

interface Owner {
  readonly id: string;
  readonly name: string;
}

/**
 * Whose barcode it is, for every list of goods. A form asks whether two items are to have one barcode; in a list, the name was
 * corrected, or two things bear one code, and the till would have the stock twice or ask at every sale.
 */
export function barcodeOwners(call: LedgerCall) {
  const { book, tenant } = call;
  let owners: Map<string, Owner> | undefined;
  const read = () =>
    new Map(
      book
        .all(
          "SELECT id, sku, barcode, name FROM products WHERE tenant_id = ? AND active = 1 AND sync_state <> 'deleted'",
          [tenant.id],
        )
        .flatMap(({ id, sku, barcode, name }) =>
          [sku, barcode].map((code) => [String(code ?? ''), { id: String(id), name: String(name) }] as const),
        ),
    );

  const ownerOf = (code: string | null | undefined): Owner | undefined => {
    owners ??= read();
    return code ? owners.get(code) : undefined;
  };

  return {
    /** The item that a row means whose own code nobody knows. Refuses the barcode of another one. */
    meantBy({ name, sku, barcode }: Listed): string | undefined {
      const [scanned, coded] = [ownerOf(barcode), ownerOf(sku)];
      const isOther = (owner: Owner | undefined) => owner && nameKey(owner.name) !== nameKey(name);
      if (scanned && isOther(scanned)) refuseTaken(barcode, scanned);
      if (coded && isOther(coded)) refuseCode(sku, coded);
      return (scanned ?? coded)?.id;
    },
    /** Refuses to give a known item the barcode of another one. */
    needOwn(id: string, barcode: string | undefined): void {
      const owner = ownerOf(barcode);
      if (owner && owner.id !== id && findMaster(call, 'product', id)?.barcode !== barcode) refuseTaken(barcode, owner);
    },
    add(id: string, name: string, ...codes: readonly (string | null | undefined)[]): void {
      for (const code of codes) if (code) owners?.set(code, { id, name });
    },
  };
}

/** Refuses the code of another item, which may be its barcode. */
export const refuseCode = (code: string | null | undefined, { name }: Pick<Owner, 'name'>): never =>
  refuse(409, 'SKU_TAKEN', [
    'The code {code} belongs to {name}. Write that name in the file, or give this item another code.',
    { code: code ?? '', name },
  ]);

const refuseTaken = (code: string | null | undefined, { name }: Owner): never =>
  refuse(409, 'BARCODE_TAKEN', [
    'The barcode {code} belongs to {name}. Write that name in the file, or leave the barcode out.',
    { code: code ?? '', name },
  ]);
