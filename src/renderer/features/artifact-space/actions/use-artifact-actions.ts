import { useCloudTaskStore } from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import {
  type ArtifactItem,
  artifactRef,
  type ArtifactSource,
} from '#shared/artifact-space/records.ts';
import { useArtifactSpace } from '../page/space-context.ts';
import { useReloadLists } from '../page/use-artifact-list.ts';
import { useNewTaskWithArtifacts } from '../tasks/new-task.ts';
import { rememberUploadStart } from '../uploads/upload-outcomes.ts';
import { mapArtifactHttpError } from './results.ts';

/** Returns the actions on artifacts that need no dialog of their own. They show their failures themselves. */
export function useArtifactActions() {
  const api = useArtifactSpace();
  const { procedures, isCurrent, track } = api;
  const reload = useReloadLists();
  const cloudTaskStore = useCloudTaskStore();
  const { cloudTasks } = useRpc();
  const startNewTaskWithArtifacts = useNewTaskWithArtifacts();
  const showFailure = (error: unknown): void => {
    if (isCurrent()) toast.error(t(mapArtifactHttpError(error)));
  };

  /** Shows the task in the background or the web page that made a file. */
  async function openCloudSource(
    { taskId, url }: Extract<ArtifactSource, { kind: 'web' }>,
    isLatest: () => boolean,
  ): Promise<void> {
    const { ready, scope } = cloudTaskStore.getCapabilities() ?? {};
    const present =
      ready && scope
        ? await cloudTasks.sessionPresence.query({ scope, sessionIds: [taskId] })
        : undefined;
    if (!isLatest()) return;
    if (present?.sessionIds.includes(taskId))
      mainNavigation.navigate({ type: 'background-task', taskId });
    else if (url) await openExternal(url);
    else toast(t(present ? 'artifactSpace.sourceDeleted' : 'artifactSpace.sourceUnavailable'));
  }

  async function openArtifactSource(item: ArtifactItem): Promise<void> {
    const isLatest = api.beginOpeningSource();
    try {
      const source = await api.resolveConversation(item);
      if (!isLatest()) return;
      if (source.kind === 'web') return await openCloudSource(source, isLatest);
      if (source.kind === 'unavailable') {
        toast(
          t(
            source.reason === 'task-deleted'
              ? 'artifactSpace.sourceDeleted'
              : 'artifactSpace.sourceUnavailable',
          ),
        );
      } else if (
        !mainNavigation.navigate({
          type: 'chat',
          chatId: source.chatId,
          subChatId: source.subChatId,
        })
      ) {
        toast(t('artifactSpace.sourceUnavailable'));
      }
    } catch {
      if (isLatest()) toast.error(t('artifactSpace.operationFailed'));
    }
  }

  async function startChatFromSelection(items: ArtifactItem[], confirmed = false): Promise<void> {
    const attachable = items.filter(({ capabilities }) => capabilities.can_attach_to_chat);
    const skipped = items.length - attachable.length;
    if (skipped > 0 && attachable.length === 0) return toast(t('artifactSpace.taskSelectionEmpty'));
    if (skipped > 0 && !confirmed) {
      const question = {
        title: t('artifactSpace.newTask'),
        text: t('artifactSpace.taskSkipped', { count: skipped }),
        action: t('artifactSpace.newTask'),
      };
      return (await confirm(question)) ? startChatFromSelection(items, true) : undefined;
    }
    track('ARTIFACT_SPACE_BATCH_CLK', { action: 'start_chat', selected_count: items.length });
    try {
      await startNewTaskWithArtifacts(attachable);
      track('ARTIFACT_SPACE_RESULT', {
        action: 'start_chat',
        result: 'success',
        source: 'selection_bar',
        completed_count: attachable.length,
      });
    } catch {
      if (isCurrent()) toast.error(t('artifactSpace.prepareFailed'));
    }
  }

  return {
    openArtifactSource,
    startChatFromSelection,
    toggleFavorite: (item: ArtifactItem) =>
      procedures.setFavorite
        .mutate({ ...artifactRef(item), favorite: !item.favorite })
        .then(reload, showFailure),
    upload: (item: ArtifactItem) =>
      procedures.uploadLocal
        .mutate(artifactRef(item))
        .then(({ id }) => rememberUploadStart(id, { entry: 'item_menu' }), showFailure),
  };
}
