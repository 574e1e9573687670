import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { markChatsDeleted } from '#main/lib/data/chats/archive-chats.ts';
import { deleteChat, listConversationsOfChats } from '#main/lib/data/chats/delete-chats.ts';
import { listIncompleteChats } from '#main/lib/data/chats/incomplete-chats.ts';
import { getChatWithDetails, listDeletedChats } from '#main/lib/data/chats/read-chats.ts';
import { vacuumFreelist } from '#main/lib/data/db/vacuum.ts';
import { assertChatIdentitiesAccess } from '#main/lib/data/ownership.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { activeSkillDirectoryStore } from '#main/lib/extensions/skills/active-skill-directories.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import type { ShellExecutionService } from '#main/lib/host-tools/shell/shell-execution-service.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { WORKSPACE_EVENTS } from '#shared/tracking-events/workspace.ts';
import { sessionAutoAllow } from '#main/lib/permissions/session-auto-allow.ts';
import type { TurnEngines } from '../executor/turn-engine.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';
import type { EngineSessionFiles } from './engine-session-files.ts';

interface Deps {
  sessions: Pick<ChatSessionService, 'stopTaskForDelete'>;
  engines: Pick<TurnEngines, 'release'>;
  shells: Pick<ShellExecutionService, 'cancelSession'>;
  engineSessions: Pick<EngineSessionFiles, 'delete'>;
  workspaces: Pick<ChatWorkspaces, 'getChatDirectory' | 'removePrivateWorkspaceIfUnused'>;
  track: TrackingService['track'];
  log: CategoryLogger;
}

type StopHandle = Awaited<ReturnType<ChatSessionService['stopTaskForDelete']>>;

/** Takes tasks away from the user, after everything that runs in them has stopped. */
export class ChatDeletion {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** What waits in their queues is given up; everything else comes back with them. */
  async moveToTrash(chatIds: readonly string[]): Promise<void> {
    assertChatIdentitiesAccess(chatIds);
    await this.#whileStopped(chatIds, async () => markChatsDeleted(chatIds));
  }

  /** For good. One that cannot be deleted does not keep the others; it fails in the end. */
  async permanentlyDeleteChatsBatch(chatIds: readonly string[]): Promise<void> {
    assertChatIdentitiesAccess(chatIds);
    const failures: unknown[] = [];
    for (const chatId of new Set(chatIds)) {
      try {
        await this.#permanentlyDeleteChat(chatId);
      } catch (error) {
        // For somebody who has signed out meanwhile, the others would fail alike.
        requireChatIdentityScope();
        this.#deps.log.error('A chat could not be deleted', {
          chatId,
          error: errorMessage(error),
        });
        failures.push(error);
      }
    }
    await vacuumFreelist();
    if (failures.length > 0) throw failures[0];
  }

  /** Only what the user sees there: the trash of another app mode stays. */
  async emptyChatTrash(): Promise<void> {
    const chatIds = listDeletedChats().map(({ id }) => id);
    await this.permanentlyDeleteChatsBatch(chatIds);
    this.#deps.track({ event_type: WORKSPACE_EVENTS.TRASH_EMPTIED, count: chatIds.length });
  }

  /** What an earlier run of the application has left half copied or half deleted. */
  async removeIncompleteChats(): Promise<void> {
    const chatIds = listIncompleteChats();
    if (chatIds.length > 0) await this.permanentlyDeleteChatsBatch(chatIds);
  }

  async #permanentlyDeleteChat(chatId: string): Promise<void> {
    const { engineSessions, workspaces } = this.#deps;
    const chat = getChatWithDetails(chatId);
    // Somebody else has deleted it meanwhile.
    if (!chat) return;
    const cwd = chat.worktreePath ?? workspaces.getChatDirectory(chatId);
    await this.#whileStopped(
      [chatId],
      async () => {
        // The files first: if something fails, the chat is still there to be deleted again.
        for (const { sessionId } of listConversationsOfChats([chatId])) {
          if (sessionId) await engineSessions.delete({ sessionId, cwd });
        }
        await workspaces.removePrivateWorkspaceIfUnused(chat);
        await deleteChat(chatId);
      },
      { permanentlyDeleted: true },
    );
    this.#deps.track({
      event_type: WORKSPACE_EVENTS.PERMANENT_DELETED,
      chat_id: chatId,
      chat_name: chat.name ?? '',
    });
  }

  /** Nothing runs in the chats during the deletion, nor later if it succeeds. */
  async #whileStopped(
    chatIds: readonly string[],
    deletion: () => Promise<void>,
    options?: Parameters<StopHandle['finalize']>[0],
  ): Promise<void> {
    const handles: StopHandle[] = [];
    try {
      for (const { id } of listConversationsOfChats(chatIds)) {
        handles.push(await this.#deps.sessions.stopTaskForDelete(id));
        await this.#cleanupDeletedSubChat(id);
      }
      await deletion();
    } catch (error) {
      this.#rollBack(handles);
      throw error;
    }
    for (const handle of handles) handle.finalize(options);
  }

  #rollBack(handles: readonly StopHandle[]): void {
    for (const { rollback } of handles) {
      try {
        rollback();
      } catch (error) {
        // The user has signed out: the conversation is free, and its queue waits for them.
        this.#deps.log.warn('A queue stands still', { error: errorMessage(error) });
      }
    }
  }

  async #cleanupDeletedSubChat(subChatId: string): Promise<void> {
    const { engines, shells } = this.#deps;
    shells.cancelSession(subChatId, 'SubChat deleted');
    activeSkillDirectoryStore.clearSession(subChatId);
    sessionAutoAllow.clearSessionAutoAllow(subChatId);
    const status = await engines.release(subChatId, 'subchat-cleanup');
    if (status === 'timed-out') throw new CodedError('MAIN_SESSION_NOT_STOPPED');
  }
}
