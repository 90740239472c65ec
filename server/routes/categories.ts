/*
 * Serves a business's categories over HTTP: listing, adding, renaming and removing them. Adding
 * and renaming trim the name and have it checked before the master record is written, then answer
 * with the category read back afterwards.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { record, text } from '../http/read.ts';
import { defineRoutes, del, get, post, put } from '../http/route.ts';
import { checkCategoryName, listCategories, liveCategory, removeCategory } from '../ledger/categories.ts';
import { createMaster, editMaster } from '../ledger/masters.ts';

const category = record({ name: text(120, { min: 1 }) });

export default defineRoutes(
  get('/categories', listCategories),

  post('/categories', { body: category }, (call) => {
    // The id is made here and not sent by the caller, so the same request sent twice comes with
    // two ids.
    const id = uuidv7();
    const name = call.body.name.trim();
    // The check sees the trimmed name, which is the one that is stored.
    checkCategoryName(call, name);
    createMaster(call, 'category', id, { name });
    return liveCategory(call, id);
  }),

  put('/categories/:id', { body: category }, (call) => {
    const { id } = call.params;
    const name = call.body.name.trim();
    liveCategory(call, id);
    checkCategoryName(call, name, id);
    editMaster(call, 'category', id, { name });
    return liveCategory(call, id);
  }),

  del('/categories/:id', (call) => {
    removeCategory(call, call.params.id);
    return { id: call.params.id, deleted: true };
  }),
);
