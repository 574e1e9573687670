import * as z from 'zod';
import type { OpenedTask } from '#shared/apps/alerts.ts';
import { AgentCapabilityError, type SessionReference } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { FeedbackWindows } from './app-toasts.ts';
import { defineViewOperation, type ViewCaller, type ViewOperation } from './view-operations.ts';

interface ViewSessions {
  /** Returns the task in which a session runs, or undefined if the application has no such session. */
  readonly findTask: (appId: string, sessionId: string) => OpenedTask | undefined;
  /** Returns the session that runs in a conversation, or undefined if it is none of the application. */
  readonly findSession: (appId: string, subChatId: string) => SessionReference | undefined;
}

export const sessionInputSchema = z.strictObject({ sessionId: z.string().min(1).max(256) });

let sessions: ViewSessions | undefined;

/** Lets views find and open the sessions of their applications. */
export function provideViewSessions(provided: ViewSessions): Dispose {
  sessions = provided;
  return () => {
    if (sessions === provided) sessions = undefined;
  };
}

/** Returns the task in which a session of the application runs, if there is one. */
export function findSessionTask(appId: string, sessionId: string): OpenedTask | undefined {
  return sessions?.findTask(appId, sessionId);
}

/** Returns the session of the application that runs in a conversation, if there is one. */
export function findConversationSession(
  appId: string,
  subChatId: string,
): SessionReference | undefined {
  return sessions?.findSession(appId, subChatId);
}

/** Takes the user to a conversation of the application. */
export function openSession(
  windows: FeedbackWindows,
  { scope, origin }: ViewCaller,
  sessionId: string,
): void {
  const task = findSessionTask(scope.appId, sessionId);
  if (!task) throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Session not found');
  windows.requireFeedbackWindow(origin).send({ operation: 'ui.session.open', ...task });
}

/** Returns the operation with which a view takes the user to a conversation of its application. */
export function createSessionOperation(windows: FeedbackWindows): ViewOperation {
  return defineViewOperation('ui.session.open', sessionInputSchema, (caller, { sessionId }) =>
    openSession(windows, caller, sessionId),
  );
}
