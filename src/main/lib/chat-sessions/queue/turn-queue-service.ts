import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type {
  FollowUpMode,
  QueuedMessageUpdate,
  TurnInputQueueItem,
  TurnInputQueueSnapshot,
} from '#shared/chat-session/turn-queue.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';

interface Parts {
  inputs: Pick<
    TurnInputRepository,
    | 'getSnapshot'
    | 'setFollowUpMode'
    | 'beginEdit'
    | 'cancelEdit'
    | 'update'
    | 'removeSessionInput'
    | 'reorder'
    | 'clear'
    | 'requestResume'
    | 'claimHeadForResume'
    | 'claimSpecific'
    | 'recoverInterruptedTurnInputs'
  >;
  sessions: Pick<
    ChatSessionService,
    | 'isFree'
    | 'runSubChatSerial'
    | 'processNextInQueue'
    | 'startClaimedInput'
    | 'broadcastQueueState'
  >;
  windows: Pick<ChatWindowBroadcast, 'broadcastChatMessagesInvalidated'>;
  log: CategoryLogger;
}

/** What people can do with the messages that wait in a conversation. */
export class TurnQueueService {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** Starts nothing: what still waits after a start of the application is the user's decision. */
  getQueueState(subChatId: string): TurnInputQueueSnapshot {
    assertSubChatIdentityAccess(subChatId);
    this.#recover(subChatId);
    return this.#parts.inputs.getSnapshot(subChatId);
  }

  setFollowUpMode(subChatId: string, mode: FollowUpMode): void {
    this.#parts.inputs.setFollowUpMode(subChatId, mode);
    this.#parts.sessions.broadcastQueueState(subChatId);
  }

  /** Holds the message, and everything behind it, until the edit is cancelled or done. */
  beginQueuedMessageEdit(subChatId: string, id: string, pageId?: string): Promise<boolean> {
    return this.#change(subChatId, () => this.#parts.inputs.beginEdit(subChatId, id, pageId));
  }

  /** Null when the message is no longer there to be changed. */
  updateQueuedMessage(update: QueuedMessageUpdate): Promise<TurnInputQueueItem | null> {
    return this.#change(update.subChatId, () => this.#parts.inputs.update(update) ?? null);
  }

  cancelQueuedMessageEdit(subChatId: string, id: string): Promise<boolean> {
    return this.#change(subChatId, () => this.#parts.inputs.cancelEdit(subChatId, id));
  }

  removeQueuedMessage(subChatId: string, id: string): Promise<boolean> {
    return this.#change(subChatId, () => this.#parts.inputs.removeSessionInput(subChatId, id));
  }

  /** False when the queue is no longer the one that the user has put in order. */
  reorderQueue(subChatId: string, ids: readonly string[], queueVersion: number): Promise<boolean> {
    return this.#change(subChatId, () => this.#parts.inputs.reorder(subChatId, ids, queueVersion));
  }

  clearQueue(subChatId: string): void {
    const count = this.#parts.inputs.clear(subChatId);
    if (count === 0) return;
    this.#parts.log.info('Queue cleared', { subChat: subChatId.slice(-8), count });
    this.#parts.sessions.broadcastQueueState(subChatId);
  }

  /** Goes on after a stop or a failure. What is behind the first message follows once that has begun. */
  resumeQueue(subChatId: string): Promise<void> {
    const { inputs, sessions } = this.#parts;
    return sessions.runSubChatSerial(subChatId, () => {
      this.#recover(subChatId);
      inputs.requestResume(subChatId);
      if (sessions.isFree(subChatId)) {
        const head = inputs.claimHeadForResume(subChatId);
        if (head) sessions.startClaimedInput(subChatId, head.id);
        else sessions.processNextInQueue(subChatId);
      }
      sessions.broadcastQueueState(subChatId);
    });
  }

  /** Before its turn comes. False while another turn runs. */
  sendQueuedNow(subChatId: string, id: string): Promise<boolean> {
    const { inputs, sessions } = this.#parts;
    return sessions.runSubChatSerial(subChatId, () => {
      if (!sessions.isFree(subChatId)) return false;
      const item = inputs.claimSpecific(subChatId, id);
      if (!item) return false;
      sessions.startClaimedInput(subChatId, item.id);
      sessions.broadcastQueueState(subChatId);
      return true;
    });
  }

  /** An input that only the edit held back starts at once. */
  #change<Result>(subChatId: string, change: () => Result): Promise<Result> {
    const { sessions } = this.#parts;
    return sessions.runSubChatSerial(subChatId, () => {
      const result = change();
      if (result) {
        sessions.processNextInQueue(subChatId);
        sessions.broadcastQueueState(subChatId);
      }
      return result;
    });
  }

  #recover(subChatId: string): void {
    const { inputs, sessions, windows } = this.#parts;
    if (!sessions.isFree(subChatId) || !inputs.recoverInterruptedTurnInputs(subChatId)) return;
    windows.broadcastChatMessagesInvalidated({ subChatIds: [subChatId], reason: 'external' });
    sessions.broadcastQueueState(subChatId);
  }
}
