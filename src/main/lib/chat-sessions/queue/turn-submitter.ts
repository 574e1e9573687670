import { randomUUID } from 'node:crypto';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { runningTurnPolicy } from '#main/lib/data/turn-inputs/steering-admission.ts';
import type { TurnInputRepository } from '#main/lib/data/turn-inputs/turn-input-repository.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { submitWithSensitiveCheck } from '#main/lib/security/sensitive-data.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import type { TurnQueueService } from './turn-queue-service.ts';
import { durableMessageRequestDigest } from '../turns/durable-submissions.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';
import type { TurnOutcome, TurnOutcomes } from '../turns/turn-outcomes.ts';

type OptionalField =
  | 'userMessageId'
  | 'userMessageParts'
  | 'userMessageMetadata'
  | 'runtimeReminders'
  | 'userSelectedDirectories'
  | 'outputDirectory'
  | 'mode'
  | 'cwd'
  | 'ownerRunId';

export interface TurnRequest extends Partial<Pick<TurnInputParams, OptionalField>> {
  chatId: string;
  subChatId: string;
  source: TurnInputSource;
  /** Treated as literal text unless `userMessageParts` is given. */
  prompt: string;
  /** JSON data that says where the request came from, such as a channel id. The turn carries it unchanged. */
  callerContext?: Record<string, unknown>;
  /**
   * "queue" (the default) waits in the durable queue, and "steer" also tries to join the running turn. "join" does only
   * that: the input is discarded if no turn is running or if it ends without the input.
   */
  whenBusy?: 'queue' | 'steer' | 'join' | 'reject';
}

export interface SubmittedTurn {
  /** The id of the user message. "user.message" events carry it as `messageId`. */
  inputId: string;
  queued: boolean;
  /** Resolves exactly once and never rejects. It stays pending while the input waits in a paused queue. */
  outcome: Promise<TurnOutcome>;
  /** Removes the input from the queue or stops its turn. With a reason, the turn ends as failed. */
  cancel(failureReason?: string): Promise<void>;
}

/** The interface through which schedules, chat platforms, phones and applications run turns. */
export interface TurnSubmitter {
  /** Resolves once the input is accepted. With `whenBusy: 'reject'` it may throw `SESSION_BUSY`. */
  submit(request: TurnRequest): Promise<SubmittedTurn>;
}

interface Deps {
  sessions: Pick<
    ChatSessionService,
    'submitPersistentInput' | 'submitExclusive' | 'getRunningTurn' | 'cancel'
  >;
  queue: Pick<TurnQueueService, 'removeQueuedMessage'>;
  inputs: Pick<TurnInputRepository, 'getSubmission'>;
  outcomes: Pick<TurnOutcomes, 'expect' | 'settle'>;
}

/** Nobody is at the computer to decide about secrets in the message, so they are protected. */
const awaySources: readonly TurnInputSource[] = ['cron', 'im', 'mobile-remote', 'remote-control'];

export function createTurnSubmitter({ sessions, queue, inputs, outcomes }: Deps): TurnSubmitter {
  function findTurn({ subChatId, userMessageId }: TurnInputParams) {
    const turn = sessions.getRunningTurn(subChatId);
    return turn?.inputIds.has(userMessageId) ? turn : undefined;
  }

  async function enqueue(params: TurnInputParams, request: TurnRequest): Promise<boolean> {
    const { userMessageId } = params;
    const { queued } = await sessions.submitPersistentInput(params, {
      requestDigest: durableMessageRequestDigest(params),
      source: request.source,
      mode: request.whenBusy === 'steer' || request.whenBusy === 'join' ? 'steer' : 'followup',
      ...(request.whenBusy === 'join' && { deliveryPolicy: runningTurnPolicy }),
    });
    const state = inputs.getSubmission(userMessageId)?.state;
    const isWaiting = state === 'queued' || state === 'steering' || state === 'steer_failed';
    if (!isWaiting && !findTurn(params)) {
      outcomes.settle(
        { type: 'input.already-handled' },
        ({ inputId }) => inputId === userMessageId,
      );
    }
    return queued;
  }

  async function cancel(params: TurnInputParams, error: string | undefined): Promise<void> {
    const { subChatId, userMessageId } = params;
    if (!findTurn(params) && (await queue.removeQueuedMessage(subChatId, userMessageId))) return;
    // The input may have started while its removal was waiting.
    const turn = findTurn(params);
    if (!turn) return;
    sessions.cancel(subChatId, 'system', { error, taskStatus: error ? 'failed' : 'cancelled' });
    await turn.completion;
  }

  return {
    async submit(request) {
      businessAdmission.assertAvailable();
      const params = toParams(request);
      const inputId = params.userMessageId;
      // The waiter comes first, because a turn that cannot start ends before the submission returns.
      const { outcome, forget } = outcomes.expect(params.subChatId, inputId);
      try {
        const sender = {
          origin: request.source,
          isUnattended: awaySources.includes(request.source),
        };
        const queued = await submitWithSensitiveCheck(params, sender, async (checked) => {
          if (request.whenBusy !== 'reject') return enqueue(checked, request);
          await sessions.submitExclusive(checked);
          return false;
        });
        return { inputId, queued, outcome, cancel: (reason) => cancel(params, reason) };
      } catch (error) {
        forget();
        throw error;
      }
    },
  };
}

function toParams(turnRequest: TurnRequest): TurnInputParams {
  const { source, whenBusy: _, ...request } = turnRequest;
  const { userMessageId = randomUUID(), cwd = '', callerContext } = request;
  // A task that the user wants planned first is planned, whoever continues it.
  const isPlanned = getSubChatById(request.subChatId)?.mode === 'plan';
  const mode = request.mode ?? (isPlanned ? 'plan' : 'agent');
  return { ...request, userMessageId, mode, cwd, callerContext: { ...callerContext, source } };
}
