import {
  acceptLocalModelContinuationResult,
  LocalModelSessionContinuationError,
} from '#main/lib/agent-engines/local-inference/sessions/continuation.ts';
import type { LocalModelSessions } from '#main/lib/agent-engines/local-inference/sessions/local-model-sessions.ts';
import { writeContinuation } from '#main/lib/agent-engines/local-inference/sessions/session-records.ts';
import type { SessionModelRouteService } from '#main/lib/agent-engines/session-routes/session-model-route-service.ts';
import {
  readSessionModelExecutionRouteState,
  writeSessionRoute,
} from '#main/lib/agent-engines/session-routes/session-route-store.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import { getMessageSequenceEntries } from '#main/lib/data/messages/message-lookups.ts';
import type { ChatForks } from '../lifecycle/chat-forks.ts';
import { findForkSource } from '../lifecycle/fork-source.ts';
import { updateSessionRecord } from '../turns/session-record.ts';

interface Deps {
  sessions: Pick<LocalModelSessions, 'endLocalModelSession' | 'readSnapshot' | 'withContinuation'>;
  forks: Pick<ChatForks, 'forkChatFromMessage'>;
  routes: Pick<SessionModelRouteService, 'resolveNewRoute'>;
}

/**
 * Continues the conversation in a new task on the newer model of this device, from its last completed answer. Throws
 * `LocalModelSessionContinuationError` if there is no such model or answer.
 */
export async function continueOnNewerModel(
  sourceSubChatId: string,
  { sessions, forks, routes }: Deps,
): Promise<{ chatId: string; subChatId: string }> {
  const { continuation } = sessions.withContinuation(sessions.readSnapshot(sourceSubChatId));
  const source = readSessionModelExecutionRouteState(sourceSubChatId);
  const chatId = source?.sourceChatId ?? '';
  const messageId = getMessageSequenceEntries(sourceSubChatId)
    .map(({ id }) => id)
    .findLast((id) => findForkSource({ chatId, subChatId: sourceSubChatId, messageId: id }));
  if (!continuation || !source?.modelLevel || !messageId) {
    throw new LocalModelSessionContinuationError();
  }
  const { targetModelId } = continuation;
  const route = await routes.resolveNewRoute(source.modelLevel);
  if (route.modelId !== targetModelId) throw new LocalModelSessionContinuationError();
  // The server can serve the newer model only when nobody holds the older one.
  await sessions.endLocalModelSession(sourceSubChatId);
  const ids = { chatId: createRecordId(), subChatId: createRecordId() };
  await forks.forkChatFromMessage(
    { chatId, subChatId: sourceSubChatId, messageId },
    {
      ids,
      beforePublish() {
        writeSessionRoute(ids.subChatId, route, undefined);
        // The engine's own session belongs to the older model. The engine reads the stored messages instead.
        updateSessionRecord(ids.subChatId, { sessionId: null });
        writeContinuation(ids.subChatId, { sourceSubChatId, targetModelId, accepted: false });
      },
    },
  );
  acceptLocalModelContinuationResult({ ...ids, sourceSubChatId, targetModelId });
  return ids;
}
