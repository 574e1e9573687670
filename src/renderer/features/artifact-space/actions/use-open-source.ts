import { useCloudTaskStore } from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { ArtifactItem, ArtifactSource } from '#shared/artifact-space/records.ts';
import { useArtifactSpace } from '../page/space-context.ts';

/** Returns a function that shows the conversation from which an artifact comes. */
export function useOpenSource() {
  const api = useArtifactSpace();
  const cloudTaskStore = useCloudTaskStore();
  const { cloudTasks } = useRpc();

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

  return async (item: ArtifactItem): Promise<void> => {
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
  };
}
