import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import type { SavedCustomModel } from '#shared/models/custom-models.ts';
import { confirm } from '../design/confirm.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '../workbench/commands.ts';

/** Returns ways to a model for tasks in the background: the user's own models, which need permission, and a new one. */
export function useBackgroundModels(isNeeded: boolean, onAllowed?: () => void) {
  const { customModels } = useRpc();
  const queryClient = useQueryClient();
  const { data: models = [] } = useQuery({
    ...customModels.list.queryOptions(),
    enabled: isNeeded,
  });
  const allow = useMutation({
    mutationFn: async ({ key, model: modelName }: SavedCustomModel) => {
      const isWanted = await confirm({
        title: t('taskEnvironment.allowModel.title', { modelName }),
        text: t('customModels.form.background.hint'),
        action: t('taskEnvironment.allowModel.action'),
      });
      if (!isWanted) return;
      await customModels.setForBackgroundTasks.mutate({ key, isUsed: true });
      onAllowed?.();
      await queryClient.invalidateQueries(customModels.listForBackgroundTasks.queryFilter());
    },
  });
  return {
    models,
    allow: (model: SavedCustomModel) => allow.mutate(model),
    add: () => void commandRegistry.execute(RENDERER_COMMANDS.MODEL_ADD),
  };
}
