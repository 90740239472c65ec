/** How far the work on a customer's asset has come. Only its invoice makes an order "invoiced". */
export const WORK_ORDER_STATUSES = [
  'estimate',
  'approved',
  'in_progress',
  'completed',
  'invoiced',
  'cancelled',
] as const;
export type WorkOrderStatus = (typeof WORK_ORDER_STATUSES)[number];

/** What people may turn an order into, first the step that usually comes. */
export const WORK_ORDER_STEPS: Readonly<Record<WorkOrderStatus, readonly WorkOrderStatus[]>> = {
  estimate: ['approved', 'cancelled'],
  approved: ['in_progress', 'completed', 'cancelled'],
  in_progress: ['completed', 'cancelled'],
  completed: ['cancelled'],
  invoiced: [],
  cancelled: [],
};
