/*
 * Reads the answer about one bill of materials into texts that form fields can hold. readBom takes
 * the answer apart, checks the head against BOM, from which the type Bom is derived, and passes
 * the two lists to componentOf and operationOf. Identities must be present or reading stops with
 * one shared message; other values may be missing and then become empty texts or a default.
 */
import {
  type FieldsRead,
  fieldsOf,
  isIdentityText,
  isList,
  must,
  readRows,
  recordOf,
} from '../../services/answers/answer-reading.ts';

/** One version of a bill of materials. Texts as a form shows them. */
export type Bom = FieldsRead<typeof BOM>;

export interface BomComponent {
  component_product_id: string;
  name: string;
  quantity: string;
  scrap_percent: string;
  issue_method: string;
  operation_no: string;
}

export interface BomOperation {
  operation_no: number;
  work_center_id: string;
  /** Its number and where it is done. */
  name: string;
  setup_minutes: string;
  run_minutes_per_unit: string;
  labor_rate_minor: string;
  machine_rate_minor: string;
  overhead_rate_minor: string;
}

const UNAVAILABLE = 'The actual bill of materials is unavailable.';
const named = must(isIdentityText, UNAVAILABLE);
/**
 * Null and undefined become '', while a zero stays visible as '0'.
 */
const text = (value: unknown) => String(value ?? '');

const BOM = {
  id: named,
  product_id: named,
  code: named,
  status: named,
  version: text,
  batch_size: text,
  yield_factor: text,
  scrap_percent: text,
  effective_from: text,
  effective_to: text,
};

export function readBom(answer: unknown) {
  const { bom, revision, lines, operations } = fieldsOf(answer);
  // A missing list is refused and not read as an empty one, so an incomplete answer can't pass for
  // a bill without components.
  const list = must(isList, UNAVAILABLE);
  return {
    bom: recordOf(BOM, UNAVAILABLE)(bom),
    revision: named(revision),
    lines: readRows(list(lines), componentOf, 'lines'),
    operations: readRows(list(operations), operationOf, 'operations'),
  };
}

/**
 * Scrap and issue method fall back to '0' and 'manual' when null or undefined; an empty text is
 * kept as it is.
 */
function componentOf(line: unknown): BomComponent {
  const { component_product_id, component_name, quantity, scrap_percent, issue_method, operation_no } = fieldsOf(line);
  return {
    component_product_id: named(component_product_id),
    name: text(component_name),
    quantity: text(quantity),
    scrap_percent: text(scrap_percent ?? '0'),
    issue_method: text(issue_method ?? 'manual'),
    operation_no: text(operation_no),
  };
}

function operationOf(operation: unknown): BomOperation {
  // Operation 10 with code 'CUT' and name 'Cutting' gets the name '10 · CUT Cutting'.
  const { operation_no: number, work_center_code: code, work_center_name: name, ...terms } = fieldsOf(operation);
  return {
    operation_no: Number(number),
    work_center_id: named(terms.work_center_id),
    name: `${number} · ${text(code)} ${text(name)}`,
    setup_minutes: text(terms.setup_minutes),
    run_minutes_per_unit: text(terms.run_minutes_per_unit),
    labor_rate_minor: text(terms.labor_rate_minor),
    machine_rate_minor: text(terms.machine_rate_minor),
    overhead_rate_minor: text(terms.overhead_rate_minor),
  };
}
