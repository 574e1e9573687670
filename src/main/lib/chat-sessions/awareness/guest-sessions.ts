import { parseExt, updateSubChatExt } from '#main/lib/data/chats/ext.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { readSessionRecord, updateSessionRecord } from '../executor/session-record.ts';
import type { RunningTurn } from '../turns/running-turn.ts';

// An engine's session contains what its agent was told of the owner's memory. In a conversation to which the owner and
// guests both write, the guests' turns therefore need a session of their own. The member "guestSessionId" in the
// conversation's `ext` names the session that has never been told of the memory.

/** Makes a guest's turn begin a new engine session, with the visible history, unless the present one is fit for it. */
export async function separateFromMemory({
  subChatId,
  policy,
}: Pick<RunningTurn, 'subChatId' | 'policy'>): Promise<AsyncDispose> {
  if (policy.requester === 'guest') {
    const { sessionId } = readSessionRecord(subChatId);
    if (sessionId !== null && sessionId !== readGuestSession(subChatId)) {
      updateSessionRecord(subChatId, { sessionId: null });
    }
  }
  return async () => {};
}

/** Records for whom the session can be used from now on. */
export function noteSessionReader(subChatId: string, sessionId: string, policy: TurnPolicy): void {
  const known = readGuestSession(subChatId);
  if (policy.requester === 'guest' && known !== sessionId) {
    updateSubChatExt(subChatId, (ext) => {
      ext.guestSessionId = sessionId;
    });
  } else if (policy.requester !== 'guest' && known !== undefined) {
    updateSubChatExt(subChatId, (ext) => {
      delete ext.guestSessionId;
    });
  }
}

function readGuestSession(subChatId: string): unknown {
  return parseExt(getSubChatById(subChatId)?.ext).guestSessionId;
}
