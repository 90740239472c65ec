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

/** How far other work for a customer has come. Only its invoice makes a job "invoiced", too. */
export const JOB_STATUSES = ['draft', 'scheduled', 'in_progress', 'completed', 'invoiced', 'cancelled'] as const;
export type JobStatus = (typeof JOB_STATUSES)[number];

/** What became of a booking. */
export const BOOKING_STATUSES = ['booked', 'confirmed', 'arrived', 'completed', 'cancelled', 'no_show'] as const;
export type BookingStatus = (typeof BOOKING_STATUSES)[number];

/** Whether its time is still promised. */
export const isOpenBooking = (status: string): boolean => ['booked', 'confirmed', 'arrived'].includes(status);
