import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useSetAtom, useStore } from 'jotai';
import { workbenchTaskAtom } from '#renderer/platform/app-views/window-launch.ts';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import { workbenchesFlag } from '#shared/workbenches/flag.ts';
import { workbenchTabsAtom } from './view-tabs.ts';
import { InstalledWorkbenches } from './workbench-menu.tsx';

/** Changes the workbench of an open task. The agent works with it from the next message on. */
export default function TaskWorkbenchMenu({ chatId }: { chatId: string }) {
  return useFeatureFlag(workbenchesFlag) && <ActiveWorkbench chatId={chatId} />;
}

function ActiveWorkbench({ chatId }: { chatId: string }) {
  const { workbenches } = useRpc();
  const queryClient = useQueryClient();
  const store = useStore();
  const panel = useTaskPanel(chatId);
  const setBegunTask = useSetAtom(workbenchTaskAtom);
  const refresh = (): Promise<unknown> => {
    const queries = [workbenches.getAll, workbenches.getActive, workbenches.listViews];
    return Promise.all(queries.map((query) => queryClient.invalidateQueries(query.queryFilter())));
  };
  // The task's workbench may be switched off or removed.
  useSubscription(workbenches.onChanged, undefined, { onData: () => void refresh() });
  const { data: active, isSuccess } = useQuery(workbenches.getActive.queryOptions({ chatId }));
  const change = useMutation({
    ...workbenches.setActive.mutationOptions(),
    async onSuccess(_done, { vadavorId }) {
      // The pages of the former workbench cannot be loaded any more.
      for (const tab of store.get(workbenchTabsAtom)) panel.close(tab);
      await refresh();
      if (vadavorId !== null) setBegunTask(chatId);
    },
  });
  if (!isSuccess) return null;
  const shown = change.isPending ? change.variables.vadavorId : active?.vadavorId;
  return (
    <InstalledWorkbenches
      isShort
      value={shown ?? undefined}
      onChange={(id) => change.mutate({ chatId, vadavorId: id ?? null })}
    />
  );
}
