/** What units that don't load the pages' HTTP client themselves ask of it. Paths are written without `/api`. */
export interface HttpClient {
  /** From the device book where that is the source, else from the server. Fails with an `ApiError`. */
  get(path: string): Promise<unknown>;
  put(path: string, body: unknown): Promise<unknown>;
}

declare global {
  var ZarlenHttpClient: HttpClient | undefined;
}
