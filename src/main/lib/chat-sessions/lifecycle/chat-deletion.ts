import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { markChatsDeleted } from '#main/lib/data/chats/archive-chats.ts';
import { deleteChat, listConversationsOfChats } from '#main/lib/data/chats/delete-chats.ts';
import { listIncompleteChats } from '#main/lib/data/chats/incomplete-chats.ts';
import {
  getChatRow,
  getChatWithDetails,
  listArchivedChats,
  listDeletedChats,
} from '#main/lib/data/chats/read-chats.ts';
import { vacuumFreelist } from '#main/lib/data/db/vacuum.ts';
import { assertChatIdentitiesAccess } from '#main/lib/data/ownership.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import type { ShellExecutionService } from '#main/lib/host-tools/shell/service/shell-execution-service.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { sensitiveCredentialVault } from '#main/lib/security/vault/vault.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { WORKSPACE_EVENTS } from '#shared/tracking-events/workspace.ts';
import { Contributions } from '../contributions.ts';
import { listEngineSessionIds } from '../turns/session-record.ts';
import type { TurnEngines } from '../turns/turn-engine.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';
import type { EngineSessionFiles } from './engine-session-files.ts';
import { hostReleases } from './sub-chat-cleanup.ts';

interface Deps {
  sessions: Pick<ChatSessionService, 'stopTaskForDelete'>;
  engines: Pick<TurnEngines, 'release'>;
  shells: Pick<ShellExecutionService, 'cancelSession'>;
  engineSessions: Pick<EngineSessionFiles, 'delete' | 'deleteTask'>;
  workspaces: Pick<ChatWorkspaces, 'getChatDirectory' | 'removePrivateWorkspaceIfUnused'>;
  /** Forgets what the conversations have noted in the agent's memory. */
  cleanupAwarenessForDelete?: (subChatIds: readonly string[]) => Promise<void>;
  track: TrackingService['track'];
  log: CategoryLogger;
}

type StopHandle = Awaited<ReturnType<ChatSessionService['stopTaskForDelete']>>;

/** Releases what another area holds for a conversation. If it throws, the deletion is abandoned. */
type SubChatCleanup = (subChatId: string) => void | Promise<void>;

/** The state that a chat must still have when its turn to be deleted comes. */
type DeletionReason = 'trashed' | 'archived-or-trashed';

