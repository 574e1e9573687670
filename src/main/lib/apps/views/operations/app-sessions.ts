import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { FeedbackWindows } from './app-toasts.ts';
import { defineViewOperation, type ViewOperation } from './view-operations.ts';

/** Returns the task in which a session runs, or undefined if the application has no such session. */
type FindTaskId = (appId: string, sessionId: string) => string | undefined;

const inputSchema = z.strictObject({ sessionId: z.string().min(1).max(256) });

let findTaskId: FindTaskId | undefined;

/** Lets views open the sessions of their applications. */
export function provideSessionTasks(find: FindTaskId): Dispose {
  findTaskId = find;
  return () => {
    if (findTaskId === find) findTaskId = undefined;
  };
}

/** Returns the operation with which a view takes the user to a conversation of its application. */
export function createSessionOperation(windows: FeedbackWindows): ViewOperation {
  return defineViewOperation('ui.session.open', inputSchema, ({ scope, origin }, { sessionId }) => {
    const chatId = findTaskId?.(scope.appId, sessionId);
    if (chatId === undefined) {
      throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Session not found');
    }
    const window = windows.resolveFeedbackWindow(origin);
    if (!window) throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The window has closed');
    window.send({ operation: 'ui.session.open', chatId });
  });
}
