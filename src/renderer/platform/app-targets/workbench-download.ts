import { CodedError } from '#shared/errors.ts';
import type {
  OfferedWorkbench,
  WorkbenchInstallProgress,
  WorkbenchInstallRequest,
} from '#shared/workbenches/records.ts';
import { usePageSession } from '../identity/page-context.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';

type InstallProcedures = Pick<
  RpcApi['workbenches'],
  'installVadavorFromUrl' | 'cancelVadavorInstallDownload' | 'onVadavorInstallProgress'
>;

export interface DownloadOptions {
  taskId?: string;
  onProgress?: (progress: WorkbenchInstallProgress) => void;
  signal?: AbortSignal;
}

type Item = Pick<OfferedWorkbench, 'id' | 'version' | 'installable'>;

/**
 * Installs or updates a workbench of the market. Throws `VADAVOR_DOWNLOAD_CANCELLED` if the signal fires, even if the
 * installation has ended by then.
 */
export async function downloadDeskComponent(
  procedures: InstallProcedures,
  item: Item,
  { taskId = crypto.randomUUID(), onProgress, signal }: DownloadOptions = {},
): Promise<void> {
  const request = buildInstallRequest(item, taskId);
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

/** Returns a function that installs or updates a workbench of the market for the signed-in identity. */
export function useDeskComponentDownload() {
  const { workbenches } = usePageSession().rpc;
  return (item: Item, options?: DownloadOptions): Promise<void> =>
    downloadDeskComponent(workbenches, item, options);
}
