import type { FastifyInstance } from 'fastify';
import { StartError } from '../store/data-folder.ts';
import { answerError } from './errors.ts';

const noSchemas = () => () => {
  throw new Error('Routes here have readers, and no schemas');
};
/** What the door and its clerks have in common. The framework's libraries for schemas, which nobody needs here, load slowly. */
export const HTTP_TERMS = {
  forceCloseConnections: true,
  frameworkErrors: answerError,
  schemaController: { compilersFactory: { buildValidator: noSchemas, buildSerializer: noSchemas } },
};

/** Opens the port and gives the address. What a person can mend is said in one sentence. */
export async function listenAt(app: FastifyInstance, port: number): Promise<string> {
  try {
    return await app.listen({ port, host: '127.0.0.1' });
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    const other = 'Set ZARLEN_PORT to a free number between 1024 and 65535.';
    if (code === 'EADDRINUSE') {
      throw new StartError('PORT_TAKEN', `Port ${port} is taken by another program. ${other}`, error);
    }
    if (!['EACCES', 'ERR_SOCKET_BAD_PORT'].includes(code)) throw error;
    throw new StartError('PORT_UNUSABLE', `This port can't be used. ${other}`, error);
  }
}
