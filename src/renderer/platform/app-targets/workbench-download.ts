import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type {
  OfferedWorkbench,
  WorkbenchInstallProgress,
  WorkbenchInstallRequest,
} from '#shared/workbenches/records.ts';
import { usePageSession } from '../identity/page-context.ts';
import { readFailureCode } from '../rpc/error-classifiers.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';

type InstallProcedures = Pick<
  RpcApi['workbenches'],
  'installVadavorFromUrl' | 'cancelVadavorInstallDownload' | 'onVadavorInstallProgress'
>;

export interface DownloadOptions {
  taskId?: string;
  onProgress?: (progress: WorkbenchInstallProgress) => void;
  signal?: AbortSignal;
  /** Installs what has been downloaded under this task id. */
  isStaged?: boolean;
}

type Item = Pick<OfferedWorkbench, 'id' | 'version' | 'installable'>;

/**
 * Installs or updates a workbench of the market. Throws `VADAVOR_DOWNLOAD_CANCELLED` if the signal fires, even if the
 * installation has ended by then.
 */
export async function downloadDeskComponent(
  procedures: InstallProcedures,
  item: Item,
  { taskId = crypto.randomUUID(), onProgress, signal, isStaged }: DownloadOptions = {},
): Promise<void> {
  const request = {
    ...buildInstallRequest(item, taskId),
    ...(isStaged && { stagedDownloadId: taskId }),
  };
  const progress = procedures.onVadavorInstallProgress.subscribe(undefined, {
    onData(event: WorkbenchInstallProgress) {
      if (event.taskId === taskId && event.vadavorId === item.id) onProgress?.(event);
    },
    // The installation itself reports its failure.
    onError: () => undefined,
  });
  let cancellation: Promise<unknown> | undefined;
  const cancel = (): void => {
    cancellation = procedures.cancelVadavorInstallDownload
      .mutate({ taskId })
      .catch(() => undefined);
  };
  signal?.addEventListener('abort', cancel, { once: true });
  const throwIfCancelled = (): void => {
    if (signal?.aborted) throw new CodedError('VADAVOR_DOWNLOAD_CANCELLED');
  };
  try {
    throwIfCancelled();
    await procedures.installVadavorFromUrl.mutate(request).finally(throwIfCancelled);
  } finally {
    signal?.removeEventListener('abort', cancel);
    await cancellation;
    progress.unsubscribe();
  }
}

function buildInstallRequest(
  { id, version, installable }: Item,
  taskId: string,
): WorkbenchInstallRequest {
  // Offers from the cache lack what an installation needs.
  if (!installable) throw new CodedError('VADAVOR_PREVIEW_VERSION_CHANGED');
  return { taskId, vadavorId: id, version };
}

type StagingProcedures = InstallProcedures &
  Pick<RpcApi['workbenches'], 'stageVadavorDownload' | 'discardStagedVadavorDownload'>;

/** Installs a workbench after a question. The download begins while the user reads it. */
export class StagedInstallation {
  readonly #procedures: StagingProcedures;
  #taskId: string | undefined;

  constructor(procedures: StagingProcedures) {
    this.#procedures = procedures;
  }

  /** Begins the download. Disposing it drops what has not been installed. */
  readonly begin = (item: Item): Dispose => {
    const taskId = crypto.randomUUID();
    const { stageVadavorDownload, discardStagedVadavorDownload } = this.#procedures;
    this.#taskId = taskId;
    // The installation reports a failure, if the user wants it.
    stageVadavorDownload.mutate(buildInstallRequest(item, taskId)).catch(() => undefined);
    return () => {
      discardStagedVadavorDownload.mutate({ downloadId: taskId }).catch(() => undefined);
    };
  };

  readonly install = async (item: Item, options: DownloadOptions): Promise<void> => {
    const taskId = this.#taskId;
    this.#taskId = undefined;
    if (taskId !== undefined) {
      try {
        await downloadDeskComponent(this.#procedures, item, { ...options, taskId, isStaged: true });
        return;
      } catch (error) {
        // The user may have taken longer than the download is kept.
        if (readFailureCode(error) !== 'VADAVOR_STAGED_DOWNLOAD_NOT_FOUND') throw error;
      }
    }
    await downloadDeskComponent(this.#procedures, item, options);
  };
}

/** Returns a function that installs or updates a workbench of the market for the signed-in identity. */
export function useDeskComponentDownload() {
  const { workbenches } = usePageSession().rpc;
  return (item: Item, options?: DownloadOptions): Promise<void> =>
    downloadDeskComponent(workbenches, item, options);
}
