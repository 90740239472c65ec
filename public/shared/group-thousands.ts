/** Commas between groups of three whole digits, the same on every device. Other text comes back as it is. */
export function groupThousands(amount: string): string {
  const [, whole, fraction = ''] = /^(-?\d+)(\.\d+)?$/.exec(amount) ?? [];
  return whole === undefined ? amount : whole.replace(/\B(?=(?:\d{3})+$)/g, ',') + fraction;
}
