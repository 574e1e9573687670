import { useQueryClient } from '@tanstack/react-query';
import * as z from 'zod';
import { draftInTask, useMoveDraft } from '#renderer/platform/composer/draft.ts';
import type { OutgoingMessage } from '#renderer/platform/composer/message-parts.ts';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { readStored, writeStored } from '#renderer/platform/storage/page-storage.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { newTaskDraft } from './suggested-text.ts';
import type { Workplace } from './use-workplace.ts';

const attemptSchema = z.object({
  userMessageId: z.string(),
  chatId: z.string(),
  subChatId: z.string(),
});
const attemptKey = 'new-task-attempt';

/** Makes a task of the first message and goes there. */
export function useStartTask(
  workplace: Workplace,
  modelLevel: string | undefined,
): (message: OutgoingMessage) => Promise<void> {
  const session = usePageSession();
  const queryClient = useQueryClient();
  const moveDraft = useMoveDraft();
  const { localProjects } = session.rpc;
  /** The page may not have heard yet of a project that was made a moment ago. */
  const findPlace = async ({ localProjectId, folder = '' }: Workplace) => {
    if (!localProjectId) return { cwd: folder };
    const projects = await queryClient.fetchQuery(localProjects.list.queryOptions());
    const project = projects.find(({ id }) => id === localProjectId);
    return { cwd: project?.rootPaths[0] ?? '', localProjectId: project?.id };
  };
  return async (message) => {
    const place = await findPlace(workplace);
    const target = await reserveTask(session, message.userMessageId);
    await session.rpc.chats.submitSessionDraftFirstTurn.mutate({
      ...place,
      ...target,
      ...message,
      modelLevel,
    });
    // So that one screen follows the other without a gap.
    const { chats } = session.rpc;
    await queryClient.prefetchQuery(chats.get.queryOptions({ id: target.chatId }));
    // Whoever has written on meanwhile goes on there.
    moveDraft(newTaskDraft, draftInTask(target.chatId, target.subChatId), message.userMessageId);
    const isCurrent = (): boolean => session.isCurrent();
    mainNavigation.navigate({ type: 'chat', ...target }, { isCurrent });
  };
}

/**
 * The ids that the task will have. They are kept with the message: if the window went away while it was being
 * sent, the next attempt has to name the same ones, or there would be two tasks.
 */
async function reserveTask({ rpc }: PageSession, userMessageId: string) {
  const before = readStored(attemptKey, attemptSchema);
  const isSame = before?.userMessageId === userMessageId;
  const { chatId, subChatId } = isSame
    ? before
    : await rpc.chats.getOrCreateSessionDraft.mutate({});
  writeStored(attemptKey, { userMessageId, chatId, subChatId });
  return { chatId, subChatId };
}
