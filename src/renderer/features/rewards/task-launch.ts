import type { MarketingTask } from '#renderer/platform/composer/draft.ts';
import { marketingTaskSchema } from '#renderer/platform/composer/draft.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { CodedError } from '#shared/errors.ts';

/** Reads the parameters with which a promotion starts a task. Throws `INVALID_PARAMS` if they are incomplete. */
export function parseMarketingTaskLaunch(
  parameters: Readonly<Record<string, string | undefined>>,
): {
  initialPrompt?: string;
  marketingTask?: MarketingTask;
} {
  const { prompt, marketing_task_id: id, marketing_reward_points: points } = parameters;
  if (!id) return { initialPrompt: prompt };
  if (points !== undefined && !/^\d+$/.test(points))
    throw new CodedError('INVALID_PARAMS', { message: 'Invalid marketing_reward_points' });
  const { data: marketingTask } = marketingTaskSchema.safeParse({
    id,
    name: parameters.marketing_task_name,
    ...(points !== undefined && { rewardPoints: Number(points) }),
  });
  if (!marketingTask) throw new CodedError('INVALID_PARAMS', { message: 'Invalid marketing task' });
  return { initialPrompt: prompt ?? '', marketingTask };
}

interface TaskCenterPrompt {
  prompt: string;
  attachments: readonly { url: string; name: string }[];
}

interface LaunchFile {
  path: string;
  name: string;
  type: 'file';
}

interface TaskCenterDeps {
  readPrompt: (taskId: string) => Promise<TaskCenterPrompt>;
  files: Pick<RpcApi['files'], 'cacheRemoteFile'>;
  /** Throws once the user has left the page or the identity. */
  assertCurrent: () => void;
}

/** Reads what a task of the task centre begins with. Its files are fetched, one after the other, when they are asked for. */
export async function loadTaskCenterPrompt(
  taskId: string,
  { readPrompt, files, assertCurrent }: TaskCenterDeps,
): Promise<{ prompt: string; loadInitialAttachmentPaths?: () => Promise<LaunchFile[]> }> {
  const { prompt, attachments } = await readPrompt(taskId);
  assertCurrent();
  if (attachments.length === 0) return { prompt };
  const loadInitialAttachmentPaths = async (): Promise<LaunchFile[]> => {
    assertCurrent();
    const loaded: LaunchFile[] = [];
    for (const { url, name } of attachments) {
      const { filePath: path } = await files.cacheRemoteFile.mutate({ url, fileName: name });
      assertCurrent();
      loaded.push({ path, name, type: 'file' });
    }
    return loaded;
  };
  return { prompt, loadInitialAttachmentPaths };
}
