import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { syncAddedDirectoriesToActiveMainSessions } from '#main/lib/chat-sessions/lifecycle/added-directories.ts';
import { getChatLifecycle } from '#main/lib/chat-sessions/lifecycle/chat-lifecycle.ts';
import { endLocalModelSessionsOf } from '#main/lib/chat-sessions/local-inference/start.ts';
import {
  archiveChatsBatch,
  restoreChatsBatch,
  restoreDeletedChatsBatch,
} from '#main/lib/data/chats/archive-chats.ts';
import { clearChatGroup, setChatGroupColor } from '#main/lib/data/chats/chat-groups.ts';
import { removeUnusedUpload } from '#main/lib/data/chats/conversation-files.ts';
import { getChatRecord, getSubChatRecord } from '#main/lib/data/chats/page-records.ts';
import {
  isInChatApp,
  listArchivedChats,
  listDeletedChats,
} from '#main/lib/data/chats/read-chats.ts';
import {
  addChatDirectories,
  renameSubChat,
  updateSubChatMessageFeedback,
} from '#main/lib/data/chats/update-chats.ts';
import type { DraftWindow } from '#main/lib/data/drafts/draft-leases.ts';
import { listMessagesAround, listMessagePage } from '#main/lib/data/messages/history-pages.ts';
import { migrateSubChatOnDemand } from '#main/lib/data/messages/legacy-messages.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import {
  listMatchesInSubChat,
  searchMessagesInSubChat,
} from '#main/lib/data/messages/message-search.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { sessionHistoryService } from '#main/lib/data/session-history/session-history-service.ts';
import {
  acknowledgeStoppedFirstTurn,
  getStoppedFirstTurn,
  getStoppedFirstTurnStatus,
  isStoppedFirstTurnRestorationBlocked,
} from '#main/lib/data/turn-inputs/stopped-first-turns.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { registerSensitiveHistory } from '#main/lib/security/vault/protected-history.ts';
import {
  chatDirectoriesSchema,
  chatGroupColorSchema,
  chatGroupSchema,
  chatRenameSchema,
  chatSchema,
  chatSelectionSchema,
  forkTargetSchema,
  historyAroundSchema,
  historyRequestSchema,
  messageFeedbackSchema,
  messageSchema,
  messageSearchSchema,
  storedUploadSchema,
  uploadSchema,
} from '#shared/chats/chat-requests.ts';
import {
  conversationSchema,
  firstTurnSchema,
  firstTurnTargetSchema,
  sessionDraftRequestSchema,
  stoppedFirstTurnSchema,
} from '#shared/chats/session-drafts.ts';
import { subChatSchema } from '#shared/chat-session/turn-queue.ts';
import { CodedError } from '#shared/errors.ts';
import { sidebarProcedures } from './sidebar.ts';
import { identityProcedure, type RpcContext, router } from './trpc.ts';

const onChats = identityProcedure.input(chatSelectionSchema);

