import * as z from 'zod';
import type { OpenedTask } from '#shared/apps/alerts.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { FeedbackWindows } from './app-toasts.ts';
import { defineViewOperation, type ViewOperation } from './view-operations.ts';

/** Returns the task in which a session runs, or undefined if the application has no such session. */
type FindTask = (appId: string, sessionId: string) => OpenedTask | undefined;

const inputSchema = z.strictObject({ sessionId: z.string().min(1).max(256) });

let findTask: FindTask | undefined;

/** Lets views open the sessions of their applications. */
export function provideSessionTasks(find: FindTask): Dispose {
  findTask = find;
  return () => {
    if (findTask === find) findTask = undefined;
  };
}

/** Returns the task in which a session of the application runs, if there is one. */
export function findSessionTask(appId: string, sessionId: string): OpenedTask | undefined {
  return findTask?.(appId, sessionId);
}

/** Returns the operation with which a view takes the user to a conversation of its application. */
export function createSessionOperation(windows: FeedbackWindows): ViewOperation {
  return defineViewOperation('ui.session.open', inputSchema, ({ scope, origin }, { sessionId }) => {
    const task = findSessionTask(scope.appId, sessionId);
    if (!task) {
      throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Session not found');
    }
    const window = windows.resolveFeedbackWindow(origin);
    if (!window) throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The window has closed');
    window.send({ operation: 'ui.session.open', ...task });
  });
}
