import { atom, useAtom } from 'jotai';
import { useEffect, useEffectEvent } from 'react';
import * as z from 'zod/mini';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { CodedError } from '#shared/errors.ts';

/** A task of a promotion, which rewards the user for it. */
const marketingTaskSchema = z.object({
  id: z.string().check(z.minLength(1)),
  name: z.string().check(z.minLength(1)),
  rewardPoints: z.optional(z.int()),
});
export type MarketingTask = z.infer<typeof marketingTaskSchema>;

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
      const request = { url, fileName: name, cacheKey: url };
      const { filePath: path } = await files.cacheRemoteFile.mutate(request);
      assertCurrent();
      loaded.push({ path, name, type: 'file' });
    }
    return loaded;
  };
  return { prompt, loadInitialAttachmentPaths };
}

interface WorkbenchEntry {
  enabled: boolean;
  /** "discovered" for a package in the user's own folders. */
  source: string;
  manifest: { id: string };
}

interface WorkbenchChoice {
  registry: readonly WorkbenchEntry[];
  /** What the page was opened with. */
  requestedId?: string;
  hasUserSelection?: boolean;
  selectedId?: string;
  /** The package that comes with the chosen kind of work, if the user may use it. */
  defaultId?: string;
}

/** Returns the id of the workbench package that a new task works with. */
export function resolveActiveVadavor({
  registry,
  requestedId,
  hasUserSelection = false,
  selectedId,
  defaultId,
}: WorkbenchChoice): string | undefined {
  const wantedId = hasUserSelection ? selectedId : requestedId;
  const wanted = registry.find(({ enabled, manifest }) => enabled && manifest.id === wantedId);
  const isUsable = wanted && (hasUserSelection || wanted.source === 'discovered');
  return isUsable ? wanted.manifest.id : defaultId;
}

/** What a page gives to the composer of a new task. */
export interface TaskLaunch {
  launchId: string;
  initialPrompt?: string;
  initialRecommendation?: {
    /** The composer that it was made for. */
    ownerKey: string;
    prompt: string;
    preset?: unknown;
    failed?: boolean;
  };
}

export const taskLaunchAtom = atom<TaskLaunch | undefined>(undefined);

interface FillOptions {
  ownerKey: string | undefined;
  /** Whether the composer can be filled now. */
  ready: boolean;
  /** Returns whether the composer has taken the recommendation. */
  fill: (recommendation: { prompt: string; preset?: unknown }) => Promise<boolean>;
}

/** Fills the composer with the recommendation that the task was launched with. After a failure, the user decides. */
export function useInitialRecommendationFill({ ownerKey, ready, fill }: FillOptions) {
  const [launch, setLaunch] = useAtom(taskLaunchAtom);
  const { initialPrompt, initialRecommendation: recommendation } = launch ?? {};
  const consume = (): void => setLaunch((now) => (now === launch ? undefined : now));
  const setFailed = (failed: boolean): void => {
    if (!launch || !recommendation) return;
    const next = { ...launch, initialRecommendation: { ...recommendation, failed } };
    setLaunch((now) => (now === launch ? next : now));
  };
  const start = useEffectEvent(async (isCurrent: () => boolean) => {
    if (!recommendation || !ownerKey) return;
    if (recommendation.ownerKey !== ownerKey) return consume();
    if (!ready || initialPrompt !== undefined || recommendation.failed) return;
    const { prompt, preset } = recommendation;
    const isFilled = await fill({ prompt, preset }).catch(() => false);
    if (!isCurrent()) return;
    if (isFilled) consume();
    else setFailed(true);
  });
  useEffect(() => {
    let isCurrent = true;
    void start(() => isCurrent);
    return () => void (isCurrent = false);
  }, [launch, ownerKey, ready]);
  const failed = recommendation?.failed ?? false;
  return {
    pending: recommendation !== undefined && !failed,
    failed,
    retry: () => setFailed(false),
    cancel: consume,
  };
}
