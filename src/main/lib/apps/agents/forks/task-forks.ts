import { randomUUID } from 'node:crypto';
import type * as z from 'zod';
import type {
  ChatForks,
  DeskForks,
  ForkOptions,
} from '#main/lib/chat-sessions/lifecycle/chat-forks.ts';
import { deskComponentBinding } from '#main/lib/data/chats/managed-conversations.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import type { ForkTarget } from '#shared/chats/chat-requests.ts';
import { normalizeDeskComponentConversationBinding } from '../sessions/tasks/component-binding.ts';
import type { TaskSession, NativeDeskSessionRepository } from '../sessions/tasks/task-sessions.ts';
import type { TaskCreation } from '../sessions/tasks/task-creation.ts';
import type { AppCaller } from '../sessions/tasks/app-caller.ts';
import type { NativeDeskTurnService } from '../sessions/tasks/task-turns.ts';
import { requireForkCheckpoint } from './fork-source.ts';
import type { forkRequestSchema } from './response-forks.ts';

interface Deps {
  readonly sessions: Pick<NativeDeskSessionRepository, 'findBySubChat' | 'retrieve'>;
  readonly creation: Pick<TaskCreation, 'copy'>;
  readonly turns: Pick<NativeDeskTurnService, 'readForkSource'>;
  readonly chats: Pick<ChatForks, 'forkConversationFromMessage'>;
}

/** Copies the tasks that applications have opened. Each copy is a session of the application too. */
export class AppTaskForks implements DeskForks {
  readonly #getDeps: () => Deps;
  readonly #isInstalled: (appId: string) => boolean;

  /** `getDeps` is called only for the tasks of applications. */
  constructor(getDeps: () => Deps, isInstalled: (appId: string) => boolean = () => true) {
    this.#getDeps = getDeps;
    this.#isInstalled = isInstalled;
  }

  getChatDeskComponentBinding(chatId: string): { readonly appId: string } | undefined {
    const binding = deskComponentBinding.read(getChatRow(chatId));
    return normalizeDeskComponentConversationBinding(binding) ?? undefined;
  }

  /** Copies a task for the user, from an answer that they have chosen. */
  async fork(
    { subChatId, messageId }: ForkTarget,
    copyTask: (options: ForkOptions) => Promise<ChatRecord>,
  ): Promise<ChatRecord> {
    const { sessions, creation } = this.#getDeps();
    const record = sessions.findBySubChat(subChatId);
    // Without the application, the user goes on in an ordinary task.
    if (!record || !this.#isInstalled(record.creator.appId)) return copyTask({});
    const { id: sessionId, state } = record.session;
    const request = {
      sessionId,
      state,
      clientRequestId: randomUUID(),
      requestDigest: canonicalJsonDigest({ subChatId, messageId }),
    };
    let chat: ChatRecord | undefined;
    await creation.copy(
      record.creator,
      request,
      () => {},
      async (ids, fields) => {
        chat = await copyTask({ ids, fields });
      },
    );
    return chat!;
  }

  /** Copies a task for its application, from a completed response. A repeated request gets the same copy. */
  async forkFromResponse(
    caller: AppCaller,
    { responseId, clientRequestId, state }: z.infer<typeof forkRequestSchema>,
  ): Promise<TaskSession> {
    const { sessions, creation, turns, chats } = this.#getDeps();
    const { sessionId, chatId, subChatId, ...response } = turns.readForkSource(caller, responseId);
    const checkpoint = requireForkCheckpoint(response);
    const target = { chatId, subChatId, messageId: checkpoint.messageId };
    const request = {
      sessionId,
      clientRequestId,
      requestDigest: canonicalJsonDigest({ responseId, ...(state !== undefined && { state }) }),
      state: state === undefined ? sessions.retrieve(caller, sessionId)?.session.state : state,
    };
    const { assertCurrent } = caller;
    return creation.copy(caller, request, assertCurrent, (ids, fields) =>
      chats.forkConversationFromMessage(target, {
        ids,
        fields,
        checkpoint,
        beforePublish: assertCurrent,
      }),
    );
  }
}
