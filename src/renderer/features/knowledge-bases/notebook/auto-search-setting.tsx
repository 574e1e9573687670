import { useMutation, useQuery } from '@tanstack/react-query';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

/** Chooses whether the agent searches a notebook without being asked. Featured notebooks have no such choice. */
export function AutoSearchSetting({ notebookId }: { notebookId: string }) {
  const { knowledgeBase } = useRpc();
  const list = useQuery(knowledgeBase.list.queryOptions());
  const change = useMutation({
    ...knowledgeBase.setAutoSearch.mutationOptions(),
    onSettled: () => list.refetch(),
  });
  const notebook = list.data?.find(({ id }) => id === notebookId);
  if (!notebook) return null;
  const isOn = change.isPending ? change.variables.enabled : notebook.autoSearch;
  return (
    <div className="mt-8">
      <SettingsGroup>
        <SettingsRow
          title={t('knowledgeBase.autoSearch')}
          text={t('knowledgeBase.autoSearch.text')}
        >
          <Switch
            label={t('knowledgeBase.autoSearch')}
            isOn={isOn}
            onChange={(enabled) => change.mutate({ notebookId, enabled })}
          />
        </SettingsRow>
      </SettingsGroup>
    </div>
  );
}