/** Serves tasks and their conversations. See `src/shared/chats/README.md`. */
export const chatProcedures = router({
  ...sidebarProcedures,
  get: identityProcedure.input(chatSchema).query(({ input }) => getChatRecord(input.id)),
  getSubChat: identityProcedure.input(chatSchema).query(({ input }) => getSubChatRecord(input.id)),
  listArchived: identityProcedure.query(() => listArchivedChats()),
  listDeleted: identityProcedure.query(() => listDeletedChats()),

  listMessages: identityProcedure.input(historyRequestSchema).query(({ input }) => {
    migrateSubChatOnDemand(input.subChatId);
    registerSensitiveHistory(input.subChatId);
    return listMessagePage(input);
  }),
  listMessagesAround: identityProcedure
    .input(historyAroundSchema)
    .query(({ input }) => listMessagesAround(input)),
  /** Returns a whole message, even one that was too large for a page of the history. */
  getMessage: identityProcedure
    .input(messageSchema)
    .query(({ input }) => getMessageById(input.subChatId, input.messageId) ?? null),
  searchMessages: identityProcedure
    .input(messageSearchSchema)
    .query(({ input }) => searchMessagesInSubChat(input)),
  /** Returns the ids of all messages that `searchMessages` would find without its limit, oldest first. */
  listMatches: identityProcedure
    .input(messageSearchSchema)
    .query(({ input: { subChatId, query } }) => listMatchesInSubChat(subChatId, query)),

  /** Returns the files that a conversation has produced so far. */
  getArtifactSnapshot: identityProcedure.input(subChatSchema).query(({ input: { subChatId } }) => {
    assertSubChatIdentityAccess(subChatId);
    return sessionHistoryService.getArtifactSnapshot({ subChatId, allowedDirectories: [] });
  }),

  getOrCreateSessionDraft: identityProcedure
    .input(sessionDraftRequestSchema)
    .mutation(({ ctx, input }) =>
      getChatLifecycle().drafts.getOrCreateSessionDraft(windowOf(ctx), input),
    ),
  getSessionDraft: identityProcedure
    .input(subChatSchema)
    .query(({ ctx, input }) =>
      getChatLifecycle().drafts.getSessionDraft(input.subChatId, windowOf(ctx)),
    ),
  discardSessionDraft: identityProcedure
    .input(subChatSchema)
    .mutation(({ ctx, input }) =>
      getChatLifecycle().drafts.discardSessionDraft(input.subChatId, windowOf(ctx)),
    ),
  submitSessionDraftFirstTurn: identityProcedure
    .input(firstTurnSchema)
    .mutation(({ ctx, input }) =>
      getChatLifecycle().firstTurns.submitSessionDraftFirstTurn(input, windowOf(ctx)),
    ),
  getSessionDraftFirstTurn: identityProcedure
    .input(firstTurnTargetSchema)
    .query(({ ctx, input }) =>
      getChatLifecycle().firstTurns.getSessionDraftFirstTurn(input, windowOf(ctx)),
    ),
  /** Returns the first message that was stopped before it was shown, so that the composer can offer it again. */
  getStoppedFirstTurn: identityProcedure.input(conversationSchema).query(({ input }) => {
    const item = getStoppedFirstTurn(input);
    return (
      item && { item, isBlocked: isStoppedFirstTurnRestorationBlocked(input.subChatId, item.id) }
    );
  }),
  getStoppedFirstTurnStatus: identityProcedure
    .input(stoppedFirstTurnSchema)
    .query(({ input }) => getStoppedFirstTurnStatus(input)),
  acknowledgeStoppedFirstTurn: identityProcedure
    .input(stoppedFirstTurnSchema)
    .mutation(({ input }) => acknowledgeStoppedFirstTurn(input)),
  saveUpload: identityProcedure.input(uploadSchema).mutation(async ({ ctx, input }) => {
    const { subChatId } = input;
    const chatId = getChatLifecycle().drafts.getReservedChatId(subChatId, windowOf(ctx));
    // The guests of a chat app share its uploads.
    return isInChatApp(subChatId)
      ? { path: await chatWorkspaces.saveOwnersFile(chatId, input), isOwnFile: true }
      : { path: await chatWorkspaces.saveUpload(chatId, input), subChatId };
  }),
  /** Deletes what `saveUpload` stored, when the user removes it from a message before sending that. */
  removeUpload: identityProcedure.input(storedUploadSchema).mutation(({ ctx, input }) => {
    const { drafts } = getChatLifecycle();
    return removeUnusedUpload(drafts.getReservedChatId(input.subChatId, windowOf(ctx)), input.path);
  }),

  rename: identityProcedure.input(chatRenameSchema).mutation(({ input }) => {
    const renamed = renameSubChat({ id: input.subChatId, name: input.name });
    if (!renamed) throw new CodedError('SUB_CHAT_NOT_FOUND');
  }),
  setGroupColor: identityProcedure
    .input(chatGroupColorSchema)
    .mutation(({ input }) => void setChatGroupColor(input)),
  clearGroup: identityProcedure
    .input(chatGroupSchema)
    .mutation(({ input }) => clearChatGroup(input.groupId)),
  setMessageFeedback: identityProcedure
    .input(messageFeedbackSchema)
    .mutation(({ input }) => void updateSubChatMessageFeedback(input)),
  addDirectories: identityProcedure
    .input(chatDirectoriesSchema)
    .mutation(async ({ input: { id, directories } }) => {
      const added = addChatDirectories(id, directories);
      await syncAddedDirectoriesToActiveMainSessions(id, added, getChatSessions().engines);
      return added;
    }),
  fork: identityProcedure
    .input(forkTargetSchema)
    .mutation(({ input }) => getChatLifecycle().forks.forkChatFromMessage(input)),

  /** Disconnects a conversation of a chat platform from the task that answers in it. */
  unbindImChat: identityProcedure.input(chatSchema).mutation(async ({ input }) => {
    const { getImChannels } = await import('#main/lib/im-channels/im-channels.ts');
    return getImChannels().inbound.unbindImChat(input.id);
  }),

  archive: onChats.mutation(({ input: { ids } }) => {
    archiveChatsBatch(ids);
    return endLocalModelSessionsOf(ids);
  }),
  unarchive: onChats.mutation(({ input }) => void restoreChatsBatch(input.ids)),
  moveToTrash: onChats.mutation(async ({ input: { ids } }) => {
    await getChatLifecycle().deletion.moveToTrash(ids);
    return endLocalModelSessionsOf(ids);
  }),
  restoreFromTrash: onChats.mutation(({ input }) => void restoreDeletedChatsBatch(input.ids)),
  /** Returns the ids of the deleted chats. Those that have been restored meanwhile are kept. */
  deletePermanently: onChats.mutation(async ({ input }) => {
    const { deletion } = getChatLifecycle();
    const result = await deletion.permanentlyDeleteChatsBatch(input.ids, 'archived-or-trashed');
    if (result.error !== undefined) throw result.cause;
    return result.deletedIds;
  }),
  emptyTrash: identityProcedure.mutation(() => getChatLifecycle().deletion.emptyChatTrash()),
});

/** Returns the calling window. A call from the main process counts as one from the main window. */
function windowOf({ caller }: RpcContext): DraftWindow {
  if (!caller) return { id: 'main', storageId: 'main', isClosed: () => false };
  const { window } = caller;
  return {
    id: windowManager.getStableId(window),
    storageId: windowManager.getStorageId(window),
    isClosed: () => window.isClosed,
  };
}
