import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type {
  ConversationEvent,
  ConversationSource,
} from '#renderer/platform/conversation/conversation/conversation-source.ts';
import type { OutgoingMessage } from '#renderer/platform/composer/message-parts.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import {
  type AnswerRecord,
  type AnswerTarget,
  type FeedbackScene,
  resolveTurnFeedbackTargets,
} from '#renderer/platform/workbench/feedback-targets.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { InteractionResponse, PendingInteraction } from '#shared/chat-session/interactions.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { TranscriptEvents } from './transcript-events.ts';
import { WaitingMessages } from './waiting-messages.ts';
import { findInMessages } from '#renderer/platform/conversation/conversation/find-in-messages.ts';
import type { CloudTaskCache } from './cloud-task-cache.ts';
import { type Transcript, TranscriptReader, turnIdOf } from './transcript.ts';

interface Deps {
  cache: CloudTaskCache;
  rpc: Pick<
    RpcApi['cloudTasks'],
    | 'stopTask'
    | 'answerQuestion'
    | 'respondConfirmation'
    | 'resumeMessages'
    | 'withdrawMessage'
    | 'suggestMessage'
    | 'dismissSuggestion'
  >;
  scope: CloudScope;
  taskId: string;
  /** Returns false if the message waits. */
  send: (message: OutgoingMessage) => Promise<boolean>;
}

const nothing: Transcript = { messages: [], interactions: [] };

/** Returns the source of a conversation that runs in the background. */
export function createCloudSource({ cache, rpc, scope, taskId, send }: Deps): ConversationSource {
  const reader = new TranscriptReader(taskId);
  const changes = new TranscriptEvents(taskId);
  const queue = new WaitingMessages(taskId);
  let shown = nothing;
  const events = new Emitter<ConversationEvent>();

  const read = async (): Promise<Transcript> => {
    const snapshot = await cache.whenLoaded();
    // While somebody follows the task, its events lead from one transcript to the next.
    if (shown === nothing) shown = reader.read(snapshot);
    return shown;
  };
  const listAll = async () => {
    const { messages, running } = await read();
    return running ? [...messages, running.answer] : messages;
  };

  return {
    subChatId: taskId,
    async getSnapshot() {
      return changes.toSnapshot(await read());
    },
    async listMessages({ limit, beforeSequence = Infinity }) {
      const older = (await listAll()).filter((message) => message.sequence < beforeSequence);
      const messages = older.slice(-limit);
      const hasMoreBefore = messages.length < older.length;
      return { messages, hasMoreBefore, oldestSequence: messages[0]?.sequence ?? null };
    },
    findMessages: async (text) => findInMessages(await listAll(), text),
    getMessage: async (id) => (await listAll()).find((message) => message.id === id) ?? null,
    follow(receive): Dispose {
      const stopEvents = events.on(receive);
      const stop = cache.subscribe(() => {
        const snapshot = cache.getLoaded();
        if (!snapshot || shown === nothing) return;
        const { version } = queue;
        const waiting = queue.read(snapshot);
        const before = shown;
        shown = reader.read(snapshot);
        for (const change of changes.describe(before, shown)) receive(change);
        if (version !== queue.version) receive({ channel: 'chat:queue-changed', event: waiting });
        if (before.interactions === shown.interactions) return;
        const pendingInteractions = [...shown.interactions];
        const event = { subChatId: taskId, pendingInteractions };
        receive({ channel: 'chat:interactions-changed', event });
      });
      return () => {
        stop();
        stopEvents();
        shown = nothing;
      };
    },
    async send(message) {
      const { userMessageId: turnId, userMessageParts: parts } = message;
      if (!shown.running) events.emit(changes.startPending(turnId, parts));
      let isAccepted = false;
      try {
        isAccepted = await send(message);
      } finally {
        // One that waits stands in the queue.
        const cancelled = isAccepted ? undefined : changes.cancelPending(turnId);
        if (cancelled) events.emit(cancelled);
      }
    },
    findFeedbackTarget: (messageId, scene) =>
      findFeedbackTarget(taskId, shown.messages, { messageId, scene }),
    hasOneMode: true,
    stop: () => rpc.stopTask.mutate({ scope, taskId }),
    queue: {
      get: async () => queue.read(await cache.whenLoaded()),
      resume: () => rpc.resumeMessages.mutate({ scope, taskId }),
      remove: (attemptId) => rpc.withdrawMessage.mutate({ scope, taskId, attemptId }),
    },
    suggestion: {
      get: () => rpc.suggestMessage.query({ scope, taskId }),
      dismiss: () => rpc.dismissSuggestion.mutate({ scope, taskId }),
    },
    interactions: {
      list: async () => (await read()).interactions,
      async respond(response) {
        if (response.kind !== 'approval') return false;
        const { toolUseId: key } = response;
        const open = shown.interactions.find(({ interactionKey }) => interactionKey === key);
        return open !== undefined && answer({ rpc, scope, taskId }, open, response);
      },
      // The task waits for as long as it takes.
      stopCountdown: async () => {},
    },
  };
}

type Approval = Extract<InteractionResponse, { kind: 'approval' }>;

/** Sends the user's answer to a question, or their decision. */
async function answer(
  { rpc, scope, taskId }: Pick<Deps, 'rpc' | 'scope' | 'taskId'>,
  { kind }: PendingInteraction,
  { toolUseId: key, approved, updatedInput, message }: Approval,
): Promise<boolean> {
  if (kind === 'question') {
    const given = approved ? updatedInput?.answers : undefined;
    const answers = (given ?? {}) as Record<string, string | string[]>;
    await rpc.answerQuestion.mutate({ scope, taskId, questionKey: key, answers });
    return true;
  }
  const decision = approved ? 'approve' : 'reject';
  await rpc.respondConfirmation.mutate({ scope, taskId, confirmationKey: key, decision });
  // The task does not take words with a refusal. The view then sends them as a message.
  return !message;
}

function findFeedbackTarget(
  taskId: string,
  messages: readonly StoredMessage[],
  { messageId, scene }: { messageId: string; scene: FeedbackScene },
): AnswerTarget | undefined {
  const answered = messages.findIndex(({ id }) => id === messageId);
  const question = messages[answered - 1];
  const records = messages.map(toAnswerRecord);
  const found = resolveTurnFeedbackTargets(taskId, records, scene).get(`turn:${question?.id}`);
  return found && { sessionId: found.sessionId, turnId: found.turnId };
}

function toAnswerRecord({ id, role, parts, metadata }: StoredMessage): AnswerRecord {
  if (role !== 'assistant') return { id, role: 'user' };
  const { taskStatus } = metadata;
  const isCancelled = taskStatus === 'cancelled';
  const isEnded = isCancelled || taskStatus === 'completed';
  return {
    id,
    role,
    phase: isEnded ? 'completed' : taskStatus === 'failed' ? 'failed' : 'running',
    ...(isCancelled && { stopReason: 'cancelled' }),
    // The window adds an answer to a turn that has ended without one.
    terminalOrigin: parts.length === 0 ? 'synthetic' : 'backend',
    backendTurnId: turnIdOf(id),
  };
}
