import { replaceEqualDeep } from '@tanstack/react-query';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { CloudSessionSnapshot } from '#main/lib/cloud-tasks/provider/cloud-session-provider.ts';
import type {
  CloudTurn,
  CloudViewMessage,
  OpenInteraction,
} from '#main/lib/cloud-tasks/records/project-records.ts';
import { describeRequest } from '#renderer/platform/cloud-tasks/describe-request.ts';
import {
  toAnswer,
  toFailurePart,
  toQuestionParts,
} from '#renderer/platform/cloud-tasks/message-parts.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { showApproval } from '#shared/chat-session/show-approval.ts';
import type { TaskStatus } from '#shared/messages/message.ts';

/** What a conversation's view shows of a snapshot. */
export interface Transcript {
  /** The messages, without the running answer. */
  messages: readonly StoredMessage[];
  running?: { turnId: string; answer: StoredMessage };
  interactions: readonly PendingInteraction[];
}

interface KnownMessage {
  source: CloudViewMessage;
  status: TaskStatus;
  message: StoredMessage;
}

/**
 * Makes messages from the snapshots of a task. What has not changed since the last snapshot stays the same object, so
 * that a growing answer costs no more in a long conversation.
 */
export class TranscriptReader {
  readonly #taskId: string;
  readonly #known = new Map<string, KnownMessage>();
  #sources: readonly CloudViewMessage[] = [];
  #interactions: readonly PendingInteraction[] = [];

  constructor(taskId: string) {
    this.#taskId = taskId;
  }

  read({ view }: CloudSessionSnapshot): Transcript {
    const { messages: received, turns } = view.projection;
    this.#sources = replaceEqualDeep(this.#sources, received);
    const interactions = view.facts.activeInteractions.flatMap((open) => this.#toInteraction(open));
    this.#interactions = replaceEqualDeep(this.#interactions, interactions);

    const answered = new Set(
      this.#sources.flatMap(({ role, turnId }) => (role === 'assistant' ? [turnId] : [])),
    );
    const all = this.#sources
      .flatMap((source) => {
        const { turnId } = source;
        const hasBrokenOff = !answered.has(turnId) && turns.get(turnId)?.state === 'failed';
        return hasBrokenOff ? [source, this.#emptyAnswerTo(source)] : [source];
      })
      .map((source, index) => this.#toMessage(source, index + 1, turns.get(source.turnId)));
    const [turnId, turn] = [...turns].at(-1) ?? [];
    if (turnId === undefined || turn?.state !== 'running') {
      return { messages: all, interactions: this.#interactions };
    }
    const id = answerIdOf(turnId);
    const answer = all.find((message) => message.id === id) ?? {
      id,
      role: 'assistant',
      parts: [],
      metadata: { taskStatus: 'running' },
      sequence: all.length + 1,
      createdAt: all.at(-1)?.createdAt ?? new Date(),
    };
    const messages = all.filter((message) => message !== answer);
    return { messages, running: { turnId, answer }, interactions: this.#interactions };
  }

  /** Stands for the answer of a turn that has failed before it said anything. */
  #emptyAnswerTo(question: CloudViewMessage): CloudViewMessage {
    const known = this.#known.get(answerIdOf(question.turnId))?.source;
    if (known?.parts.length === 0) return known;
    return { ...question, role: 'assistant', parts: [] };
  }

  #toMessage(source: CloudViewMessage, sequence: number, turn?: CloudTurn): StoredMessage {
    const { role, turnId, createdAt, parts } = source;
    const id = role === 'user' ? questionIdOf(turnId) : answerIdOf(turnId);
    const isAnswer = role === 'assistant';
    const status = isAnswer ? statusOf(turn) : 'completed';
    const known = this.#known.get(id);
    if (known?.source === source && known.status === status) return known.message;
    const failure = isAnswer && turn?.error ? [toFailurePart(turn.error)] : [];
    const message: StoredMessage = {
      id,
      role,
      parts: isAnswer ? [...toAnswer(parts), ...failure] : toQuestionParts(parts),
      metadata: isAnswer ? { taskStatus: status } : {},
      sequence,
      createdAt: createdAt === undefined ? new Date() : new Date(createdAt),
    };
    this.#known.set(id, { source, status, message });
    return message;
  }

  /** Requests that the window cannot answer stand in the conversation only. */
  #toInteraction(open: OpenInteraction): PendingInteraction[] {
    const { interactionKey, question, confirmation } = open;
    const common = {
      interactionKey,
      interactionId: interactionKey,
      subChatId: this.#taskId,
      registeredAt: 0,
    };
    if (question) {
      const { questions } = question;
      return [
        {
          ...common,
          kind: 'question',
          toolName: 'AskUserQuestion',
          toolInput: { questions },
          questions: questions.map((each, index) => ({
            ...each,
            questionId: `${interactionKey}:${index}`,
            responseKey: each.question,
          })),
        },
      ];
    }
    if (!confirmation) return [];
    const { title, description: subject = '', notes } = confirmation;
    const details = notes?.split('\n').map((value) => ({ name: '', value }));
    const described = describeRequest(title, subject) ?? { title, subject, details };
    return [
      {
        ...common,
        kind: 'confirmation',
        toolName: title,
        toolInput: {},
        surfaceDetails: showApproval(described, t),
      },
    ];
  }
}

/** Each turn has one question and one answer, whose ids are known before they arrive. */
export function questionIdOf(turnId: string): string {
  return `question:${turnId}`;
}

export function answerIdOf(turnId: string): string {
  return `answer:${turnId}`;
}

/** Returns the turn of an answer. */
export function turnIdOf(answerId: string): string {
  return answerId.slice(answerIdOf('').length);
}

function statusOf(turn: CloudTurn | undefined): TaskStatus {
  if (turn?.isCancelled) return 'cancelled';
  return turn?.state ?? 'completed';
}
