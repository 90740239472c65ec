import type { SqlValue } from '../../packages/database/sqlite-like.ts';
import {
  addLayer,
  asOne,
  averageLayers,
  changeLayer,
  consumptionsOf,
  type Id,
  insertRow,
  type Layer,
  type NewLayer,
  ONE,
  ONLY_BUSINESS,
  openLayers,
  readStock,
  STOCK,
  type Statements,
  shrinkConsumption,
  toStock,
} from './inventory-layers.ts';
import { type ExactMoney, pageMoney } from './money.ts';
import { publish } from './publish.ts';

const METHODS = ['FIFO', 'LIFO', 'WAC'] as const;
export type ValuationMethod = (typeof METHODS)[number];

/**
 * Values stock by what it cost when it came: first in first out, last in first out, or at the weighted average. A later
 * change of price never alters the cost of what was sold. Costs are minor units, quantities have up to four decimals;
 * every call is done as a whole or not at all. A business without an id is number 1.
 */
export interface InventoryValuation {
  METHODS: readonly ValuationMethod[];
  /** What IAS 2 doesn't permit. */
  IFRS_PROHIBITED: readonly string[];
  getMethod(db: Statements): ValuationMethod;
  /** Holds from the next consumption of each product on. */
  setMethod(db: Statements, method: unknown): MethodChoice;
  /** Gives the id of the new layer. */
  receiveStock(db: Statements, receipt: StockReceipt): number;
  consumeStock(db: Statements, consumption: StockConsumption): ConsumptionResult;
  /** Puts back what a document consumed: all of it, or a quantity, from the last draw on. */
  reverseConsumption(db: Statements, reversal: ConsumptionReversal): ReversalResult;
  availableQty(db: Statements, tenantId: Id | undefined, productId: Id): number;
  wacUnitCostMinor(db: Statements, tenantId: Id | undefined, productId: Id): number;
  valuationReport(db: Statements, tenantId?: Id): ValuationReport;
}

export interface MethodChoice {
  method: string;
  ifrs_compliant: boolean;
}

export interface StockReceipt extends NewLayer {
  qty: string | number;
  /** In major units; read only without `unit_cost_minor`. */
  unit_cost?: string | number | null | undefined;
  unit_cost_minor?: string | number | null | undefined;
}

export interface StockConsumption extends Pick<NewLayer, 'tenant_id' | 'product_id' | 'source_type' | 'source_id'> {
  qty: string | number;
  /** The configured one when absent. */
  method?: string | null | undefined;
  /** Takes more than there is, at the average cost. */
  allowShort?: boolean | undefined;
}

export interface ConsumptionReversal {
  tenant_id?: Id | undefined;
  source_type: string;
  source_id: Id;
  qty?: string | number | null | undefined;
  product_id?: Id | null | undefined;
}

export interface Draw {
  /** Null for what wasn't there. */
  layer_id: number | null;
  qty: number;
  unit_cost_minor: number;
  total_cost_minor: number;
  received_at?: string;
  shortfall?: true;
}

export interface ConsumptionResult extends MethodChoice {
  total_cost_minor: number;
  /** In major units, to be shown. */
  total_cost: number;
  unit_cost_minor: number;
  consumptions: Draw[];
}

export interface ReversalResult {
  total_cost_minor: number;
  total_cost: number;
  restored: number;
}

export interface ValuationReport {
  method: ValuationMethod;
  items: ValuedProduct[];
  total_value_minor: number;
  total_value: number;
}

export interface ValuedProduct {
  product_id: SqlValue;
  name: SqlValue;
  sku: SqlValue;
  qty: number;
  value_minor: number;
  value: number;
  unit_cost: number;
}

declare global {
  var InventoryValuation: InventoryValuation | undefined;
}

export const installInventoryValuation = () => publish('InventoryValuation', createInventoryValuation(pageMoney()));

const IFRS_PROHIBITED: readonly string[] = ['LIFO'];

