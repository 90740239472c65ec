import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { searchedText, textFinder } from '../../public/shared/search-text.ts';
import type { Migration } from '../store/migrations.ts';

const TEXTS = ['name', 'sku', 'barcode', 'brand'];

const keep = (which: string) => `
  INSERT INTO server_goods_texts (id, ${TEXTS}, is_in_use)
  SELECT p.id, p.name, p.sku, p.barcode, s.brand, p.active = 1 AND p.sync_state <> 'deleted'
  FROM products p LEFT JOIN server_products s ON s.id = p.id WHERE ${which}
  ON CONFLICT (id) DO UPDATE SET ${[...TEXTS, 'is_in_use'].map((column) => `${column} = excluded.${column}`)};`;

const SHOWN = ['name', 'sku', 'barcode', 'active', 'sync_state'];
const shownIn = (row: string) => SHOWN.map((column) => `${row}.${column}`);

/**
 * The texts by which goods are found. A search reads them all, and in their own tables they lie among ten times as much. The book
 * keeps them itself, whatever writes to it.
 */
export const goodsTextsMigration: Migration = {
  id: '2026-12-31 texts of goods',
  sql: `
    CREATE TABLE server_goods_texts (
      id TEXT PRIMARY KEY,
${TEXTS.map((text) => `      ${text} TEXT,`).join('\n')}
      is_in_use INTEGER
    ) WITHOUT ROWID;
    CREATE TRIGGER server_goods_texts_new AFTER INSERT ON products BEGIN ${keep('p.id = NEW.id')} END;
    CREATE TRIGGER server_goods_texts_changed AFTER UPDATE OF ${SHOWN} ON products
    WHEN (${shownIn('OLD')}) IS NOT (${shownIn('NEW')}) BEGIN ${keep('p.id = NEW.id')} END;
    CREATE TRIGGER server_goods_texts_gone AFTER DELETE ON products
    BEGIN DELETE FROM server_goods_texts WHERE id = OLD.id; END;
    CREATE TRIGGER server_goods_texts_branded AFTER INSERT ON server_products
    BEGIN UPDATE server_goods_texts SET brand = NEW.brand WHERE id = NEW.id; END;
    CREATE TRIGGER server_goods_texts_rebranded AFTER UPDATE OF brand ON server_products
    BEGIN UPDATE server_goods_texts SET brand = NEW.brand WHERE id = NEW.id; END;`,
  run: keepGoodsTexts,
};

/** Writes all of them anew. */
export function keepGoodsTexts(book: SqliteLike): void {
  book.run('DELETE FROM server_goods_texts');
  book.run(keep('true'));
}

/** For a list of goods: what it looks for its text in. */
export const GOODS_TEXTS = `(SELECT id, ${TEXTS.map((text) => `COALESCE(${text}, '')`).join(` || ' ' || `)} AS text FROM server_goods_texts)`;

/** For a search of goods alone. The later they were entered, the higher their `rowid`. */
export const SEARCHED_GOODS = `(
  SELECT g.*, ?1 AS tenant_id, (SELECT p.rowid FROM products p WHERE p.id = g.id) AS rowid FROM server_goods_texts g)`;

/** The ids of the goods that have this in their name, or as a whole code. */
export function goodsMeant({ book }: { readonly book: SqliteLike }, typed: string): string {
  const holds = textFinder(typed);
  const read = book.get(
    `SELECT json_group_array(json_array(id, name, is_meant)) AS goods FROM (
       SELECT id, name, name LIKE ?1 ESCAPE '\\' OR sku = ?2 COLLATE NOCASE OR barcode = ?2 AS is_meant
       FROM server_goods_texts) WHERE is_meant OR name GLOB '*[^ -~]*'`,
    [`%${searchedText(typed).replace(/[\\%_]/g, '\\$&')}%`, typed.trim()],
  );
  const goods: [id: string, name: string, isMeant: 0 | 1 | null][] = JSON.parse(String(read?.goods));
  return JSON.stringify(goods.flatMap(([id, name, isMeant]) => (isMeant || holds(name) ? id : [])));
}
