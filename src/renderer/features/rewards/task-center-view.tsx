import { useQuery } from '@tanstack/react-query';
import { ListChecks } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import type { MarketingTaskRow } from '#shared/rewards/records.ts';
import { useStartMarketingTask } from './use-start-marketing-task.ts';

const failureTexts = {
  REWARD_REQUEST_FAILED: 'rewards.failure',
  REWARD_UNAVAILABLE: 'rewards.unavailable',
} as const;

/** Lists the tasks for which the user gets points. */
export default function TaskCenterView() {
  return (
    <>
      <MainHeader title={t('taskCenter.title')} />
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <div className="mx-auto flex w-full max-w-3xl flex-1 flex-col px-6 pt-2 pb-8">
          <PageIntro text={t('taskCenter.text')} />
          <Tasks />
        </div>
      </div>
    </>
  );
}

function Tasks() {
  const { rewards } = useRpc();
  const list = useQuery({ ...rewards.listTasks.queryOptions(), refetchOnMount: 'always' });
  const start = useStartMarketingTask();
  if (list.isPending) return <SkeletonLines label={t('design.loading')} />;
  if (list.isError) {
    const retry = (): void => void list.refetch();
    return <ErrorState error={list.error} texts={failureTexts} onRetry={retry} />;
  }
  if (list.data.length === 0) {
    return (
      <EmptyState
        icon={ListChecks}
        title={t('taskCenter.empty')}
        text={t('taskCenter.empty.text')}
      />
    );
  }
  const startTask = ({ id, name, rewardPoints }: MarketingTaskRow): void =>
    start.mutate({
      marketing_task_id: id,
      marketing_task_name: name,
      marketing_reward_points: rewardPoints?.toString(),
    });
  return (
    <List label={t('taskCenter.title')} isLabelHidden>
      {list.data.map((task) => (
        <ListRow key={task.id} title={task.name} text={describe(task)}>
          {task.isCompleted ? (
            <Status tone="ok">{t('taskCenter.done')}</Status>
          ) : (
            <Button
              size="small"
              aria-label={t('taskCenter.start.named', { name: task.name })}
              isBusy={start.isPending && start.variables.marketing_task_id === task.id}
              onClick={() => startTask(task)}
            >
              {t('taskCenter.start')}
            </Button>
          )}
        </ListRow>
      ))}
    </List>
  );
}

function describe({ rewardPoints, description }: MarketingTaskRow): string | undefined {
  const points = rewardPoints && t('taskCenter.points', { count: rewardPoints });
  return [points, description].filter(Boolean).join(' · ') || undefined;
}
