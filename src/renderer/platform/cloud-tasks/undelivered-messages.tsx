import { useMutation, useQuery } from '@tanstack/react-query';
import { draftInTask, useDraftAccess } from '#renderer/platform/composer/draft.ts';
import { draftOfMessage } from '#renderer/platform/composer/message-parts.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { CloudDelivery } from '#shared/cloud-tasks/attempts.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

interface UndeliveredMessagesProps {
  scope: CloudScope;
  /** The task whose messages are wanted. The default is all tasks, also those that could not be started. */
  taskId?: string;
  /** Puts the text of a new task into the message box. */
  onRestore?: (text: string) => void;
}

/** Offers the messages back that the service has refused after the user had left them to it. */
export function UndeliveredMessages({
  scope,
  taskId: wantedId,
  onRestore,
}: UndeliveredMessagesProps) {
  const { createAttempts, deliveryChanges, dismissCreateAttempt } = useRpc().cloudTasks;
  const { data, refetch } = useQuery({
    ...createAttempts.queryOptions({ scope }),
    refetchOnMount: 'always',
  });
  useSubscription(deliveryChanges, undefined, {
    onData({ state }: CloudDelivery) {
      if (state === 'failed') void refetch();
    },
  });
  const dismiss = useMutation({
    ...dismissCreateAttempt.mutationOptions(),
    onSettled: () => refetch(),
  });
  const failed = data?.items.find(
    ({ delivery }) =>
      delivery.state === 'failed' && (wantedId === undefined || delivery.taskId === wantedId),
  );
  const taskId = failed?.delivery.operation === 'continue' ? failed.delivery.taskId : undefined;
  const taskDraft = useDraftAccess(draftInTask(taskId ?? '', taskId ?? '', false));
  if (!failed) return null;
  const { attemptId, draft } = failed;
  const { draftRevision } = draft;
  const forget = (): void => dismiss.mutate({ scope, attemptId, draftRevision });
  return (
    <Notice
      tone="warning"
      action={
        <span className="flex gap-1">
          <Button kind="quiet" onClick={forget}>
            {t('backgroundTasks.undelivered.discard')}
          </Button>
          <Button
            onClick={() => {
              forget();
              if (taskId === undefined) return onRestore?.(draft.text);
              const { annotations = [] } = draftOfMessage(
                (draft.userMessageParts ?? []) as MessagePart[],
              );
              taskDraft.change((now) => ({
                ...now,
                text: [draft.text, now.text].filter(Boolean).join('\n\n'),
                annotations: [...annotations, ...(now.annotations ?? [])],
              }));
              mainNavigation.navigate({ type: 'background-task', taskId });
            }}
          >
            {t('backgroundTasks.undelivered.restore')}
          </Button>
        </span>
      }
    >
      {t(taskId ? 'backgroundTasks.undelivered.message' : 'backgroundTasks.undelivered')}
    </Notice>
  );
}
