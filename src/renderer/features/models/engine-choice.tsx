import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { joinSentences } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsChoice } from '#renderer/platform/workbench/settings-row.tsx';
import type { ListedModel } from '#shared/models/model-list.ts';

/** Lets the user choose the model's engine. It renders nothing while only the built-in engine is installed. */
export function EngineChoice({ model }: { model: ListedModel }) {
  const { engines } = useRpc();
  const queryClient = useQueryClient();
  const overview = useQuery(engines.getOverview.queryOptions()).data;
  const choose = useMutation({
    ...engines.choose.mutationOptions(),
    meta: { showsFailure: true },
    onError: (error) => {
      toast.error(failureText(error, { ENGINE_CHOICE_UNAVAILABLE: 'engines.choice.failed' }));
    },
    onSettled: () => queryClient.invalidateQueries(engines.getOverview.queryFilter()),
  });
  const entry = overview?.models.find(({ modelKey }) => modelKey === model.key);
  const ready = overview?.engines.flatMap(({ id, state }) => (state === 'ready' ? id : [])) ?? [];
  if (!overview?.mayChoose || !entry?.engine || ready.length < 2) return null;

  const usable = ready.filter((id) => entry.compatibleEngines.includes(id));
  const notes = ready
    .filter((id) => !usable.includes(id))
    .map((id) => t('engines.choice.incompatible', { engine: t(`engines.name.${id}`) }));
  return (
    <SettingsChoice
      title={t('engines.choice')}
      text={joinSentences([t('engines.choice.text', { modelName: model.displayName }), ...notes])}
      value={entry.engine}
      options={usable.map((id) => ({ value: id, label: t(`engines.name.${id}`) }))}
      onChange={(engine) => choose.mutate({ modelKey: model.key, engine })}
    />
  );
}
