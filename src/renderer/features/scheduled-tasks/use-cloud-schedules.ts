import {
  type QueryClient,
  useInfiniteQuery,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query';
import { useCloudCapabilities } from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type {
  CloudScheduleDefinition,
  CloudScheduledTask,
  SchedulerAction,
  SchedulerDelivery,
} from '#shared/cloud-schedules/records.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { ErrorCode } from '#shared/errors.ts';
import type { RunRow } from '#shared/scheduled-tasks/records.ts';
import { type CloudActionOrigin, type CloudScheduler, toCloudRunRow } from './cloud-runs.ts';
import { runPageSize, type RunSource } from './merged-runs.ts';

const refreshMs = 15_000;
const pageSize = 100;

export const cloudFailureTexts: FailureTexts = {
  ARTIFACT_UPLOAD_FAILED: 'cron.form.files.failed',
  ATTEMPT_UNRESOLVED: 'cron.cloud.unknown',
  CAPABILITY_UNAVAILABLE: 'cron.cloud.operationRejected',
  CONFLICT: 'cron.failure.changed',
  NETWORK_UNAVAILABLE: 'cron.cloud.unreachable',
  NOT_FOUND: 'cron.taskNotFound',
  PROTOCOL_UNSUPPORTED: 'cron.cloud.operationRejected',
  RESOURCE_UNAVAILABLE: 'cron.cloud.failure.resource',
  TASK_BUSY: 'cron.taskBusy',
};

/** Throws unless a change has taken effect. */
export function requireConfirmed({ delivery, code }: SchedulerDelivery): void {
  if (delivery === 'unknown') throw new Error('ATTEMPT_UNRESOLVED' satisfies ErrorCode);
  if (delivery === 'rejected') throw new Error(code);
}

/** A schedule as it was when the user began to edit it. */
export interface EditedCloudSchedule {
  task: CloudScheduledTask;
  baselineId: string;
}

/** Changes the schedules of one scope. Each call resolves once it is known whether the change took effect. */
export class CloudScheduleActions implements CloudScheduler {
  readonly #cron: RpcApi['cron'];
  readonly #queryClient: QueryClient;
  readonly #scope: CloudScope;

  constructor(cron: RpcApi['cron'], queryClient: QueryClient, scope: CloudScope) {
    this.#cron = cron;
    this.#queryClient = queryClient;
    this.#scope = scope;
  }

  readonly edit = (taskId: string): Promise<EditedCloudSchedule> =>
    this.#cron.cloudSchedule.query({ scope: this.#scope, taskId, retainBaseline: true });

  async create(
    definition: CloudScheduleDefinition,
    files: { draftId: string; attachmentIds: string[] },
  ): Promise<SchedulerDelivery> {
    const scope = this.#scope;
    const reserved = await this.#cron.prepareCloudOperation.mutate({ scope, kind: 'create' });
    return this.#refreshAfter(
      this.#cron.createCloudSchedule.mutate({ scope, ...reserved, ...files, definition }),
    );
  }

  update(
    { task, baselineId }: EditedCloudSchedule,
    definition: CloudScheduleDefinition,
  ): Promise<SchedulerDelivery> {
    return this.#act('update', task.id, { change: { definition, baselineId } });
  }

  readonly manage = (
    action: 'run-once' | 'pause' | 'resume',
    taskId: string,
    origin: CloudActionOrigin,
  ): Promise<SchedulerDelivery> => this.#act(action, taskId, { origin });

  readonly remove = (taskId: string): Promise<SchedulerDelivery> => this.#act('delete', taskId, {});

  async dismiss(operationId: string): Promise<void> {
    await this.#refreshAfter(
      this.#cron.dismissCloudOperation.mutate({ scope: this.#scope, operationId }),
    );
  }

  async #act(
    action: SchedulerAction,
    taskId: string,
    details: Pick<
      Parameters<RpcApi['cron']['manageCloudSchedule']['mutate']>[0],
      'change' | 'origin'
    >,
  ): Promise<SchedulerDelivery> {
    const task = { scope: this.#scope, taskId };
    const reserved = await this.#cron.prepareCloudOperation.mutate({ ...task, kind: action });
    return this.#refreshAfter(
      this.#cron.manageCloudSchedule.mutate({ ...task, ...reserved, action, ...details }),
    );
  }

  async #refreshAfter<Result>(change: Promise<Result>): Promise<Result> {
    try {
      return await change;
    } finally {
      const { cloudSchedules, cloudExecutions, cloudOperations } = this.#cron;
      for (const query of [cloudSchedules, cloudExecutions, cloudOperations])
        void this.#queryClient.invalidateQueries(query.queryFilter());
    }
  }
}

