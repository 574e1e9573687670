import { useQuery } from '@tanstack/react-query';
import { ListTodo, Trash2 } from 'lucide-react';
import { useState, useSyncExternalStore } from 'react';
import { useCloudTaskStore } from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import { ConfirmDialog } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { formatDay } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { AssistantTask } from '../assistant-client.ts';
import { createTracking } from '../tracking.ts';
import { useAssistantClient } from '../use-profile.ts';
import { ResourceActions } from './resource-actions.ts';

const refreshMs = 10_000;

/** Lists the longer work that the assistant does in tasks of its own. */
export default function TasksTab({ isActive }: PanelTabProps) {
  const { tasks, error, reload, actions, selected, select, removeAssistantTask } =
    useTasks(isActive);
  const { running, hasFailed } = useSyncExternalStore(actions.subscribe, actions.getState);
  return (
    <div className="flex min-h-0 flex-1 flex-col overflow-y-auto px-4 pt-1 pb-6">
      {hasFailed && (
        <div role="alert">
          <Notice tone="warning">{t('personalAssistant.writeFailed')}</Notice>
        </div>
      )}
      {!tasks && !error && <SkeletonLines label={t('design.loading')} />}
      {!tasks && error && <ErrorState error={error} onRetry={reload} />}
      {tasks?.length === 0 && (
        <EmptyState
          icon={ListTodo}
          title={t('personalAssistant.tasks.empty')}
          text={t('personalAssistant.tasks.text')}
        />
      )}
      {tasks && tasks.length > 0 && (
        <List label={t('personalAssistant.tasks')} isLabelHidden>
          {tasks.map((task) => (
            <ListRow
              key={task.task_id}
              icon={ListTodo}
              title={task.name}
              text={
                task.status === 'running' ? (
                  <Status tone="busy">{t('personalAssistant.tasks.running')}</Status>
                ) : (
                  formatDay(new Date(task.updated_at))
                )
              }
              onOpen={() =>
                mainNavigation.navigate({ type: 'background-task', taskId: task.session_id })
              }
            >
              <IconButton
                icon={Trash2}
                label={t('personalAssistant.tasks.remove', { name: task.name })}
                disabled={running.has(keyOf(task))}
                onClick={() => select(task)}
              />
            </ListRow>
          ))}
        </List>
      )}
      {selected && (
        <ConfirmDialog
          question={{
            title: t('personalAssistant.tasks.remove.title', { name: selected.task.name }),
            text: t('personalAssistant.tasks.remove.text'),
            action: t('personalAssistant.tasks.remove.confirm'),
            isDangerous: true,
            isBusy: running.has(keyOf(selected.task)),
            answer: (isAgreed) => (isAgreed ? void removeAssistantTask() : select(undefined)),
          }}
        />
      )}
    </div>
  );
}

function keyOf({ task_id: id }: AssistantTask): string {
  return `task:${id}`;
}

interface SelectedTask {
  task: AssistantTask;
  /** The scope in which the user has chosen it. */
  scope: CloudScope | undefined;
}

function useTasks(isActive: boolean) {
  const session = usePageSession();
  const client = useAssistantClient();
  const scope = useSpaceScope();
  const store = useCloudTaskStore();
  const [selected, setSelected] = useState<SelectedTask>();
  const { personalAssistant, cloudTasks } = session.rpc;
  const [actions] = useState(
    () =>
      new ResourceActions({
        track: createTracking(personalAssistant),
        isCurrent: () => session.isCurrent(),
      }),
  );
  const { data, error, refetch } = useQuery({
    queryKey: ['personal-assistant', scope, 'tasks'],
    queryFn: () => client.listTasks(),
    enabled: isActive,
    refetchOnMount: 'always',
    refetchInterval: refreshMs,
  });

  const removeAssistantTask = async (): Promise<void> => {
    if (!selected) return;
    const { task } = selected;
    const capabilities = store.getCapabilities();
    if (!capabilities?.ready || !sameCloudScope(capabilities.scope, selected.scope)) {
      actions.fail();
      setSelected(undefined);
      return;
    }
    const isRemoved = await actions.runAssistantResourceAction({
      key: keyOf(task),
      action: 'task_remove',
      async perform() {
        const taskId = task.session_id;
        const action = { kind: 'delete-session' as const, taskId, scope: capabilities.scope };
        const { delivery } = await cloudTasks.sidebarAction.mutate(action);
        if (delivery === 'rejected') throw new Error('Cloud task deletion rejected');
        void store.refresh();
      },
      async verify() {
        const listed = await refetch({ throwOnError: true });
        const isPresent = listed.data?.some(({ task_id: id }) => id === task.task_id);
        if (isPresent) throw new Error('Assistant task is still present');
      },
    });
    if (isRemoved || actions.getState().hasFailed) setSelected(undefined);
  };

  return {
    tasks: data,
    error,
    reload: () => void refetch(),
    actions,
    selected,
    select: (task: AssistantTask | undefined) =>
      setSelected(task && { task, scope: store.getCapabilities()?.scope }),
    removeAssistantTask,
  };
}
