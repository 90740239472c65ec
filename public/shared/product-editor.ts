/** The editor of stock items that the server keeps. It belongs to the stock screens and works only with a connection. */
export interface ProductEditor {
  /** Opens an empty editor for null. `saved` is called after a confirmed save, while `isCurrent` still holds. */
  openProductEditor(product: object | null, saved: () => unknown, isCurrent: () => boolean): Promise<unknown>;
  /** Reads the item from the server first; `sku` finds it there. */
  openProductEditorByIdentity(
    id: string,
    sku: string,
    saved: () => unknown,
    isCurrent: () => boolean,
  ): Promise<unknown>;
}
