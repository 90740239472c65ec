/** The page and its parameters that the address names: "#/sales?tab=so". An address without a page means the dashboard. */
export function hashParts(): { path: string; params: URLSearchParams } {
  const [path, query] = location.hash.replace(/^#?\/?/, '').split('?');
  return { path: `/${path || 'dashboard'}`, params: new URLSearchParams(query) };
}
