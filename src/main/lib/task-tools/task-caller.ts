import { and, eq, isNull } from 'drizzle-orm';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  type ChatRow,
  findCallerNamespace,
  getChatWithDetails,
  type SubChatRow,
} from '#main/lib/data/chats/read-chats.ts';
import { startedByChatId, startedForGuest } from '#main/lib/data/chats/core/chat-fields.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

export interface TaskCaller {
  scope: LocalIdentityScope;
  chatId: string;
  subChatId: string;
  sessionNamespace: string;
  signal: AbortSignal;
  /** True for a guest, whose agent reaches only its own task and those that it has started for guests. */
  isConfined?: boolean;
  /** Throws if the call has ended, the identity has changed, or the calling task is gone. */
  assertCurrent: () => void;
}

export interface Task {
  chat: ChatRow;
  /** The task's most recent conversation. */
  subChat: SubChatRow;
}

type Call = Pick<HostToolCall, 'chatId' | 'subChatId' | 'signal'> &
  Partial<Pick<HostToolCall, 'visibility'>>;

/** Throws `IDENTITY_OWNER_MISMATCH` unless the call comes from a live task of the signed-in identity. */
export function captureIdentityMcpTaskCaller(call: Call): TaskCaller {
  const { chatId, subChatId, signal } = call;
  const scope = requireChatIdentityScope();
  const readNamespace = (): string => {
    signal.throwIfAborted();
    assertLocalIdentityScope(scope);
    const namespace = findCallerNamespace(call);
    if (!namespace) throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
    return namespace;
  };
  const sessionNamespace = readNamespace();
  const assertCurrent = (): void => {
    if (readNamespace() !== sessionNamespace)
      throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
  };
  const isConfined = call.visibility?.requester === 'guest';
  return { scope, chatId, subChatId, sessionNamespace, signal, isConfined, assertCurrent };
}

/** Returns undefined alike for a missing task, a deleted one, and one of another identity or app mode. */
export function findIdentityMcpTask(caller: TaskCaller, chatId: string): Task | undefined {
  return selectTasks(caller, eq(chats.id, chatId))[0];
}

/** Returns the tasks that came from a task, oldest first. */
export function listTasksOfSource(caller: TaskCaller, sourceChatId: string): Task[] {
  return selectTasks(caller, eq(chats.sourceChatId, sourceChatId));
}

function selectTasks(caller: TaskCaller, condition: ReturnType<typeof eq>): Task[] {
  caller.assertCurrent();
  const isReachable = and(
    eq(chats.identityKey, caller.scope.identityKey),
    eq(chats.sessionNamespace, caller.sessionNamespace),
    isNull(chats.deletedAt),
  );
  const rows = getDatabase()
    .select()
    .from(chats)
    .where(and(condition, isReachable))
    .orderBy(chats.createdAt)
    .all();
  return rows.flatMap((chat) => {
    const isGuests =
      chat.id === caller.chatId ||
      (startedByChatId.read(chat) === caller.chatId && startedForGuest.read(chat) === true);
    if (caller.isConfined && !isGuests) return [];
    const subChat = getChatWithDetails(chat.id)?.subChats[0];
    return subChat ? { chat, subChat } : [];
  });
}
