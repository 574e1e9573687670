import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { toAnswer, toFailurePart } from '#renderer/platform/cloud-tasks/message-parts.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { isRecord } from '#shared/json.ts';
import type { SpaceMessage } from '#shared/spaces/conversation.ts';
import type { OutgoingSpaceMessage } from '#shared/spaces/watch.ts';
import type { TaskStatus } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { ConversationMessage } from '../watch/conversation-messages.ts';
import { type OpenQuestion, readOpenQuestion } from './question-card.ts';
import type { SpaceMessagesView } from './space-messages.ts';

type SpaceFile = SpaceMessage['files'][number];

export interface SpaceTranscript {
  /** All messages, with the running answer. */
  messages: readonly StoredMessage[];
  running?: StoredMessage;
  questions: readonly OpenQuestion[];
}

/**
 * Makes the messages that a conversation's view shows. One that has not changed stays the same object, so that a growing
 * answer costs no more in a long conversation.
 */
export class TranscriptReader {
  readonly #hasNames: boolean;
  readonly #known = new WeakMap<ConversationMessage, StoredMessage>();
  readonly #outgoing = new WeakMap<OutgoingSpaceMessage, StoredMessage>();
  readonly #questions = new WeakMap<ConversationMessage, OpenQuestion | null>();

  constructor({ hasNames }: { hasNames: boolean }) {
    this.#hasNames = hasNames;
  }

  read({ state, outgoing }: SpaceMessagesView): SpaceTranscript {
    const received = (state?.messages ?? []).filter(({ visibility }) => visibility === 'active');
    const lastSequence = received.at(-1)?.sequence ?? 0;
    const messages = [
      ...received.filter(isShown).map((message) => this.#toMessage(message)),
      ...outgoing.map((message, index) => this.#toOwnMessage(message, lastSequence + index + 1)),
    ];
    const runningId = state?.assistant.messageId;
    const running = messages.find(
      ({ id, metadata }) => id === runningId && metadata.taskStatus === 'running',
    );
    const questions = received.flatMap((message) => this.#readQuestion(message) ?? []);
    return { messages, running, questions };
  }

  #readQuestion(message: ConversationMessage): OpenQuestion | null {
    const known = this.#questions.get(message);
    if (known !== undefined) return known;
    const question = readOpenQuestion(message) ?? null;
    this.#questions.set(message, question);
    return question;
  }

  #toOwnMessage(message: OutgoingSpaceMessage, sequence: number): StoredMessage {
    const known = this.#outgoing.get(message);
    if (known?.sequence === sequence) return known;
    const { commandId: id, text, createdAt } = message;
    const converted: StoredMessage = {
      id,
      role: 'user',
      parts: [textPart(text)],
      metadata: {},
      sequence,
      createdAt: new Date(createdAt),
    };
    this.#outgoing.set(message, converted);
    return converted;
  }

  #toMessage(message: ConversationMessage): StoredMessage {
    const known = this.#known.get(message);
    if (known) return known;
    const isAnswer = message.sender.kind === 'assistant';
    const converted: StoredMessage = {
      id: message.messageId,
      role: isAnswer ? 'assistant' : 'user',
      parts: isAnswer ? buildAnswer(message) : [textPart(message.text)],
      metadata: {
        ...(isAnswer && { taskStatus: statusOf(message) }),
        ...(isAnswer && this.#hasNames && { senderName: message.sender.name }),
      },
      sequence: message.sequence,
      createdAt: new Date(message.createdAt),
    };
    this.#known.set(message, converted);
    return converted;
  }
}

/** A question stands in a card, and afterwards in the answer that has asked it. */
function isShown({ structuredContent }: ConversationMessage): boolean {
  return structuredContent === undefined;
}

/** What members write is never parsed as markup. */
function textPart(text: string): MessagePart {
  return { type: 'text', text, editorBody: 'start', literal: true };
}

function statusOf({ messageStatus, outcome }: ConversationMessage): TaskStatus {
  if (messageStatus === 'streaming') return 'running';
  if (outcome === 'stopped') return 'cancelled';
  return outcome ?? 'completed';
}

function buildAnswer({ answer, text, files }: ConversationMessage): MessagePart[] {
  if (!answer) return [{ type: 'text', text }];
  const parts = toAnswer(answer.parts);
  return [
    ...parts.filter((part) => !(part.type === 'artifact' && part.path !== undefined)),
    ...parts.flatMap(hideWrittenFile),
    ...files.map(toProduct),
    ...(answer.error ? [toFailurePart(answer.error)] : []),
  ];
}

/** Members reach only the copy in the space's drive, and not the file in the folder where the agent has worked. */
function hideWrittenFile(part: MessagePart): MessagePart[] {
  if (part.type !== 'tool-Write' && part.type !== 'tool-Edit') return [];
  const input = isRecord(part.input) ? part.input : {};
  if (typeof input.file_path !== 'string') return [];
  const { file_path: path } = input;
  return [{ ...product, artifactId: path, path, metadata: { isRemoved: true } }];
}

function toProduct(file: SpaceFile): MessagePart {
  return { ...product, artifactId: file.entryId, fileName: file.name, path: pathOfFile(file) };
}

const product = {
  type: 'artifact',
  state: 'output-available',
  disposition: 'published',
  mediaType: 'file',
} as const;

/** Names a file for the conversation's view. Its folder is what the user reads as the file's place. */
function pathOfFile({ name }: SpaceFile): string {
  return `${t('spaceChat.files')}/${name}`;
}

/** Returns the latest file of the assistant with this path. An attachment of a member can have the same name. */
export function findProduct(
  messages: readonly ConversationMessage[],
  path: string,
): SpaceFile | undefined {
  return messages
    .flatMap(({ files }) => files)
    .findLast((file) => file.collection === 'materials' && pathOfFile(file) === path);
}
