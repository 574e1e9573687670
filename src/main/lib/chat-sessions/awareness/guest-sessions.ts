import * as z from 'zod';
import { defineSubChatField } from '#main/lib/data/chats/core/define-chat-field.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { readSessionRecord, updateSessionRecord } from '../turns/session-record.ts';
import type { RunningTurn } from '../turns/running-turn.ts';

// An engine's session contains what its agent was told of the owner's memory. In a conversation to which the owner and
// guests both write, the guests' turns therefore need a session of their own.

/** The session that has never been told of the memory. */
const guestSessionId = defineSubChatField({
  name: 'guestSessionId',
  schema: z.string(),
  sync: false,
});

/** Makes a guest's turn begin a new engine session, with the visible history, unless the present one is fit for it. */
export async function separateFromMemory({
  subChatId,
  policy,
}: Pick<RunningTurn, 'subChatId' | 'policy'>): Promise<AsyncDispose> {
  if (policy.requester === 'guest') {
    const { sessionId } = readSessionRecord(subChatId);
    if (sessionId !== null && sessionId !== guestSessionId.read(getSubChatById(subChatId))) {
      updateSessionRecord(subChatId, { sessionId: null });
    }
  }
  return async () => {};
}

/** Records for whom the session can be used from now on. */
export function noteSessionReader(subChatId: string, sessionId: string, policy: TurnPolicy): void {
  guestSessionId.write(subChatId, policy.requester === 'guest' ? sessionId : undefined);
}
