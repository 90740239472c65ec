/** How much of what waits for the server would be lost with this page. */
export const keptByPage = (): number =>
  (globalThis.ZarlenOfflineCommands?.keptByPage() ?? 0) + (globalThis.ZarlenRestaurantOrders?.keptByPage() ?? 0);
