import * as z from 'zod';
import type { FeedbackWindows } from './app-toasts.ts';
import { findConversationSession, openSession, sessionInputSchema } from './app-sessions.ts';
import { defineViewOperation, type ViewCaller, type ViewOperation } from './view-operations.ts';

/** Returns the folders of a conversation, or null if it has none. */
type ReadWorkspace = (subChatId: string) => object | null;

const nothing = z.strictObject({});
const widthSchema = z.strictObject({ width: z.number().min(1).max(10_000) });

/**
 * Returns the operations of the conversation under the names that only views of format 2 use. Like later formats, they
 * reach no conversations but those of the application.
 */
export function createLegacyChatOperations(
  windows: FeedbackWindows,
  readWorkspace: ReadWorkspace,
): ViewOperation[] {
  const findSession = ({ scope, subChatId }: ViewCaller) =>
    subChatId === undefined ? undefined : findConversationSession(scope.appId, subChatId);
  const operations = [
    defineViewOperation('chat.getInfo', nothing, (caller) => {
      return { session: findSession(caller) ?? null };
    }),
    defineViewOperation('chat.getWorkspace', nothing, (caller) =>
      findSession(caller) ? readWorkspace(caller.subChatId!) : null,
    ),
    defineViewOperation('chat.setActiveSession', sessionInputSchema, (caller, { sessionId }) => {
      openSession(windows, caller, sessionId);
      return { state: 'selected', sessionId };
    }),
    defineViewOperation('chat.clearActiveSession', nothing, ({ origin }) => {
      windows.requireFeedbackWindow(origin).send({ operation: 'chat.clearActiveSession' });
      return { state: 'unselected' };
    }),
    defineViewOperation('chat.setAgentDockWidth', widthSchema, ({ origin }, { width }) =>
      windows.requireFeedbackWindow(origin).send({ operation: 'chat.setAgentDockWidth', width }),
    ),
  ];
  // A permission, because views of later formats must not have them.
  return operations.map((operation) => ({ ...operation, grant: 'permission' }));
}
