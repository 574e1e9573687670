import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type {
  OfferedWorkbench,
  WorkbenchFile,
  WorkbenchInstallProgress,
  WorkbenchInstallRequest,
} from '#shared/workbenches/records.ts';
import { usePageSession } from '../identity/page-context.ts';
import { useLocalized } from '../market/localized.ts';
import { readFailureCode } from '../rpc/error-classifiers.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';
import { confirmWorkbenchAccess } from './workbench-access.ts';

type InstallProcedures = Pick<
  RpcApi['workbenches'],
  | 'installVadavorFromUrl'
  | 'cancelVadavorInstallDownload'
  | 'onVadavorInstallProgress'
  | 'stageVadavorDownload'
  | 'inspectStagedVadavorDownload'
  | 'discardStagedVadavorDownload'
>;

export interface DownloadOptions {
  taskId?: string;
  onProgress?: (progress: WorkbenchInstallProgress) => void;
  signal?: AbortSignal;
  /** Installs what is being downloaded under this task id. */
  isStaged?: boolean;
}

type Item = Pick<OfferedWorkbench, 'id' | 'version' | 'installable'>;

/**
 * Downloads a workbench of the market, and installs or updates it if `agree` resolves to true. Throws
 * `VADAVOR_DOWNLOAD_CANCELLED` otherwise, and if the signal fires, even if the installation has ended by then.
 */
export async function downloadDeskComponent(
  procedures: InstallProcedures,
  item: Item,
  agree: (file: WorkbenchFile) => Promise<boolean>,
  { taskId = crypto.randomUUID(), onProgress, signal, isStaged }: DownloadOptions = {},
): Promise<void> {
  const request = buildInstallRequest(item, taskId);
  const staged = { downloadId: taskId };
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
  const run = <Result>(work: Promise<Result>): Promise<Result> => work.finally(throwIfCancelled);
  try {
    throwIfCancelled();
    if (!isStaged) await run(procedures.stageVadavorDownload.mutate(request));
    const file = await run(procedures.inspectStagedVadavorDownload.mutate(staged));
    if (!(await run(agree(file)))) throw new CodedError('VADAVOR_DOWNLOAD_CANCELLED');
    const installation = { ...request, stagedDownloadId: taskId };
    await run(procedures.installVadavorFromUrl.mutate(installation));
  } catch (error) {
    // Whoever has begun the download drops what was not installed.
    if (!isStaged) procedures.discardStagedVadavorDownload.mutate(staged).catch(() => undefined);
    throw error;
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

/** Installs a workbench after a question. The download begins while the user reads it. */
export class StagedInstallation {
  readonly #procedures: InstallProcedures;
  readonly #agree: (file: WorkbenchFile) => Promise<boolean>;
  #taskId: string | undefined;

  constructor(procedures: InstallProcedures, agree: (file: WorkbenchFile) => Promise<boolean>) {
    this.#procedures = procedures;
    this.#agree = agree;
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
    const install = (more?: DownloadOptions): Promise<void> =>
      downloadDeskComponent(this.#procedures, item, this.#agree, { ...options, ...more });
    if (taskId !== undefined) {
      try {
        await install({ taskId, isStaged: true });
        return;
      } catch (error) {
        // The user may have taken longer than the download is kept.
        if (readFailureCode(error) !== 'VADAVOR_STAGED_DOWNLOAD_NOT_FOUND') throw error;
      }
    }
    await install();
  };
}

/** Returns a function that asks the user about what a downloaded workbench may reach. */
export function useWorkbenchConsent(): (file: WorkbenchFile) => Promise<boolean> {
  const localized = useLocalized();
  const session = usePageSession();
  return (file) =>
    confirmWorkbenchAccess(localized(file.name, file.nameZh), file, () => session.isCurrent());
}

/** Returns a function that installs or updates a workbench of the market for the signed-in identity. */
export function useDeskComponentDownload() {
  const { workbenches } = usePageSession().rpc;
  const agree = useWorkbenchConsent();
  return (item: Item, options?: DownloadOptions): Promise<void> =>
    downloadDeskComponent(workbenches, item, agree, options);
}
