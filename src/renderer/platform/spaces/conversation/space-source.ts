import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { OutgoingMessage } from '#renderer/platform/composer/message-parts.ts';
import type {
  ConversationEvent,
  ConversationSource,
} from '#renderer/platform/conversation/conversation/conversation-source.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import { createPhraseTest } from '#shared/messages/search-snippet.ts';
import { extractSearchableTextFromParts } from '#shared/messages/searchable-text.ts';
import { type OpenQuestion, toInteraction } from './question-card.ts';
import type { SpaceMessages } from './space-messages.ts';
import { type SpaceTranscript, TranscriptReader } from './transcript.ts';

interface Deps {
  conversationId: string;
  messages: SpaceMessages;
  hasNames: boolean;
  send: (message: OutgoingMessage) => Promise<unknown>;
  stop: () => Promise<unknown>;
  answer: (
    question: OpenQuestion,
    response: Extract<InteractionResponse, { kind: 'approval' }>,
  ) => Promise<boolean>;
  openFile: (path: string) => Promise<void>;
  saveFile: (path: string) => Promise<void>;
}

/** A search loads this many messages at most. */
const maxSearched = 2000;

/** Returns the source of the conversation of a space. */
export function createSpaceSource(deps: Deps): ConversationSource {
  const { conversationId: subChatId, messages, hasNames } = deps;
  const reader = new TranscriptReader({ hasNames });
  const inConversation = { chatId: subChatId, subChatId };
  /** The number of the last chunk of the running answer. */
  let sequence = 0;
  let shown: SpaceTranscript = { messages: [], questions: [] };

  const read = async (): Promise<SpaceTranscript> => {
    await messages.whenLoaded();
    shown = reader.read(messages.getView());
    return shown;
  };
  const listInteractions = () =>
    shown.questions.map((question) => toInteraction(question, subChatId));

  /** The view replaces the answer's parts, and draws only those that are new objects. */
  const writeAnswer = ({ id, parts, metadata }: StoredMessage): ConversationEvent => {
    sequence += 1;
    const chunk = {
      type: 'message-parts-snapshot' as const,
      parts,
      currentTextAcc: '',
      messageMetadata: metadata,
    };
    return {
      channel: 'chat:stream-chunk',
      event: { ...inConversation, turnId: id, sequence, chunk },
    };
  };

  return {
    subChatId,
    async getSnapshot() {
      const { running } = await read();
      if (!running) return null;
      return {
        ...inConversation,
        turnId: running.id,
        assistantMessageId: running.id,
        status: 'streaming',
        sequence,
        parts: running.parts,
        currentTextAcc: '',
        messageMetadata: running.metadata,
        pendingInteractions: listInteractions(),
      };
    },
    async listMessages({ limit, beforeSequence = Infinity }) {
      const isOlder = ({ sequence: place }: StoredMessage): boolean => place < beforeSequence;
      let older = (await read()).messages.filter(isOlder);
      const { hasMoreBefore } = await messages.whenLoaded();
      if (older.length === 0 && hasMoreBefore) {
        await messages.loadOlder();
        older = (await read()).messages.filter(isOlder);
      }
      const page = older.slice(-limit);
      const state = await messages.whenLoaded();
      return {
        messages: page,
        hasMoreBefore: page.length < older.length || state.hasMoreBefore,
        oldestSequence: page[0]?.sequence ?? null,
      };
    },
    async findMessages(text) {
      const isFound = createPhraseTest(text);
      let state = await messages.whenLoaded();
      while (state.hasMoreBefore && state.messages.length < maxSearched) {
        await messages.loadOlder();
        state = await messages.whenLoaded();
      }
      return (await read()).messages.flatMap(({ id, parts }) =>
        isFound(extractSearchableTextFromParts(parts)) ? [id] : [],
      );
    },
    getMessage: async (id) => (await read()).messages.find((message) => message.id === id) ?? null,
    follow(receive) {
      return messages.subscribe(() => {
        if (!messages.getView().state) return;
        const before = shown;
        shown = reader.read(messages.getView());
        if (isOnlyGrowing(before, shown)) {
          if (shown.running !== before.running) receive(writeAnswer(shown.running!));
        } else {
          const event = { subChatIds: [subChatId], reason: 'log' as const };
          receive({ channel: 'chat:messages-invalidated', event });
        }
        if (isSameList(before.questions, shown.questions)) return;
        const event = { subChatId, pendingInteractions: listInteractions() };
        receive({ channel: 'chat:interactions-changed', event });
      });
    },
    send: deps.send,
    stop: deps.stop,
    openFile: deps.openFile,
    saveFile: deps.saveFile,
    hasOneMode: true,
    interactions: {
      list: async () => {
        await read();
        return listInteractions();
      },
      async respond(response) {
        if (response.kind !== 'approval') return false;
        const open = shown.questions.find(({ outputId }) => outputId === response.toolUseId);
        return open !== undefined && deps.answer(open, response);
      },
      // The assistant waits for as long as it takes.
      stopCountdown: async () => {},
    },
  };
}

/** Returns whether nothing has changed but the content of the running answer. */
function isOnlyGrowing(before: SpaceTranscript, after: SpaceTranscript): boolean {
  return (
    before.running?.id === after.running?.id &&
    before.messages.length === after.messages.length &&
    after.messages.every(
      (message, index) => message === before.messages[index] || message === after.running,
    )
  );
}

function isSameList(before: readonly unknown[], after: readonly unknown[]): boolean {
  return before.length === after.length && after.every((each, index) => each === before[index]);
}
