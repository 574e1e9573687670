import { useQuery } from '@tanstack/react-query';
import { describeTool } from '#renderer/platform/conversation/steps/describe-step.ts';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';

interface TaskStatisticsProps {
  task: SidebarTask;
  onClose: () => void;
}

type Count = readonly [name: string, count: number];

/** Shows how many messages a task has, and which tools the agent has used in it. */
export default function TaskStatistics({ task, onClose }: TaskStatisticsProps) {
  const { files } = useRpc();
  const { data, error, refetch } = useQuery({
    ...files.chatStats.queryOptions({ chatId: task.id }),
    gcTime: 0,
  });
  const tools = Object.entries(data?.toolUsage ?? {}).toSorted(([, a], [, b]) => b - a);
  return (
    <Dialog
      isOpen
      title={t('taskStatistics.title')}
      description={task.name ?? undefined}
      onClose={onClose}
    >
      {error && <ErrorState error={error} onRetry={() => void refetch()} />}
      {!data && !error && <SkeletonLines label={t('taskStatistics.loading')} count={4} />}
      {data && (
        <Counts
          counts={[
            [t('taskStatistics.messages'), data.messageCount],
            [t('taskStatistics.questions'), data.userMessageCount],
            [t('taskStatistics.answers'), data.assistantMessageCount],
            [t('taskStatistics.toolCalls'), data.toolCalls],
          ]}
        />
      )}
      {tools.length > 0 && (
        <Counts counts={tools.map(([name, count]) => [describeTool(name), count])} />
      )}
    </Dialog>
  );
}

function Counts({ counts }: { counts: readonly Count[] }) {
  return (
    <dl className="selectable grid grid-cols-[1fr_auto] gap-x-4 gap-y-1 not-first:mt-3 not-first:border-t not-first:border-line not-first:pt-3">
      {counts.map(([name, count], index) => (
        <div key={index} className="contents">
          <dt className="wrap-anywhere">{name}</dt>
          <dd className="text-right text-muted tabular-nums">{count}</dd>
        </div>
      ))}
    </dl>
  );
}
