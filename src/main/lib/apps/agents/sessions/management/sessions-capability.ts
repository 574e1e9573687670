import * as z from 'zod';
import { waitAtMost } from '#shared/async/deadline.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import {
  unknownOperation,
  type WorkerCapability,
} from '../../../capabilities/worker-capabilities.ts';
import { readRequest, remainingMsOf } from '../../capability-requests.ts';
import type { AppSessionManagement } from './app-sessions.ts';
import { wholeNumber } from './requests.ts';

const sessionId = z.string().min(1).max(256);
const targetSchema = z.strictObject({ sessionId });
/** The list of each kind checks the rest. */
const listSchema = z.looseObject({ kind: z.enum(['agentDock', 'desk']).default('agentDock') });
const updatesSchema = z.strictObject({ updates: z.array(z.unknown()).min(1).max(100) });
const receiptSchema = z.strictObject({ sessionId, activityVersion: z.string().min(1).max(512) });
const searchSchema = z.strictObject({
  query: z.string(),
  mode: z.enum(['keyword', 'semantic']).default('keyword'),
  limit: z.number().optional(),
});
const recommendationSchema = z.strictObject({
  sessionId: sessionId.optional(),
  excludeSessionIds: z.array(sessionId).optional(),
  cursor: z.string().optional(),
  limit: wholeNumber(1, 100).default(30),
});

/** Lets the code of an application list, change, summarise and search its own sessions, and no others. */
export function createSessionsCapability(
  management: Pick<AppSessionManagement, 'nkappManagement'>,
  isCurrent: (app: Parameters<WorkerCapability>[0]) => boolean,
): WorkerCapability {
  return async (app, operation, payload, { signal, deadlineAt }) => {
    const sessions = management.nkappManagement(app, () => {
      if (isCurrent(app)) return;
      throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The application has changed');
    });
    signal.throwIfAborted();
    switch (operation) {
      case 'list': {
        const { kind, ...query } = readRequest(listSchema, payload ?? {});
        if (kind === 'desk') return sessions.listTasks(query);
        const page = sessions.list(query);
        return { ...page, hasMore: page.nextCursor !== null };
      }
      case 'update':
        return sessions.batchUpdate(readRequest(updatesSchema, payload).updates);
      case 'markRead': {
        const receipt = readRequest(receiptSchema, payload);
        return sessions.markRead(receipt.sessionId, receipt.activityVersion);
      }
      case 'summarize': {
        const target = readRequest(targetSchema, payload);
        // A model may take longer than the worker waits. The summary then appears in the next list.
        const remainingMs = Math.max(1, remainingMsOf({ deadlineAt }));
        await waitAtMost(remainingMs, sessions.summarize(target.sessionId));
        return sessions.retrieve(target.sessionId);
      }
      case 'search':
        return sessions.search(readRequest(searchSchema, payload), { signal });
      case 'recommendCleanup': {
        const { limit, ...request } = readRequest(recommendationSchema, payload ?? {});
        return sessions.recommend({ ...request, kind: 'cleanup' }, limit, signal);
      }
      default:
        throw unknownOperation(`sessions.${operation}`);
    }
  };
}
