import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { OutgoingMessage } from '#renderer/platform/composer/message-parts.ts';
import { AnswerEvents } from '#renderer/platform/conversation/conversation/answer-events.ts';
import type { ConversationSource } from '#renderer/platform/conversation/conversation/conversation-source.ts';
import { findInMessages } from '#renderer/platform/conversation/conversation/find-in-messages.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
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

/** Returns the source of the conversation of a space. */
export function createSpaceSource(deps: Deps): ConversationSource {
  const { conversationId: subChatId, messages, hasNames } = deps;
  const reader = new TranscriptReader({ hasNames });
  const answers = new AnswerEvents({ chatId: subChatId, subChatId });
  let shown: SpaceTranscript = { messages: [], questions: [] };

  const read = async (): Promise<SpaceTranscript> => {
    await messages.whenLoaded();
    shown = reader.read(messages.getView());
    return shown;
  };
  const listInteractions = () =>
    shown.questions.map((question) => toInteraction(question, subChatId));

  return {
    subChatId,
    async getSnapshot() {
      const { running } = await read();
      return running ? answers.toSnapshot(toAnswer(running), listInteractions()) : null;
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
      await loadForSearch(messages);
      return findInMessages((await read()).messages, text);
    },
    getMessage: async (id) => (await read()).messages.find((message) => message.id === id) ?? null,
    follow(receive) {
      return messages.subscribe(() => {
        if (!messages.getView().state) return;
        const before = shown;
        shown = reader.read(messages.getView());
        if (isOnlyGrowing(before, shown)) {
          if (shown.running !== before.running) receive(answers.write(toAnswer(shown.running!)));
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

/** A search loads this many messages at most. */
const maxSearched = 2000;

async function loadForSearch(messages: SpaceMessages): Promise<void> {
  let state = await messages.whenLoaded();
  while (state.hasMoreBefore && state.messages.length < maxSearched) {
    await messages.loadOlder();
    state = await messages.whenLoaded();
  }
}

function toAnswer({ id, parts, metadata }: StoredMessage) {
  return { turnId: id, answerId: id, parts, metadata };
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
