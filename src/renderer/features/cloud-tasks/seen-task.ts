import { use, useEffect } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { viewedConversation } from '#renderer/platform/tasks/viewed-conversation.ts';
import { CoveredContext } from '#renderer/platform/workbench/panel/uncover-conversation.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';

const log = createPageLogger('BackgroundTask');

interface SeenTaskProps {
  scope: CloudScope;
  item: CloudTaskItem | undefined;
}

/** Marks the task as read while the user sees its conversation and the window has the focus. */
export function SeenTask({ scope, item }: SeenTaskProps): null {
  const isCovered = use(CoveredContext);
  const { markRead } = useRpc().cloudTasks;
  const { runtimeId, generation } = scope;
  const { ref, unreadCount = 0 } = item ?? {};
  const taskId = ref?.id;
  useEffect(
    () => (taskId === undefined ? undefined : viewedConversation.show({ sessionId: taskId })),
    [taskId],
  );
  useEffect(() => {
    if (isCovered || taskId === undefined || unreadCount === 0) return undefined;
    const look = (): void => {
      if (!document.hasFocus()) return;
      markRead
        .mutate({ scope: { runtimeId, generation }, taskIds: [taskId] })
        .catch((error: unknown) =>
          log.warn('Failed to mark a task as read', { error: String(error) }),
        );
    };
    look();
    window.addEventListener('focus', look);
    return () => window.removeEventListener('focus', look);
  }, [markRead, runtimeId, generation, taskId, unreadCount, isCovered]);
  return null;
}