/** Works on any database that holds `COST_LAYER_TABLES` beside `settings` and `products`. */
export function createInventoryValuation(money: ExactMoney): InventoryValuation {
  const costOf = (unitCost: number, quantity: number) => money.mul(unitCost, quantity / ONE);

  /** In ten-thousandths. More decimals are refused here, before anything is written. */
  function readQuantity(qty: string | number, what: string): number {
    const quantity = money.timesQty(ONE, qty);
    if (quantity <= 0) throw new Error(`${what} quantity must be greater than zero`);
    return quantity;
  }

  const valuation: InventoryValuation = {
    METHODS,
    IFRS_PROHIBITED,

    getMethod(db) {
      try {
        const row = db.prepare("SELECT value FROM settings WHERE key = 'valuation_method'").get();
        return METHODS.find((method) => method === row?.value) ?? 'FIFO';
      } catch {
        return 'FIFO';
      }
    },

    setMethod(db, given) {
      const method = METHODS.find((known) => known === String(given ?? '').toUpperCase());
      if (!method) throw new Error(`Unknown valuation method: ${given}`);
      db.prepare("INSERT OR REPLACE INTO settings (key, value) VALUES ('valuation_method', ?)").run(method);
      return choose(method);
    },

    receiveStock(db, { qty, unit_cost, unit_cost_minor, ...layer }) {
      const quantity = readQuantity(qty, 'Receipt');
      const unitCost = Math.trunc(Number(unit_cost_minor ?? money.toMinor(unit_cost)));
      if (!(unitCost >= 0)) throw new Error('Unit cost cannot be negative');
      return addLayer(db, layer, quantity, unitCost);
    },

    consumeStock(db, { tenant_id = ONLY_BUSINESS, product_id, qty, allowShort = false, ...terms }) {
      const wanted = readQuantity(qty, 'Consumption');
      const method = terms.method || valuation.getMethod(db);
      const { quantity: available, averageCost } = readStock(db, tenant_id, product_id);
      if (available < wanted && !allowShort) {
        throw new Error(
          `Insufficient costed stock for product ${product_id}: need ${wanted / ONE}, have ${available / ONE}`,
        );
      }
      return asOne(db, () => {
        if (method === 'WAC') averageLayers(db, tenant_id, product_id, averageCost);
        const draws = drawLayers(db, openLayers(db, tenant_id, product_id, method === 'LIFO'), wanted);
        if (available < wanted) draws.push(shortfall(wanted - available, averageCost));
        for (const { layer_id, qty, unit_cost_minor, total_cost_minor } of draws) {
          const { source_type = null, source_id = null } = terms;
          const draw = { layer_id, qty, unit_cost_minor, total_cost_minor, source_type, source_id };
          insertRow(db, 'cost_consumptions', { tenant_id, product_id, ...draw });
        }
        const total = money.add(...draws.map((draw) => draw.total_cost_minor));
        return {
          ...choose(method),
          total_cost_minor: total,
          total_cost: money.toMajor(total),
          unit_cost_minor: money.divideByQty(total, qty),
          consumptions: draws,
        };
      });
    },

    reverseConsumption(db, { tenant_id = ONLY_BUSINESS, source_type, source_id, qty, product_id }) {
      const draws = consumptionsOf(db, tenant_id, source_type, source_id);
      const wanted = qty === undefined || qty === null ? Infinity : money.timesQty(ONE, qty);
      return asOne(db, () => {
        let [restored, total] = [0, 0];
        for (const draw of draws) {
          const { productId, layerId, quantity, unitCost, cost } = draw;
          const part = Math.min(wanted - restored, quantity);
          if (part <= 0 || (product_id ?? productId) !== productId) continue;
          // The last part takes what the others left of the cost.
          const partCost = part === quantity ? cost : costOf(unitCost, part);
          shrinkConsumption(db, draw, part, partCost);
          if (layerId !== null) changeLayer(db, layerId, part);
          else addLayer(db, { tenant_id, product_id: productId, source_type, source_id }, part, unitCost);
          restored += part;
          total += partCost;
        }
        return { total_cost_minor: total, total_cost: money.toMajor(total), restored: restored / ONE };
      });
    },

    availableQty: (db, tenantId = ONLY_BUSINESS, productId) => readStock(db, tenantId, productId).quantity / ONE,
    wacUnitCostMinor: (db, tenantId = ONLY_BUSINESS, productId) => readStock(db, tenantId, productId).averageCost,

    valuationReport(db, tenantId = ONLY_BUSINESS) {
      const items = db
        .prepare(
          `SELECT p.id, p.name, p.sku, ${STOCK}
           FROM products p LEFT JOIN cost_layers l ON l.product_id = p.id AND l.tenant_id = p.tenant_id
           WHERE p.tenant_id = ? GROUP BY p.id ORDER BY p.name`,
        )
        .all(tenantId)
        .map((row): ValuedProduct => {
          const { quantity, value } = toStock(row);
          return {
            product_id: row.id ?? null,
            name: row.name ?? null,
            sku: row.sku ?? null,
            qty: quantity / ONE,
            value_minor: value,
            value: money.toMajor(value),
            unit_cost: quantity > 0 ? money.toMajor(money.divideByQty(value, quantity / ONE)) : 0,
          };
        });
      const total = money.add(...items.map((item) => item.value_minor));
      return { method: valuation.getMethod(db), items, total_value_minor: total, total_value: money.toMajor(total) };
    },
  };

  function drawLayers(db: Statements, layers: readonly Layer[], wanted: number): Draw[] {
    let missing = wanted;
    return layers.flatMap(({ id, receivedAt, unitCost, taken, left }) => {
      const part = Math.min(missing, left);
      if (part === 0) return [];
      missing -= part;
      changeLayer(db, id, -part);
      // Whole things cost whole units, so of what was taken before only the fraction counts.
      const before = ((taken % ONE) + ONE) % ONE;
      return {
        layer_id: id,
        qty: part / ONE,
        unit_cost_minor: unitCost,
        // The parts of a layer cost together what the layer cost, however it was split.
        total_cost_minor: costOf(unitCost, before + part) - costOf(unitCost, before),
        received_at: receivedAt,
      };
    });
  }

  const shortfall = (quantity: number, unitCost: number): Draw => ({
    layer_id: null,
    qty: quantity / ONE,
    unit_cost_minor: unitCost,
    total_cost_minor: costOf(unitCost, quantity),
    shortfall: true,
  });

  return valuation;
}

const choose = (method: string): MethodChoice => ({ method, ifrs_compliant: !IFRS_PROHIBITED.includes(method) });
