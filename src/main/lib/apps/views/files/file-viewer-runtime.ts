import { getSystemFileApplications } from '#main/lib/files/applications/system-applications.ts';
import { addFileHolder } from '#main/lib/files/applications/held-files.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { FileOpenBindingService } from '#main/lib/files/opening/file-open-binding-service.ts';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { FileOpenHandoffService } from './file-open-handoffs.ts';
import { type FileViewerDeps, NkappFileViewerService } from './file-viewers.ts';

interface FileViewerRuntime {
  readonly viewers: NkappFileViewerService;
  readonly handoffs: FileOpenHandoffService;
}

/** What the application platform provides. */
export interface FileViewerPlatform extends Omit<
  FileViewerDeps,
  'bindings' | 'handoffs' | 'openFile'
> {
  /** Calls back when applications are no longer admitted, or for another identity. */
  readonly subscribeAdmission: (listener: () => void) => Dispose;
}

let runtime: FileViewerRuntime | undefined;

/** Lets installed applications show files. */
export function startFileViewers({ subscribeAdmission, ...platform }: FileViewerPlatform): Dispose {
  const handoffs = new FileOpenHandoffService();
  const viewers = new NkappFileViewerService({
    ...platform,
    handoffs,
    bindings: new FileOpenBindingService({
      authorizeChatFile: ({ subChatId }, path) => getFileService().authorize({ subChatId, path }),
    }),
    openFile: async (identity, target, assertCurrent) =>
      getSystemFileApplications().openMountedTarget(
        identity,
        target,
        await sha256OfFile(identity.realPath),
        { afterVerify: assertCurrent },
      ),
  });
  const started = { viewers, handoffs };
  runtime = started;
  const disposals = [
    subscribeAdmission(() => viewers.revokeUnavailable()),
    addFileHolder({
      assertFree: (file) => viewers.assertUnhandedExternalOpen(file),
      handOver: (file, target) => viewers.handOverFile(file, target),
    }),
  ];
  return () => {
    if (runtime === started) runtime = undefined;
    disposeAll(disposals);
  };
}

export function getFileViewerRuntime(): FileViewerRuntime {
  if (runtime) return runtime;
  throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', 'Applications cannot show files now');
}
