import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { extensionOf } from '#shared/artifact-space/categories.ts';
import { readArtifactError } from '../actions/results.ts';
import { useArtifactSpace } from '../page/space-context.ts';

export function describeCreationsError({
  status,
  code,
  retryAfterMs,
}: {
  status: number;
  code: unknown;
  retryAfterMs?: number;
}): string {
  if (status === 401) return t('artifactSpace.creations.authRequired');
  if (status === 403) return t('artifactSpace.creations.forbidden');
  if (code === 'PARTNER_CREATIONS_DISABLED') return t('artifactSpace.creations.disabled');
  if (status === 429 && retryAfterMs)
    return t('artifactSpace.creations.busy', { seconds: Math.ceil(retryAfterMs / 1000) });
  return t('artifactSpace.creations.failed');
}

/** Returns the creations of the partner's canvas, with the user's selection and the actions on them. */
export function useCreations() {
  const { procedures, track, isCurrent } = useArtifactSpace();
  const list = useQuery({ ...procedures.listCreations.queryOptions(), retry: false });
  const [selected, setSelected] = useState<string[]>([]);
  const [downloading, setDownloading] = useState<string[]>([]);

  async function downloadCreation(id: string, entry = 'inline_action'): Promise<void> {
    if (downloading.includes(id)) return;
    setDownloading((ids) => [...ids, id]);
    const item = list.data?.items.find((candidate) => candidate.id === id);
    track('ARTIFACT_SPACE_DOWNLOAD_CLK', {
      artifact_id: id,
      entry,
      session_kind: 'local',
      resource_location: 'online',
      artifact_type: item?.type,
      file_ext: item && extensionOf(item.name),
    });
    const outcome = await procedures.chooseDownloadFolder
      .mutate()
      .then(async (folder) =>
        folder === null ? 'cancelled' : procedures.downloadCreation.mutate({ id, folder }),
      )
      .catch(() => 'failed');
    if (!isCurrent()) return;
    setDownloading((ids) => ids.filter((other) => other !== id));
    if (outcome === 'cancelled') return;
    track('ARTIFACT_SPACE_RESULT', {
      action: 'download',
      result: outcome === true ? 'success' : 'failed',
      artifact_id: id,
    });
    if (outcome !== true)
      toast.error(
        t(
          outcome
            ? 'artifactSpace.creations.downloadFailed'
            : 'artifactSpace.creations.downloadExpired',
        ),
      );
  }

  async function deleteCreations(ids: string[]): Promise<void> {
    const result = await procedures.removeCreations.mutate({ ids }).catch((error: unknown) => {
      if (isCurrent()) toast.error(describeCreationsError(readArtifactError(error)));
    });
    if (!result || !isCurrent()) return;
    const gone = [...result.deleted, ...result.not_found];
    setSelected((now) => now.filter((id) => !gone.includes(id)));
    track('ARTIFACT_SPACE_RESULT', {
      action: 'delete',
      result: result.error ? 'failed' : 'success',
      selected_count: ids.length,
      completed_count: gone.length,
    });
    if (result.unknown) toast(t('artifactSpace.creations.deleteUnknown'));
    else if (result.error)
      toast.error(t('artifactSpace.creations.deletePartial'), {
        description: describeCreationsError(result.error),
      });
    await list.refetch();
  }

  return {
    list,
    selected,
    setSelected,
    downloading,
    downloadCreation,
    deleteCreations,
    openCreativeCanvas: useOpenCanvas(),
  };
}

/** Returns a function that opens the partner's canvas. */
function useOpenCanvas() {
  const { track, isCurrent } = useArtifactSpace();
  const isEnabled = useFeatureFlag('flickoWorkspaceEnabled');
  return (entry: string): void => {
    if (!isEnabled || !isCurrent()) return;
    const fields = {
      current_tab: 'creative',
      current_category: 'creative',
      entry,
      create_type: 'flicko',
      destination: 'flicko-view',
    };
    const report = (result: string): void =>
      track('ARTIFACT_SPACE_RESULT', { ...fields, action: 'open_creative', result });
    track('ARTIFACT_SPACE_CREATE_CLK', fields);
    try {
      report(mainNavigation.navigate({ type: 'flicko-view' }) ? 'success' : 'cancel');
    } catch {
      report('failed');
      toast.error(t('artifactSpace.operationFailed'));
    }
  };
}
