import { disposeAll } from '#shared/async/disposable.ts';
import { useMemo } from 'react';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import { chatWindowEventMembers } from '#shared/chat-session/window-events.ts';
import { mcpAppModelContextStore } from '../mcp-apps/model-context-store.ts';
import type { ConversationEvent, ConversationSource } from './conversation-source.ts';

interface Place {
  chatId: string;
  subChatId: string;
}

/** Returns the source of a conversation that the main process runs. */
export function useLocalSource({ chatId, subChatId }: Place): ConversationSource {
  const session = usePageSession();
  return useMemo(
    () => createLocalSource(session, { chatId, subChatId }),
    [session, chatId, subChatId],
  );
}

function createLocalSource(session: PageSession, place: Place): ConversationSource {
  const { agent, chats } = session.rpc;
  const { subChatId } = place;
  return {
    subChatId,
    isLocal: true,
    getSnapshot: () => agent.getSnapshot.query({ subChatId }),
    listMessages: (page) => chats.listMessages.query({ subChatId, ...page }),
    getMessage: (messageId) => chats.getMessage.query({ subChatId, messageId }),
    findMessages: (query) => chats.listMatches.query({ subChatId, query }),
    follow(receive) {
      const members = Object.entries(chatWindowEventMembers) as [
        keyof typeof chatWindowEventMembers,
        ConversationEvent['channel'],
      ][];
      const ends = members.map(([member, channel]) =>
        session.onDesktopEvent(member, (event) => receive({ channel, event } as ConversationEvent)),
      );
      return () => disposeAll(ends);
    },
    async send(message) {
      const mcpAppModelContext = mcpAppModelContextStore.get(subChatId);
      const context = mcpAppModelContext && { mcpAppModelContext };
      await agent.submitMessage.mutate({ ...place, cwd: '', ...message, ...context });
      if (mcpAppModelContext) mcpAppModelContextStore.clearSent(subChatId, mcpAppModelContext);
    },
    saveUpload: (upload) => chats.saveUpload.mutate({ subChatId, ...upload }),
    stop: (turnId) => agent.stopByUser.mutate({ subChatId, turnId }),
    interactions: {
      list: () => agent.getPendingInteractions.query({ subChatId }),
      respond: (response) => agent.respond.mutate(response),
      stopCountdown: (question) => agent.disableQuestionAutoSelect.mutate(question),
    },
    queue: {
      get: () => agent.getQueueState.query({ subChatId }),
      resume: () => agent.resumeQueue.mutate({ subChatId }),
      sendNow: (id) => agent.sendQueuedNow.mutate({ subChatId, id }),
      steer: (id) => agent.steerQueuedMessage.mutate({ subChatId, id }),
      remove: (id) => agent.removeQueuedMessage.mutate({ subChatId, id }),
      reorder: (order) => agent.reorderQueue.mutate({ subChatId, ...order }),
      setFollowUpMode: (mode) => agent.setFollowUpMode.mutate({ subChatId, mode }),
    },
  };
}
