import { anyPlace, fromServer, type Place } from '../../components/page.ts';
import { type Fields, fieldsOf, refuse } from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { validators } from '../../services/response-validators.ts';
import type { ProductEditor } from '../../shared/product-editor.ts';
import { openProduct, type ProductRecord } from './edit-product.ts';
import { openNewProduct } from './new-product.ts';

/** The editor of one item, or of a new one for null. `saved` gets the item as the server has it. */
export const productModal = (
  place: Place,
  product: ProductRecord | null,
  saved: (product: Fields) => unknown,
): Promise<void> => (product ? openProduct(place, product, saved) : openNewProduct(place, saved));

/** For who has no page of the kit around it, such as the stock screens of the shell. */
export const openProductEditor: ProductEditor['openProductEditor'] = async (product, saved, isCurrent) => {
  await productModal(anyPlace(fromServer(), isCurrent), product && identified(fieldsOf(product)), saved);
};

export const openProductEditorByIdentity: ProductEditor['openProductEditorByIdentity'] = async (
  id,
  sku,
  saved,
  isCurrent,
) => {
  if (!isDocumentId(id)) refuse(UNKNOWN);
  const place = anyPlace(fromServer(), isCurrent);
  const answer = await place.get(`/products?all=1&pageSize=50&q=${encodeURIComponent(sku)}`);
  const found = validators.array(answer, 'GET /products').map(fieldsOf);
  const [product, ...others] = found.filter((row) => row.id === id);
  if (!product || others.length > 0) return refuse('This item can’t be opened now. Open Stock again.');
  await productModal(place, identified(product), saved);
};

const UNKNOWN = 'This item can’t be opened now. Open Stock again.';

function identified(product: Fields): ProductRecord {
  const { id } = product;
  return typeof id === 'string' ? { ...product, id } : refuse(UNKNOWN);
}
