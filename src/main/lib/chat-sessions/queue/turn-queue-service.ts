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
import { Emitter } from '#shared/async/emitter.ts';
import { conversationLogger, shortId } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { CHAT_INPUT_EVENTS } from '#shared/tracking-events/chat.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import { approveMessage } from '#main/lib/permissions/hooks/approve-message.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import type { TurnSteering } from '../steering/turn-steering.ts';
import type { TurnExtensions } from '../turns/turn-extensions.ts';
import type { RunningTurns } from '../turns/running-turns.ts';
import type { TurnDispatcher } from '../turns/turn-dispatcher.ts';

interface Deps {
  inputs: Pick<
    TurnInputRepository,
    | 'getSnapshot'
    | 'getQueueCounts'
    | 'setFollowUpMode'
    | 'edits'
    | 'removeSessionInput'
    | 'reorder'
    | 'clear'
    | 'requestResume'
    | 'claimHeadForResume'
    | 'claimSpecific'
    | 'recoverInterruptedTurnInputs'
  >;
  turns: Pick<RunningTurns, 'isFree' | 'isCleaningUp'>;
  dispatcher: Pick<
    TurnDispatcher,
    'runSubChatSerial' | 'processNextInQueue' | 'dispatchClaimedQueuedInput' | 'broadcastQueueState'
  >;
  extensions: Pick<TurnExtensions, 'assertAllowed' | 'canStartQueuedSessionTurn'>;
  steering: Pick<TurnSteering, 'steer' | 'resolveFollowUpMode'>;
  approvePrompt: ClientApprovals['approvePrompt'];
  windows: Pick<ChatWindowBroadcast, 'broadcastChatMessagesInvalidated'>;
  tracking: Pick<TrackingService, 'track'>;
  log: CategoryLogger;
}

/** Throws if the caller's context is no longer current. It is called right before the change is committed. */
type Guard = () => void;

/** Reads and changes the messages that wait in a conversation's durable queue. */
export class TurnQueueService {
  readonly #deps: Deps;
  readonly #discarded = new Emitter<{ subChatId: string; items: TurnInputQueueItem[] }>();
  readonly #loggedDeferredInputs = new Set<string>();

