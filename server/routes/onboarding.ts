import { BUSINESS_TYPES } from '../business/business-types.ts';
import { chooseModules, moduleId } from '../business/modules.ts';
import { saveSettings } from '../business/settings.ts';
import { list, oneOf, record } from '../http/read.ts';
import { defineRoutes, post } from '../http/route.ts';

const startingSet = record({
  business_type: oneOf(...BUSINESS_TYPES.map(({ id }) => id)),
  modules: list(moduleId, { max: 50 }),
});

export default defineRoutes(
  // Says what the business does and makes these its optional modules; the others are switched off.
  post('/onboarding', { body: startingSet }, (call) => {
    const { business_type, modules } = call.body;
    const enabled = chooseModules(call, modules);
    saveSettings(call, { business_type });
    return { business_type, enabled };
  }),
);
