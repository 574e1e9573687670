import { useQueryClient } from '@tanstack/react-query';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import type { TaskCompletion as TaskCompletionNotice } from '#shared/rewards/records.ts';

/** Tells the user when the conversation has carried out a task for which there are points. */
export default function TaskCompletion({ subChatId }: { subChatId: string }) {
  const { rewards } = useRpc();
  const queryClient = useQueryClient();
  useSubscription(
    rewards.onTaskCompleted,
    { subChatId },
    {
      onData({ hasPoints }: TaskCompletionNotice) {
        toast.success(t(hasPoints ? 'taskCenter.completed.points' : 'taskCenter.completed'));
        void queryClient.invalidateQueries(rewards.listTasks.queryFilter());
      },
    },
  );
  return null;
}
