import { confirm } from '#renderer/platform/design/confirm.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { type ArtifactItem, artifactRef } from '#shared/artifact-space/records.ts';
import { useArtifactSpace } from '../page/space-context.ts';
import { useReloadLists } from '../page/use-artifact-list.ts';
import { useNewTaskWithArtifacts } from '../tasks/new-task.ts';
import { rememberUploadStart } from '../uploads/upload-outcomes.ts';
import { mapArtifactHttpError } from './results.ts';
import { useOpenSource } from './use-open-source.ts';

/** Returns the actions on artifacts that need no dialog of their own. They show their failures themselves. */
export function useArtifactActions() {
  const { procedures, isCurrent, track } = useArtifactSpace();
  const reload = useReloadLists();
  const startNewTaskWithArtifacts = useNewTaskWithArtifacts();
  const showFailure = (error: unknown): void => {
    if (isCurrent()) toast.error(t(mapArtifactHttpError(error)));
  };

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
    openArtifactSource: useOpenSource(),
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
