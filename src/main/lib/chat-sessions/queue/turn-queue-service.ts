import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type {
  FollowUpMode,
  QueuedMessageUpdate,
  TurnInputQueueItem,
  TurnInputQueueSnapshot,
} from '#shared/chat-session/turn-queue.ts';
import type { TrackingService } from '#main/lib/observability/tracking-service.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { CHAT_INPUT_EVENTS } from '#shared/tracking-events/chat.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import { approveMessage } from '#main/lib/permissions/hooks/approve-message.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import type { TurnSteering } from '../steering/turn-steering.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';

interface Deps {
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
  steering: Pick<TurnSteering, 'steer' | 'resolveFollowUpMode'>;
  approvePrompt: ClientApprovals['approvePrompt'];
  windows: Pick<ChatWindowBroadcast, 'broadcastChatMessagesInvalidated'>;
  tracking: Pick<TrackingService, 'track'>;
  log: CategoryLogger;
}

/** Throws when whoever asks is no longer in a place to do so. Called right before the change. */
type Guard = () => void;

/** What people can do with the messages that wait in a conversation. */
export class TurnQueueService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Starts nothing: what still waits after a start of the application is the user's decision. */
  getQueueState(subChatId: string): TurnInputQueueSnapshot {
    assertSubChatIdentityAccess(subChatId);
    this.#recover(subChatId);
    return this.#deps.inputs.getSnapshot(subChatId);
  }

  setFollowUpMode(subChatId: string, mode: FollowUpMode): void {
    const { inputs, sessions, steering } = this.#deps;
    inputs.setFollowUpMode(subChatId, mode);
    sessions.broadcastQueueState(subChatId);
    const effective = steering.resolveFollowUpMode(mode);
    this.#track(CHAT_INPUT_EVENTS.FOLLOW_UP_MODE_CHANGED, subChatId, { mode: effective });
  }

  /** Holds the message, and everything behind it, until the edit is cancelled or done. */
  beginQueuedMessageEdit(subChatId: string, id: string, pageId?: string): Promise<boolean> {
    return this.#change(subChatId, () => this.#deps.inputs.beginEdit(subChatId, id, pageId));
  }

  /** Null when the message is no longer there to be changed. */
  updateQueuedMessage(update: QueuedMessageUpdate): Promise<TurnInputQueueItem | null> {
    const { inputs, approvePrompt } = this.#deps;
    const { subChatId, id: userMessageId } = update;
    return this.#change(subChatId, async () => {
      const item = inputs.update(await approveMessage(userMessageId, update, approvePrompt));
      if (item) this.#track(CHAT_INPUT_EVENTS.QUEUE_MESSAGE_EDITED, subChatId);
      return item ?? null;
    });
  }

  /** For an application that changes an input of its own. False while somebody edits it. */
  updatePersistentInput(update: QueuedMessageUpdate, guard: Guard): Promise<boolean> {
    const { inputs } = this.#deps;
    const { subChatId, id } = update;
    return this.#change(subChatId, () => {
      guard();
      if (!inputs.beginEdit(subChatId, id)) return false;
      try {
        return inputs.update(update) !== undefined;
      } finally {
        inputs.cancelEdit(subChatId, id);
      }
    });
  }

  cancelQueuedMessageEdit(subChatId: string, id: string): Promise<boolean> {
    return this.#change(subChatId, () => this.#deps.inputs.cancelEdit(subChatId, id));
  }

  removeQueuedMessage(subChatId: string, id: string): Promise<boolean> {
    return this.#change(subChatId, () => this.#deps.inputs.removeSessionInput(subChatId, id));
  }

  /** False when the queue is no longer the one that the user has put in order. */
  reorderQueue(subChatId: string, ids: readonly string[], queueVersion: number): Promise<boolean> {
    return this.#change(subChatId, () => this.#deps.inputs.reorder(subChatId, ids, queueVersion));
  }

  clearQueue(subChatId: string): void {
    const count = this.#deps.inputs.clear(subChatId);
    if (count === 0) return;
    this.#deps.log.info('Queue cleared', { subChat: subChatId.slice(-8), count });
    this.#deps.sessions.broadcastQueueState(subChatId);
  }

  /** Goes on after a stop or a failure. What is behind the first message follows once that has begun. */
  resumeQueue(subChatId: string): Promise<void> {
    const { inputs, sessions } = this.#deps;
    return sessions.runSubChatSerial(subChatId, () => {
      businessAdmission.assertTaskExecutionAvailable();
      this.#recover(subChatId);
      inputs.requestResume(subChatId);
      this.#track(CHAT_INPUT_EVENTS.QUEUE_RESUMED, subChatId);
      this.#processResumedHeadUnsafe(subChatId);
      sessions.broadcastQueueState(subChatId);
    });
  }

  /** Before its turn comes. False while another turn runs. */
  sendQueuedNow(subChatId: string, id: string, guard?: Guard): Promise<boolean> {
    return this.#deps.sessions.runSubChatSerial(subChatId, () => {
      businessAdmission.assertTaskExecutionAvailable();
      guard?.();
      return this.#sendQueuedNowUnsafe(subChatId, id);
    });
  }

  /** Into the running turn, whatever the conversation does with its messages. False when it keeps waiting. */
  steerQueuedMessage(subChatId: string, id: string): Promise<boolean> {
    const { sessions, steering } = this.#deps;
    return sessions.runSubChatSerial(subChatId, () => steering.steer(subChatId, id));
  }

  // The two belong into the serial chain of the conversation.

  #processResumedHeadUnsafe(subChatId: string): void {
    const { inputs, sessions } = this.#deps;
    if (!sessions.isFree(subChatId)) return;
    const head = inputs.claimHeadForResume(subChatId);
    if (head) sessions.startClaimedInput(subChatId, head.id);
    else sessions.processNextInQueue(subChatId);
  }

  #sendQueuedNowUnsafe(subChatId: string, id: string): boolean {
    const { inputs, sessions } = this.#deps;
    if (!sessions.isFree(subChatId)) return false;
    const item = inputs.claimSpecific(subChatId, id);
    if (!item) return false;
    sessions.startClaimedInput(subChatId, item.id);
    sessions.broadcastQueueState(subChatId);
    return true;
  }

  /** An input that only the edit held back starts at once. */
  #change<Result>(subChatId: string, change: () => Result | Promise<Result>): Promise<Result> {
    const { sessions } = this.#deps;
    return sessions.runSubChatSerial(subChatId, async () => {
      const result = await change();
      if (result) {
        sessions.processNextInQueue(subChatId);
        sessions.broadcastQueueState(subChatId);
      }
      return result;
    });
  }

  #recover(subChatId: string): void {
    const { inputs, sessions, windows } = this.#deps;
    if (!sessions.isFree(subChatId) || !inputs.recoverInterruptedTurnInputs(subChatId)) return;
    windows.broadcastChatMessagesInvalidated({ subChatIds: [subChatId], reason: 'external' });
    sessions.broadcastQueueState(subChatId);
  }

  #track(event: string, subChatId: string, more: Record<string, unknown> = {}): void {
    this.#deps.tracking.track({ event_type: event, sub_chat_id: subChatId, ...more });
  }
}