/** Moves tasks to the trash and deletes them permanently, after stopping everything that runs in them. */
export class ChatDeletion {
  readonly #deps: Deps;
  readonly #cleanups = new Contributions<SubChatCleanup>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  registerSubChatCleanup(cleanup: SubChatCleanup): Dispose {
    return this.#cleanups.register(cleanup);
  }

  /** Moves the tasks to the trash. All can be restored but the queued inputs of other senders than the user. */
  async moveToTrash(chatIds: readonly string[]): Promise<void> {
    assertChatIdentitiesAccess(chatIds);
    await this.#whileStopped(chatIds, () => markChatsDeleted(chatIds));
  }

  /** Deletes a chat permanently. Returns false if it no longer exists, or if `reason` does not hold. */
  async permanentlyDeleteChat(chatId: string, reason?: DeletionReason): Promise<boolean> {
    const chat = getChatRow(chatId);
    if (!chat) return false;
    this.#deps.log.info('Permanently deleting chat', { chatId });
    if (!(await this.permanentlyDeleteChatWithCleanup(chatId, reason))) return false;
    this.#deps.track({
      event_type: WORKSPACE_EVENTS.PERMANENT_DELETED,
      chat_id: chatId,
      chat_name: chat.name ?? '',
    });
    return true;
  }

  /**
   * Deletes the chats in order and stops at the first failure. A chat that is already gone counts as deleted. One for
   * which `reason` no longer holds is kept.
   */
  async permanentlyDeleteChatsBatch(
    chatIds: readonly string[],
    reason?: DeletionReason,
  ): Promise<{ deletedIds: string[]; error?: string; cause?: unknown }> {
    const deletedIds: string[] = [];
    let failure: { error: string; cause: unknown } | undefined;
    try {
      for (const chatId of new Set(chatIds)) {
        await this.permanentlyDeleteChat(chatId, reason);
        if (!getChatRow(chatId)) deletedIds.push(chatId);
      }
    } catch (error) {
      requireChatIdentityScope();
      failure = { error: errorMessage(error), cause: error };
    }
    await vacuumFreelist();
    return { deletedIds, ...failure };
  }

  /** Empties the trash of the current app mode. The user cannot see the chats of other modes, so they stay. */
  async emptyChatTrash({ includeArchived = false } = {}): Promise<{ count: number }> {
    const chats = [...listDeletedChats(), ...(includeArchived ? listArchivedChats() : [])];
    if (chats.length === 0) return { count: 0 };
    this.#deps.log.info('Emptying trash', { count: chats.length });
    const count = await this.#deleteEach(
      chats.map(({ id }) => id),
      includeArchived ? 'archived-or-trashed' : 'trashed',
    );
    this.#deps.track({ event_type: WORKSPACE_EVENTS.TRASH_EMPTIED, count });
    return { count };
  }

  /** Removes the chats that an earlier run left half copied or half deleted. */
  async removeIncompleteChats(): Promise<void> {
    const chatIds = listIncompleteChats();
    if (chatIds.length > 0) await this.#deleteEach(chatIds);
  }

  /**
   * Deletes a chat with its engine transcripts and its private workspace. Returns false if the chat is gone, or
   * if it was restored and `reason` no longer holds.
   */
  async permanentlyDeleteChatWithCleanup(
    chatId: string,
    reason?: DeletionReason,
  ): Promise<boolean> {
    if (!isDeletable(chatId, reason)) return false;
    const deletion = async (): Promise<boolean> => {
      // The user may have restored the chat while its turns were stopping.
      if (!isDeletable(chatId, reason)) return false;
      await deleteChat(chatId, () => this.#removeFiles(chatId));
      return true;
    };
    return this.#whileStopped([chatId], deletion, { permanentlyDeleted: true });
  }

  /**
   * Stops all conversations of the chats and blocks new turns. Call `finalize` once the deletion is written, or
   * `rollback` if it fails.
   */
  async stopAndCleanupChatsForDelete(
    chatIds: readonly string[],
  ): Promise<StopHandle & { subChats: { id: string }[] }> {
    const subChats = listConversationsOfChats(chatIds);
    const handles: StopHandle[] = [];
    const rollback = (): void => this.#rollBack(handles);
    try {
      for (const { id } of subChats) {
        handles.push(await this.#deps.sessions.stopTaskForDelete(id));
        await this.cleanupDeletedSubChat(id);
      }
    } catch (error) {
      rollback();
      throw error;
    }
    return { subChats, rollback, finalize: (options) => finalizeAll(handles, options) };
  }

  /** Releases a conversation's runtime state. Throws `MAIN_SESSION_NOT_STOPPED` if its engine does not stop. */
  async cleanupDeletedSubChat(subChatId: string): Promise<void> {
    const { engines, shells } = this.#deps;
    shells.cancelSession(subChatId, 'SubChat deleted');
    for (const release of hostReleases) release(subChatId);
    for (const cleanup of this.#cleanups.all) await cleanup(subChatId);
    const status = await engines.release(subChatId, 'sub-chat-deleted');
    if (status === 'timed-out') throw new CodedError('MAIN_SESSION_NOT_STOPPED');
  }

  /** Returns the number of deleted chats. A failure does not stop the others; the first one is thrown at the end. */
  async #deleteEach(chatIds: readonly string[], reason?: DeletionReason): Promise<number> {
    const failures: unknown[] = [];
    let count = 0;
    for (const chatId of chatIds) {
      try {
        if (await this.permanentlyDeleteChatWithCleanup(chatId, reason)) count += 1;
      } catch (error) {
        // After a sign-out, the remaining chats would fail in the same way.
        requireChatIdentityScope();
        this.#deps.log.error('Failed to delete a chat', { chatId, error: errorMessage(error) });
        failures.push(error);
      }
    }
    await vacuumFreelist();
    if (failures.length > 0) throw failures[0];
    return count;
  }

  async #removeFiles(chatId: string): Promise<void> {
    const { engineSessions, workspaces } = this.#deps;
    const chat = getChatWithDetails(chatId)!;
    const cwd = chat.worktreePath ?? workspaces.getChatDirectory(chatId);
    await this.#deps.cleanupAwarenessForDelete?.(chat.subChats.map(({ id }) => id));
    for (const subChat of chat.subChats) {
      sensitiveCredentialVault.deleteScope(subChat.id);
      for (const sessionId of listEngineSessionIds(subChat)) {
        await engineSessions.delete({ sessionId, cwd });
      }
    }
    await engineSessions.deleteTask(chatId);
    await workspaces.removePrivateWorkspaceIfUnused(chat);
  }

  /** Runs `deletion` while no turn can start in the chats. If it returns false or throws, they may run again. */
  async #whileStopped(
    chatIds: readonly string[],
    deletion: () => void | Promise<boolean>,
    options?: Parameters<StopHandle['finalize']>[0],
  ): Promise<boolean> {
    const stopped = await this.stopAndCleanupChatsForDelete(chatIds);
    let isDeleted = false;
    try {
      isDeleted = (await deletion()) ?? true;
    } finally {
      if (isDeleted) stopped.finalize(options);
      else stopped.rollback();
    }
    return isDeleted;
  }

  #rollBack(handles: readonly StopHandle[]): void {
    for (const { rollback } of handles) {
      try {
        rollback();
      } catch (error) {
        // The user has signed out. The lock is released, and the queue resumes at the next sign-in.
        this.#deps.log.warn('Failed to resume a queue', { error: errorMessage(error) });
      }
    }
  }
}

function isDeletable(chatId: string, reason: DeletionReason | undefined): boolean {
  const chat = getChatRow(chatId);
  if (!chat) return false;
  if (!reason || chat.deletedAt) return true;
  return reason === 'archived-or-trashed' && chat.archivedAt !== null;
}

/** Finalizes every handle even if one throws, because each holds a conversation's submission lock. */
function finalizeAll(
  handles: readonly StopHandle[],
  options: Parameters<StopHandle['finalize']>[0],
): void {
  const failures: unknown[] = [];
  for (const { finalize } of handles) {
    try {
      finalize(options);
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
}
