import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import { getSystemFileApplications } from '#main/lib/files/applications/system-applications.ts';
import { addFileHolder } from '#main/lib/files/applications/held-files.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { FileOpenBindingService } from '#main/lib/files/opening/file-open-binding-service.ts';
import { getMcpApps } from '#main/lib/mcp/apps/mcp-apps.ts';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { AppViewerCandidate } from '#shared/files/file-viewers.ts';
import { FileOpenHandoffService } from './file-open-handoffs.ts';
import { AppFileTools, type FileToolCandidate } from './file-tools.ts';
import { type FileViewerDeps, NkappFileViewerService } from './file-viewers.ts';

interface FileViewerRuntime {
  readonly viewers: NkappFileViewerService;
  readonly handoffs: FileOpenHandoffService;
  readonly tools: AppFileTools;
}

/** What the application platform provides. */
export interface FileViewerPlatform extends Omit<
  FileViewerDeps,
  'bindings' | 'handoffs' | 'openFile'
> {
  /** Returns a tool that opens files as it is installed now. */
  readonly findToolCandidate: (viewerId: string) => FileToolCandidate | undefined;
  readonly startCandidate: (candidate: AppViewerCandidate) => Promise<{ readonly success: true }>;
  /** Calls back when applications are no longer admitted, or for another identity. */
  readonly subscribeAdmission: (listener: () => void) => Dispose;
}

let runtime: FileViewerRuntime | undefined;

/** Lets installed applications show files. */
export function startFileViewers({
  subscribeAdmission,
  findToolCandidate,
  ...platform
}: FileViewerPlatform): Dispose {
  const handoffs = new FileOpenHandoffService();
  const bindings = new FileOpenBindingService({
    authorizeChatFile: ({ subChatId }, path) => getFileService().authorize({ subChatId, path }),
  });
  const viewers = new NkappFileViewerService({
    ...platform,
    handoffs,
    bindings,
    openFile: async (identity, target, assertCurrent) =>
      getSystemFileApplications().openMountedTarget(
        identity,
        target,
        await sha256OfFile(identity.realPath),
        { afterVerify: assertCurrent },
      ),
  });
  const tools = new AppFileTools({
    ...platform,
    bindings,
    findCandidate: findToolCandidate,
    source(subChatId) {
      const chatId = findChatIdOfSubChat(subChatId);
      return chatId === undefined ? undefined : { chatId, subChatId, executionEnv: 'local' };
    },
    getViews: () => getMcpApps().views,
  });
  const started = { viewers, handoffs, tools };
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
