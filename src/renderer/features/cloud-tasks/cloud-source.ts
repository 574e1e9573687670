import { replaceEqualDeep } from '@tanstack/react-query';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { CloudSessionSnapshot } from '#main/lib/cloud-tasks/provider/cloud-session-provider.ts';
import type {
  ConversationEvent,
  ConversationSource,
} from '#renderer/platform/conversation/conversation/conversation-source.ts';
import type { OutgoingMessage } from '#renderer/platform/composer/message-parts.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import {
  type AnswerRecord,
  resolveTurnFeedbackTargets,
} from '#renderer/platform/workbench/feedback-targets.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import type {
  TurnInputQueueItem,
  TurnInputQueueSnapshot,
} from '#shared/chat-session/turn-queue.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { createPhraseTest } from '#shared/messages/search-snippet.ts';
import { extractSearchableTextFromParts } from '#shared/messages/searchable-text.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { CloudTaskCache } from './cloud-task-cache.ts';
import {
  answerIdOf,
  questionIdOf,
  type Transcript,
  TranscriptReader,
  turnIdOf,
} from './transcript.ts';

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
  const inTask = { chatId: taskId, subChatId: taskId };
  const invalidated: ConversationEvent = {
    channel: 'chat:messages-invalidated',
    event: { subChatIds: [taskId], reason: 'log' },
  };
  let shown = nothing;
  /** The number of the last chunk of the running answer. */
  let sequence = 0;
  /** The turn of a message that is shown, but of which the task has not told yet. */
  let pendingTurnId: string | undefined;
  let waiting: CloudSessionSnapshot['waiting'] = [];
  let queueVersion = 0;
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

  function* describeChange(before: Transcript, after: Transcript): Generator<ConversationEvent> {
    const old = before.running;
    const now = after.running;
    const isSameTurn = old?.turnId === now?.turnId;
    const ended = isSameTurn ? undefined : after.messages.find(({ id }) => id === old?.answer.id);
    const question = isSameTurn ? undefined : now && after.messages.at(-1);
    const expected = [...before.messages, ended, question].filter(Boolean);
    const isContinued =
      expected.length === after.messages.length &&
      expected.every((message, index) => message === after.messages[index]) &&
      (isSameTurn || !old || ended !== undefined) &&
      (isSameTurn || !now || pendingTurnId === undefined || pendingTurnId === now.turnId);
    if (!isContinued) return yield invalidated;
    if (old && ended) {
      const { turnId, answer } = old;
      if (ended.parts !== answer.parts) yield writeAnswer(turnId, ended.parts);
      const { taskStatus = 'completed' } = ended.metadata;
      const event = {
        ...inTask,
        turnId,
        assistantMessageId: answer.id,
        taskStatus,
        eventId: turnId,
      };
      yield { channel: 'chat:stream-complete', event };
    }
    if (now && !isSameTurn) yield startAnswer(now.turnId, question);
    if (now && now.answer.parts !== (isSameTurn ? old?.answer.parts : undefined)) {
      yield writeAnswer(now.turnId, now.answer.parts);
    }
  }

  const startAnswer = (
    turnId: string,
    question?: Pick<StoredMessage, 'id' | 'parts' | 'createdAt'>,
  ): ConversationEvent => {
    sequence = 0;
    const userMessages = question
      ? [
          {
            id: question.id,
            role: 'user' as const,
            parts: question.parts as UserMessagePart[],
            createdAt: question.createdAt.toISOString(),
          },
        ]
      : [];
    const event = { ...inTask, turnId, assistantMessageId: answerIdOf(turnId), userMessages };
    return { channel: 'chat:stream-segment-start', event };
  };

  /** The view replaces the answer's parts, and draws only those that are new objects. */
  const writeAnswer = (
    turnId: string,
    parts: Transcript['messages'][number]['parts'],
  ): ConversationEvent => {
    sequence += 1;
    const chunk = {
      type: 'message-parts-snapshot' as const,
      parts,
      currentTextAcc: '',
      messageMetadata: {},
    };
    return { channel: 'chat:stream-chunk', event: { ...inTask, turnId, sequence, chunk } };
  };

  const readQueue = (snapshot: CloudSessionSnapshot): TurnInputQueueSnapshot => {
    const now = replaceEqualDeep(waiting, snapshot.waiting);
    if (now !== waiting) queueVersion += 1;
    waiting = now;
    const paused = waiting.some(({ isHeld }) => isHeld);
    return {
      subChatId: taskId,
      queueVersion,
      followUpMode: 'queue',
      paused,
      ...(paused && { pauseReason: 'user_stop' }),
      items: waiting.map(toQueueItem),
    };
  };

  const respond = async (response: InteractionResponse): Promise<boolean> => {
    if (response.kind !== 'approval') return false;
    const { toolUseId: key, approved, updatedInput, message } = response;
    const open = shown.interactions.find(({ interactionKey }) => interactionKey === key);
    if (!open) return false;
    if (open.kind === 'question') {
      const given = approved ? updatedInput?.answers : undefined;
      const answers = (given ?? {}) as Record<string, string | string[]>;
      await rpc.answerQuestion.mutate({ scope, taskId, questionKey: key, answers });
      return true;
    }
    const decision = approved ? 'approve' : 'reject';
    await rpc.respondConfirmation.mutate({ scope, taskId, confirmationKey: key, decision });
    // The task does not take words with a refusal. The view then sends them as a message.
    return !message;
  };

  return {
    subChatId: taskId,
    async getSnapshot() {
      const { running, interactions } = await read();
      if (!running) return null;
      const { turnId, answer } = running;
      return {
        ...inTask,
        turnId,
        assistantMessageId: answer.id,
        status: 'streaming',
        sequence,
        parts: answer.parts,
        currentTextAcc: '',
        messageMetadata: {},
        pendingInteractions: [...interactions],
      };
    },
    async listMessages({ limit, beforeSequence = Infinity }) {
      const older = (await listAll()).filter((message) => message.sequence < beforeSequence);
      const messages = older.slice(-limit);
      const hasMoreBefore = messages.length < older.length;
      return { messages, hasMoreBefore, oldestSequence: messages[0]?.sequence ?? null };
    },
    async findMessages(text) {
      const isFound = createPhraseTest(text);
      const all = await listAll();
      return all.flatMap(({ id, parts }) =>
        isFound(extractSearchableTextFromParts(parts)) ? [id] : [],
      );
    },
    getMessage: async (id) => (await listAll()).find((message) => message.id === id) ?? null,
    follow(receive): Dispose {
      const stopEvents = events.on(receive);
      const stop = cache.subscribe(() => {
        const snapshot = cache.getLoaded();
        if (!snapshot || shown === nothing) return;
        const knownVersion = queueVersion;
        const queue = readQueue(snapshot);
        const before = shown;
        shown = reader.read(snapshot);
        for (const change of describeChange(before, shown)) receive(change);
        if (knownVersion !== queueVersion) receive({ channel: 'chat:queue-changed', event: queue });
        if (before.messages.length < shown.messages.length) pendingTurnId = undefined;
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
      // The service names a turn after its message, which can therefore be shown while it is being delivered.
      if (!shown.running) {
        pendingTurnId = turnId;
        const question = { id: questionIdOf(turnId), parts, createdAt: new Date() };
        events.emit(startAnswer(turnId, question));
      }
      let isAccepted = false;
      try {
        isAccepted = await send(message);
      } finally {
        // One that waits stands in the queue.
        if (!isAccepted && pendingTurnId === turnId) {
          pendingTurnId = undefined;
          events.emit(invalidated);
        }
      }
    },
    findFeedbackTarget(messageId, scene) {
      const answered = shown.messages.findIndex(({ id }) => id === messageId);
      const question = shown.messages[answered - 1];
      const records = shown.messages.map(toAnswerRecord);
      const found = resolveTurnFeedbackTargets(taskId, records, scene).get(`turn:${question?.id}`);
      return found && { sessionId: found.sessionId, turnId: found.turnId };
    },
    hasOneMode: true,
    stop: () => rpc.stopTask.mutate({ scope, taskId }),
    queue: {
      get: async () => readQueue(await cache.whenLoaded()),
      resume: () => rpc.resumeMessages.mutate({ scope, taskId }),
      remove: (attemptId) => rpc.withdrawMessage.mutate({ scope, taskId, attemptId }),
    },
    suggestion: {
      get: () => rpc.suggestMessage.query({ scope, taskId }),
      dismiss: () => rpc.dismissSuggestion.mutate({ scope, taskId }),
    },
    interactions: {
      list: async () => (await read()).interactions,
      respond,
      // The task waits for as long as it takes.
      stopCountdown: async () => {},
    },
  };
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

function toQueueItem({
  attemptId: id,
  text,
  fileCount: attachmentCount,
  registeredAt,
  isHeld,
  canWithdraw,
}: CloudSessionSnapshot['waiting'][number]): TurnInputQueueItem {
  return {
    id,
    messageId: questionIdOf(id),
    prompt: text,
    promptPreview: text,
    attachmentCount,
    queuedAt: new Date(registeredAt).toISOString(),
    // Nothing can be done with a message that may have left.
    state: canWithdraw ? 'queued' : 'steering',
    version: 0,
    source: 'desktop',
    deliveryPolicy: 'session-default',
    blockedByPause: isHeld,
    editing: false,
  };
}
