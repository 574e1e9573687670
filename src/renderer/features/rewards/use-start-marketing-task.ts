import { useMutation } from '@tanstack/react-query';
import { newTaskDraft, useDraftAccess } from '#renderer/platform/composer/draft.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { CodedError } from '#shared/errors.ts';
import { loadTaskCenterPrompt, parseMarketingTaskLaunch } from './task-launch.ts';

/** Marks the files of a task, which go when the next one takes its place. */
const fileIdPrefix = 'marketing-task:';

/** Puts a campaign's task into the message box of a new task, where the user can change and send it. */
export function useStartMarketingTask() {
  const session = usePageSession();
  const draft = useDraftAccess(newTaskDraft);
  const assertCurrent = (): void => {
    if (!session.isCurrent()) throw new CodedError('IDENTITY_SCOPE_STALE');
  };
  return useMutation({
    async mutationFn(parameters: Readonly<Record<string, string | undefined>>) {
      const { initialPrompt, marketingTask } = parseMarketingTaskLaunch(parameters);
      const { rewards, files } = session.rpc;
      const readPrompt = (taskId: string) => rewards.getTaskPrompt.query({ taskId });
      // A task that comes with its text needs nothing from the service.
      const { prompt, loadInitialAttachmentPaths } =
        marketingTask && !initialPrompt
          ? await loadTaskCenterPrompt(marketingTask.id, { readPrompt, files, assertCurrent })
          : { prompt: initialPrompt };
      const loaded = (await loadInitialAttachmentPaths?.()) ?? [];
      const attachments = loaded.map(({ path, name }) => ({
        id: fileIdPrefix + crypto.randomUUID(),
        name,
        mediaType: '',
        path,
        isOwnFile: true,
      }));
      draft.change((now) => ({
        ...now,
        marketingTask,
        attachments: [
          ...now.attachments.filter(({ id }) => !id.startsWith(fileIdPrefix)),
          ...attachments,
        ],
      }));
      await commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW, prompt);
    },
    meta: { showsFailure: true },
    onError: (error) =>
      showErrorToast(error, {
        INVALID_PARAMS: 'rewards.unavailable',
        REWARD_REQUEST_FAILED: 'rewards.failure',
        REWARD_UNAVAILABLE: 'rewards.unavailable',
      }),
  });
}
