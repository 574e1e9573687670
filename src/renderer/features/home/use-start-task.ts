import { useQueryClient } from '@tanstack/react-query';
import { useSetAtom } from 'jotai';
import * as z from 'zod/mini';
import { workbenchTaskAtom } from '#renderer/platform/app-views/window-launch.ts';
import {
  draftInTask,
  newTaskDraft,
  useMoveDraft,
  type Workplace,
} from '#renderer/platform/composer/draft.ts';
import type { OutgoingMessage } from '#renderer/platform/composer/message-parts.ts';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { readStored, writeStored } from '#renderer/platform/storage/page-storage.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import { resolveActiveVadavor } from './workbench-choice.ts';
import { useNextDraft } from './use-next-draft.ts';

const attemptSchema = z.object({
  userMessageId: z.string(),
  chatId: z.string(),
  subChatId: z.string(),
});
const attemptKey = 'new-task-attempt';

interface StartOptions {
  /** False for messages that do not come from the composer of new tasks. Its draft then stays there. */
  isDraft?: boolean;
  /** The workbench that the user has chosen for the task. */
  workbenchId?: string;
  /** The campaign's task that it carries out. */
  marketingTaskId?: string;
}

/** Returns a function that creates a task from its first message and opens it. */
export function useStartTask(
  workplace: Workplace,
  modelLevel: string | undefined,
  { isDraft = true, workbenchId, marketingTaskId }: StartOptions = {},
): (message: OutgoingMessage) => Promise<void> {
  const session = usePageSession();
  const queryClient = useQueryClient();
  const openCreated = useOpenCreated(isDraft);
  const setWorkbenchTask = useSetAtom(workbenchTaskAtom);
  const { localProjects } = session.rpc;
  /** A project that was just created may not be in the page's cache yet. */
  const findPlace = async ({ localProjectId, folder = '' }: Workplace) => {
    if (!localProjectId) return { cwd: folder };
    const { items } = await queryClient.fetchQuery(localProjects.list.queryOptions());
    const project = items.find(({ id }) => id === localProjectId);
    return { cwd: project?.rootPaths[0] ?? '', localProjectId: project?.id };
  };
  /** The workbench may have been removed since it was chosen. */
  const findWorkbench = async (): Promise<string | undefined> => {
    if (workbenchId === undefined) return undefined;
    const registry = await session.rpc.workbenches.getAll.query({ waitForDiscovery: true });
    return resolveActiveVadavor({ registry, hasUserSelection: true, selectedId: workbenchId });
  };
  const create = async (message: OutgoingMessage) => {
    const [place, vadavorId] = await Promise.all([findPlace(workplace), findWorkbench()]);
    const target = await reserveTask(session, message.userMessageId);
    await session.rpc.chats.submitSessionDraftFirstTurn.mutate({
      ...place,
      ...target,
      ...message,
      modelLevel,
      ...(vadavorId !== undefined && { vadavorId }),
      ...(marketingTaskId !== undefined && { marketingTaskId }),
    });
    if (vadavorId !== undefined) setWorkbenchTask(target.chatId);
    // Load the task and its screen first, so that the message box is there without a loading state.
    const { chats } = session.rpc;
    await Promise.all([
      queryClient.prefetchQuery(chats.get.queryOptions({ id: target.chatId })),
      contributionRegistry.preloadView('chat'),
    ]);
    const draftName = draftInTask(target.chatId, target.subChatId);
    return { view: { type: 'chat' as const, ...target }, draftName };
  };
  return (message) => openCreated(message, create);
}

interface CreatedTask {
  view: MainView;
  /** The key of the draft of its next message. */
  draftName: string;
}

/** Returns a function that opens a task when it has been created from a message. */
export function useOpenCreated(isDraft: boolean) {
  const session = usePageSession();
  const moveDraft = useMoveDraft();
  const beginNextDraft = useNextDraft();
  return async (
    message: OutgoingMessage,
    create: (message: OutgoingMessage) => Promise<CreatedTask | undefined>,
  ): Promise<void> => {
    const view = mainNavigation.getCurrent();
    const visit = isDraft ? beginNextDraft() : undefined;
    const created = await create(message).finally(() => visit?.end());
    if (!created) return;
    // Carry over anything that the user typed while the task was being created.
    const { draftName } = created;
    const waitingIds = visit?.waitingIds();
    const hasMore =
      isDraft && moveDraft(newTaskDraft, draftName, message.userMessageId, waitingIds);
    // The user may have gone on meanwhile. Further messages, however, are sent once the task is open.
    const isWanted = hasMore || (!waitingIds && mainNavigation.getCurrent() === view);
    const isCurrent = (): boolean => session.isCurrent() && isWanted;
    mainNavigation.navigate(created.view, { isCurrent });
  };
}

/**
 * Reserves the ids of the new task and stores them with the draft. If the window closes during sending, the
 * retry must reuse them, or it would create a second task.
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
