import { id, oneOf, optional, record, text } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { interpret, prepareInstruction } from '../ledger/instructions.ts';

/** Typed and spoken entries. No provider writes speech down for this server, and the pages offer other ways. */
export default defineRoutes(
  get('/ai-entry/capabilities', () => ({ external_transcription: false, reason: 'AI_NOT_CONFIGURED' })),

  // Whoever may do the thing itself may ask for its review.
  post(
    '/ai-entry/commands',
    { who: 'session', body: record({ text: text(2000, { min: 1 }), mode: optional(oneOf('deterministic')) }) },
    ({ body }) => interpret(body.text),
  ),

  post(
    '/ai-entry/commands/prepare',
    {
      who: 'session',
      body: record({
        command: record({ operation: text(100), entity: id }),
        selections: optional(record({ entity: optional(id) })),
      }),
    },
    (call) => {
      const { command, selections } = call.body;
      return prepareInstruction(call, command.operation, selections?.entity ?? command.entity);
    },
  ),
);
