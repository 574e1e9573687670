import { and, desc, eq, isNull } from 'drizzle-orm';
import { nativeChatCondition } from '#main/lib/data/chats/core/chat-conditions.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { chatIdentityCondition } from '#main/lib/data/ownership.ts';
import { notCronExecutionChatPredicate } from '#main/lib/data/scheduled-tasks/run-conditions.ts';
import { isUnreadPerfFixDisabled } from '#main/lib/desktop/unread/perf-fix-gate.ts';
import { sessionUnreadReportRepository } from '#main/lib/desktop/unread/report-repository.ts';

/** Knows under which ids the user's other devices know the tasks of this computer. */
export interface RemoteIdentity {
  assertCurrent?: () => void;
  findPublic: (chatId: string) => string | undefined;
  findPublicBatch?: (chatIds: readonly string[]) => ReadonlyMap<string, string>;
  /** Runs several reads on one state of the directory. */
  readSynchronously?: <Result>(read: () => Result) => Result;
}

export interface UnreadCandidate {
  chatId: string;
  /** Absent if no other device knows the task. */
  sessionId?: string;
}

export interface UnreadIdentity {
  chatId: string;
  sessionId: string;
  /** True while the service has not been told of what was read. */
  pendingReport: boolean;
}

type Purpose = 'display' | 'sync';

/** Returns the tasks that can be unread, the most recently updated first. */
export function listSessionUnreadCandidates(
  remoteIdentity: RemoteIdentity,
  purpose: Purpose = 'display',
): UnreadCandidate[] {
  const read = (): UnreadCandidate[] => {
    remoteIdentity.assertCurrent?.();
    const chatIds = getDatabase()
      .select({ id: chats.id })
      .from(chats)
      .where(
        and(
          chatIdentityCondition(),
          eq(chats.sessionNamespace, getCurrentSessionNamespace()),
          isNull(chats.archivedAt),
          isNull(chats.deletedAt),
          nativeChatCondition(chats.ext),
          purpose === 'sync' ? notCronExecutionChatPredicate() : undefined,
        ),
      )
      .orderBy(desc(chats.updatedAt), desc(chats.id))
      .all()
      .map(({ id }) => id);
    const batch = isUnreadPerfFixDisabled() ? undefined : remoteIdentity.findPublicBatch?.(chatIds);
    return chatIds.map((chatId) => {
      const sessionId = batch ? batch.get(chatId) : remoteIdentity.findPublic(chatId);
      return sessionId === undefined ? { chatId } : { chatId, sessionId };
    });
  };
  return remoteIdentity.readSynchronously?.(read) ?? read();
}

/** Returns the tasks that other devices know, and whether they know what was read here. */
export function listSessionUnreadIdentities(
  remoteIdentity: RemoteIdentity,
  purpose?: Purpose,
): UnreadIdentity[] {
  const known = listSessionUnreadCandidates(remoteIdentity, purpose).flatMap(
    ({ chatId, sessionId }) => (sessionId === undefined ? [] : [{ chatId, sessionId }]),
  );
  const pending = sessionUnreadReportRepository.pendingSessionIds(
    known.map(({ sessionId }) => sessionId),
  );
  return known.map((each) => ({ ...each, pendingReport: pending.has(each.sessionId) }));
}