  /** Fires when the user has removed waiting inputs, so that their senders can be told. */
  readonly onInputsDiscarded = this.#discarded.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Repairs interrupted inputs and returns the queue. It starts nothing. */
  getQueueState(subChatId: string): TurnInputQueueSnapshot {
    assertSubChatIdentityAccess(subChatId);
    this.#recover(subChatId);
    const snapshot = this.#deps.inputs.getSnapshot(subChatId);
    if (this.#deps.turns.isCleaningUp && !snapshot.paused) this.#logDeferredInput(snapshot);
    return snapshot;
  }

  /**
   * Starts the inputs that were left waiting at the last shutdown. The user's own stay paused. Queues that hold a
   * message from a channel start with `fromChannels`, once somebody can deliver the answers.
   */
  resumeUnattendedInputs({ fromChannels = false } = {}): void {
    const { inputs, dispatcher, log } = this.#deps;
    for (const { subChatId } of inputs.getQueueCounts()) {
      const { items } = inputs.getSnapshot(subChatId);
      const sources = items.map(({ source }) => source);
      const isUnattended = sources.some((source) => source !== 'desktop');
      if (!isUnattended || sources.includes('im') !== fromChannels) continue;
      const resumed = dispatcher.runSubChatSerial(subChatId, () => {
        this.#recover(subChatId);
        dispatcher.processNextInQueue(subChatId);
        dispatcher.broadcastQueueState(subChatId);
      });
      resumed.catch((error: unknown) => {
        const reason = { error: errorMessage(error) };
        conversationLogger(log, subChatId).warn('Failed to resume task queue', reason);
      });
    }
  }

  setFollowUpMode(subChatId: string, mode: FollowUpMode): void {
    const { inputs, dispatcher, steering, extensions } = this.#deps;
    extensions.assertAllowed('edit-queue', subChatId);
    inputs.setFollowUpMode(subChatId, mode);
    dispatcher.broadcastQueueState(subChatId);
    const effective = steering.resolveFollowUpMode(mode);
    this.#track(CHAT_INPUT_EVENTS.FOLLOW_UP_MODE_CHANGED, subChatId, { mode: effective });
  }

  /** Holds the message, and everything behind it, until the edit is saved or cancelled. */
  beginQueuedMessageEdit(subChatId: string, id: string, pageId?: string): Promise<boolean> {
    return this.#edit(subChatId, () => this.#deps.inputs.edits.begin(subChatId, id, pageId));
  }

  /** Returns null if the message can no longer be edited. */
  updateQueuedMessage(
    update: QueuedMessageUpdate,
    guard?: Guard,
  ): Promise<TurnInputQueueItem | null> {
    const { inputs, approvePrompt } = this.#deps;
    const { subChatId, id: userMessageId } = update;
    return this.#edit(subChatId, async () => {
      const approved = await approveMessage(userMessageId, update, approvePrompt);
      guard?.();
      const item = inputs.edits.save(approved);
      if (item) this.#track(CHAT_INPUT_EVENTS.QUEUE_MESSAGE_EDITED, subChatId);
      return item ?? null;
    });
  }

  /** Changes an application's own input in one step. Returns false while another editor holds the queue. */
  updatePersistentInput(update: QueuedMessageUpdate, guard: Guard): Promise<boolean> {
    const { inputs } = this.#deps;
    const { subChatId, id } = update;
    return this.#edit(subChatId, () => {
      guard();
      if (!inputs.edits.begin(subChatId, id)) return false;
      try {
        return inputs.edits.save(update) !== undefined;
      } finally {
        inputs.edits.cancel(subChatId, id);
      }
    });
  }

  cancelQueuedMessageEdit(subChatId: string, id: string, guard?: Guard): Promise<boolean> {
    return this.#edit(subChatId, () => {
      guard?.();
      return this.#deps.inputs.edits.cancel(subChatId, id);
    });
  }

  /** Starts what an interrupted edit has held back, once its text is no longer kept. */
  continueAfterEdit(subChatId: string): Promise<boolean> {
    return this.#edit(subChatId, () => true);
  }

  async removeQueuedMessage(subChatId: string, id: string, guard?: Guard): Promise<boolean> {
    let items: TurnInputQueueItem[] = [];
    const isRemoved = await this.#edit(subChatId, () => {
      guard?.();
      const { inputs } = this.#deps;
      items = inputs.getSnapshot(subChatId).items.filter((item) => item.id === id);
      return inputs.removeSessionInput(subChatId, id);
    });
    if (isRemoved) this.#discarded.emit({ subChatId, items });
    return isRemoved;
  }

  /** Returns false if the queue has changed since `queueVersion`. */
  reorderQueue(subChatId: string, ids: readonly string[], queueVersion: number): Promise<boolean> {
    return this.#edit(subChatId, () => this.#deps.inputs.reorder(subChatId, ids, queueVersion));
  }

  clearQueue(subChatId: string): void {
    const { inputs, dispatcher, log } = this.#deps;
    const { items } = inputs.getSnapshot(subChatId);
    const count = inputs.clear(subChatId);
    if (count === 0) return;
    conversationLogger(log, subChatId).info('Queue cleared', { count });
    dispatcher.broadcastQueueState(subChatId);
    this.#discarded.emit({ subChatId, items });
  }

  /** Resumes a paused queue. The inputs behind the first one are released once it has started. */
  resumeQueue(subChatId: string, guard?: Guard): Promise<void> {
    const { inputs, dispatcher } = this.#deps;
    return dispatcher.runSubChatSerial(subChatId, () => {
      this.#assertMayStart(subChatId, guard);
      this.#recover(subChatId);
      inputs.requestResume(subChatId);
      this.#track(CHAT_INPUT_EVENTS.QUEUE_RESUMED, subChatId);
      this.#processResumedHeadUnsafe(subChatId);
      dispatcher.broadcastQueueState(subChatId);
    });
  }

  /** Starts the input ahead of the others. Returns false while another turn is running. */
  sendQueuedNow(subChatId: string, id: string, guard?: Guard): Promise<boolean> {
    return this.#deps.dispatcher.runSubChatSerial(subChatId, () => {
      this.#assertMayStart(subChatId, guard);
      return this.#sendQueuedNowUnsafe(subChatId, id);
    });
  }

  /** Sends the input into the running turn, whatever the follow-up mode. Returns false if it keeps waiting. */
  steerQueuedMessage(subChatId: string, id: string): Promise<boolean> {
    const { dispatcher, steering, extensions } = this.#deps;
    return dispatcher.runSubChatSerial(subChatId, () => {
      extensions.assertAllowed('start-queued-message', subChatId);
      return steering.steer(subChatId, id);
    });
  }

  #assertMayStart(subChatId: string, guard: Guard | undefined): void {
    businessAdmission.assertTaskExecutionAvailable();
    this.#deps.extensions.assertAllowed('start-queued-message', subChatId);
    guard?.();
  }

  /** Must run inside the conversation's serial chain. */
  #processResumedHeadUnsafe(subChatId: string): void {
    const { inputs, turns, dispatcher } = this.#deps;
    if (!turns.isFree(subChatId)) return;
    const head = inputs.claimHeadForResume(
      subChatId,
      this.#deps.extensions.canStartQueuedSessionTurn,
    );
    if (head) dispatcher.dispatchClaimedQueuedInput(subChatId, head);
    else dispatcher.processNextInQueue(subChatId);
  }

  /** Must run inside the conversation's serial chain. */
  #sendQueuedNowUnsafe(subChatId: string, id: string): boolean {
    const { inputs, turns, dispatcher } = this.#deps;
    const item = turns.isFree(subChatId) && inputs.claimSpecific(subChatId, id);
    if (!item) return false;
    dispatcher.dispatchClaimedQueuedInput(subChatId, item);
    dispatcher.broadcastQueueState(subChatId);
    return true;
  }

  /** Applies a change in the serial chain. An input that only the edit held back starts right afterwards. */
  #edit<Result>(subChatId: string, change: () => Result | Promise<Result>): Promise<Result> {
    const { dispatcher, extensions } = this.#deps;
    return dispatcher.runSubChatSerial(subChatId, async () => {
      extensions.assertAllowed('edit-queue', subChatId);
      const result = await change();
      if (result) {
        dispatcher.processNextInQueue(subChatId);
        dispatcher.broadcastQueueState(subChatId);
      }
      return result;
    });
  }

  #recover(subChatId: string): void {
    const { inputs, turns, dispatcher, windows } = this.#deps;
    // The inputs that wait for a migration start by themselves afterwards.
    if (businessAdmission.isTaskExecutionBlocked()) return;
    if (!turns.isFree(subChatId) || !inputs.recoverInterruptedTurnInputs(subChatId)) return;
    windows.broadcastChatMessagesInvalidated({ subChatIds: [subChatId], reason: 'external' });
    dispatcher.broadcastQueueState(subChatId);
  }

  /** Logs once per input that the shutdown keeps it from starting. */
  #logDeferredInput({ subChatId, items }: TurnInputQueueSnapshot): void {
    const next = items.find(({ state, blockedByPause }) => state === 'queued' && !blockedByPause);
    if (!next || this.#loggedDeferredInputs.has(next.id)) return;
    this.#loggedDeferredInputs.add(next.id);
    const log = conversationLogger(this.#deps.log, subChatId);
    log.warn('Queued turn dispatch deferred during cleanup', {
      input: shortId(next.id),
      gate: 'cleanup',
    });
  }

  #track(event: string, subChatId: string, fields: Record<string, unknown> = {}): void {
    this.#deps.tracking.track({ event_type: event, sub_chat_id: subChatId, ...fields });
  }
}
