import { product, version } from '../../package.json';
import { publish } from './publish.ts';

/** Which product and version this is, for people and support. It is no part of the release that a page belongs to. */
export interface ProductIdentity {
  readonly productName: string;
  readonly version: string;
  readonly androidVersionCode: number;
}

declare global {
  var ZarlenProductIdentity: ProductIdentity | undefined;
}

publish('ZarlenProductIdentity', {
  productName: product.name,
  version,
  androidVersionCode: product.androidVersionCode,
});
