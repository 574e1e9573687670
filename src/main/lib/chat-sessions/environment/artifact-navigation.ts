import { getChatWorkspacePath } from '#main/lib/data/paths/path-manager.ts';
import { accessDenied } from '#main/lib/data/workspaces/authorize-path.ts';
import { resolveChatFileContextBySubChatId } from '#main/lib/data/chats/file-context.ts';
import type { SandboxFileAccess } from '#main/lib/files/navigation/artifact-file-access.ts';
import { ArtifactFileNavigationService } from '#main/lib/files/navigation/artifact-file-navigation-service.ts';
import { canonicalizeRuntimePath } from '#main/lib/host-tools/sandbox/access/runtime-paths.ts';
import { getPathAccess } from '#main/lib/host-tools/shell/sandbox-policy.ts';
import { getSandbox } from '#main/lib/host-tools/sandbox/sandbox.ts';
import { captureSubChatExecutionEnvironment } from '#main/lib/host-tools/shell/execution-environment-store.ts';
import { permissionModeService } from '#main/lib/permissions/permission-mode-service.ts';
import { readRuntimeRelocation } from './relocation.ts';

/** Asks the sandbox on behalf of code that touches files for a conversation. */
export const sandboxFileAccess: SandboxFileAccess = {
  canonicalize: canonicalizeRuntimePath,
  async isAllowed({ subChatId, cwd, filePath: path, operation, toolUseId, signal }) {
    const { getPolicy, vzxAccessBroker } = getSandbox();
    const policy = getPolicy(subChatId, cwd);
    const isSensitive = getPathAccess(policy, path) === 'sensitive';
    const { decision } = await vzxAccessBroker.requestAccess({
      subChatId,
      policy,
      request: {
        requestId: toolUseId,
        sessionId: subChatId,
        executionId: toolUseId,
        path,
        operation,
        objectType: 'file',
        sensitiveRead: isSensitive && operation === 'read',
        sensitiveWrite: isSensitive && operation === 'write',
      },
      permissionModeState: permissionModeService.getState(),
      signal: signal ?? new AbortController().signal,
    });
    return decision !== 'deny';
  },
};

/** Connects file navigation to the conversations' folders, environments and sandbox. */
export function createArtifactFileNavigation(): ArtifactFileNavigationService {
  return new ArtifactFileNavigationService({
    context: readContext,
    environment: captureSubChatExecutionEnvironment,
    relocationSourceWorktree: (chatId) => readRuntimeRelocation(chatId)?.sourceWorktreePath,
    sandbox: sandboxFileAccess,
  });
}

function readContext(subChatId: string) {
  const folders = resolveChatFileContextBySubChatId(subChatId);
  if (!folders) throw accessDenied('Conversation file context was not found');
  const { chatId, outputDirectory, additionalDirectories } = folders;
  const worktreePath = folders.worktreePath ?? getChatWorkspacePath(chatId);
  const allowedRoots = [
    worktreePath,
    ...(outputDirectory ? [outputDirectory] : []),
    ...additionalDirectories,
  ];
  return { chatId, worktreePath, allowedRoots };
}
