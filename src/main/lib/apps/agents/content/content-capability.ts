import * as z from 'zod';
import type { AgentContentInput } from '#shared/messages/agent-content-records.ts';
import { unknownOperation, type WorkerCapability } from '../../capabilities/worker-capabilities.ts';
import { readRequest } from '../capability-requests.ts';
import type { AgentContentService } from './content-service.ts';

const listSchema = z.strictObject({
  sessionId: z.string().optional(),
  cursor: z.string().optional(),
  limit: z.number().optional(),
});
const targetSchema = z.strictObject({ id: z.string() });
const contentSchema = z.strictObject({
  id: z.string(),
  title: z.string(),
  /** The service checks it. */
  content: z.custom<AgentContentInput['content']>(),
});

/** Lets the code of an application attach content to its sessions. */
export function createContentCapability(content: AgentContentService): WorkerCapability {
  return ({ appId }, operation, payload, { signal, deadlineAt }) => {
    const by = { appId, signal, deadlineAt };
    switch (operation) {
      case 'list':
        return content.list(readRequest(listSchema, payload ?? {}), by);
      case 'save':
        return content.save(readRequest(contentSchema, payload), by);
      case 'remove':
        content.remove(readRequest(targetSchema, payload).id, by);
        return null;
      case 'updateBindings':
        return content.updateBindings(payload, by);
      default:
        throw unknownOperation(`content.${operation}`);
    }
  };
}
