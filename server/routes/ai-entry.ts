import { defineRoutes, get } from '../http/route.ts';

/** Typed and spoken entries. No provider writes speech down for this server, and the pages offer other ways. */
export default defineRoutes(
  get('/ai-entry/capabilities', () => ({ external_transcription: false, reason: 'AI_NOT_CONFIGURED' })),
);