/** Returns the schedules that also run while the application is closed. `scope` is absent where there are none. */
export function useCloudSchedules() {
  const { cron } = useRpc();
  const queryClient = useQueryClient();
  const capabilities = useCloudCapabilities().value;
  const scope = capabilities?.ready ? capabilities.scope : undefined;
  const tasks = useQuery({
    queryKey: cron.cloudSchedules.queryKey({ scope: scope!, page: 1, size: pageSize }),
    queryFn: () => readAllTasks(cron, scope!),
    enabled: scope !== undefined,
    refetchInterval: refreshMs,
  });
  const operations = useQuery({
    ...cron.cloudOperations.queryOptions({ scope: scope!, offset: 0, limit: pageSize }),
    enabled: scope !== undefined,
  });
  const isOffered = readFailureCode(tasks.error) !== 'CAPABILITY_UNAVAILABLE';
  return {
    scope: isOffered ? scope : undefined,
    obstacle: capabilities?.obstacle,
    tasks: tasks.data ?? [],
    error: isOffered ? tasks.error : null,
    retry: () => void tasks.refetch(),
    /** The changes of which nobody knows whether they took effect. */
    unconfirmed: operations.data?.items.filter(({ state }) => state === 'unknown') ?? [],
    actions: isOffered && scope ? new CloudScheduleActions(cron, queryClient, scope) : undefined,
  };
}
export type CloudSchedules = ReturnType<typeof useCloudSchedules>;

/** Returns the runs of one schedule or all, as one of the sources of the run log. */
export function useCloudRuns(
  scope: CloudScope | undefined,
  taskId: string | undefined,
): RunSource & { retry: () => void } {
  const { cloudExecutions } = useRpc().cron;
  const query = { scope: scope!, taskId, limit: runPageSize, background: true };
  const runs = useInfiniteQuery({
    queryKey: cloudExecutions.queryKey(query),
    queryFn: ({ pageParam: cursor }) => cloudExecutions.query({ ...query, cursor }),
    initialPageParam: undefined as string | undefined,
    getNextPageParam: (last) => (last.hasMore ? last.nextCursor : undefined),
    enabled: scope !== undefined,
    refetchInterval: refreshMs,
  });
  const rows: RunRow[] =
    runs.data?.pages.flatMap(({ items }) => items.map((run) => toCloudRunRow(run, scope!))) ?? [];
  return {
    rows,
    error: runs.error,
    retry: () => void runs.refetch(),
    pagination: {
      key: JSON.stringify(query),
      hasMore: runs.isPending || runs.hasNextPage,
      loadedThrough: rows.at(-1)?.runAt,
      loading: runs.isFetching,
      loadMore: () => void runs.fetchNextPage(),
    },
  };
}

async function readAllTasks(
  { cloudSchedules }: RpcApi['cron'],
  scope: CloudScope,
): Promise<CloudScheduledTask[]> {
  const tasks: CloudScheduledTask[] = [];
  for (let page = 1, hasMore = true; hasMore; page++) {
    const answer = await cloudSchedules.query({ scope, page, size: pageSize, background: true });
    tasks.push(...answer.items);
    hasMore = answer.hasMore;
  }
  return tasks;
}
