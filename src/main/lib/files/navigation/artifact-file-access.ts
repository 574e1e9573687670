import { randomUUID } from 'node:crypto';
import { CodedError } from '#shared/errors.ts';

export type NavigationFailureReason = 'source-invalid' | 'not-supported' | 'access-denied';

export class NavigationError extends CodedError {
  readonly reason: NavigationFailureReason;

  constructor(reason: NavigationFailureReason) {
    super(reason);
    this.reason = reason;
  }
}

class ArtifactAccessDeniedError extends CodedError {
  constructor() {
    super('FILE_ACCESS_DENIED');
  }
}

interface ArtifactAccessRequest {
  executionEnv: string;
  chatId: string;
  subChatId: string;
  cwd?: string | null;
  filePath: string;
  operation: 'read' | 'write';
  signal?: AbortSignal;
  assertCurrent: () => void;
}

/** What the sandbox offers to code that touches files on a conversation's behalf. */
export interface SandboxFileAccess {
  /** Returns null for device paths, network paths and paths that cannot be resolved. */
  canonicalize: (file: string, cwd: string) => string | null;
  isAllowed: (
    request: ArtifactAccessRequest & { cwd: string; toolUseId: string },
  ) => Promise<boolean>;
}

/** Throws unless the environment allows the access. Call the returned check again right before using the file. */
export async function authorizeArtifactFileAccess(
  request: ArtifactAccessRequest,
  sandbox: SandboxFileAccess,
): Promise<() => Promise<void>> {
  const { executionEnv, cwd, filePath, signal, assertCurrent } = request;
  if (executionEnv === 'local') return async () => {};
  if (executionEnv === 'vm') {
    assertCurrent();
    return async () => assertCurrent();
  }
  const target = executionEnv === 'vzx' && cwd && sandbox.canonicalize(filePath, cwd);
  if (!cwd || !target) throw new ArtifactAccessDeniedError();
  const assertUnchanged = (): void => {
    assertCurrent();
    if (signal?.aborted || sandbox.canonicalize(filePath, cwd) !== target)
      throw new ArtifactAccessDeniedError();
  };
  const check = async (): Promise<void> => {
    assertUnchanged();
    const isAllowed = await sandbox.isAllowed({
      ...request,
      cwd,
      filePath: target,
      toolUseId: randomUUID(),
    });
    assertUnchanged();
    if (!isAllowed) throw new ArtifactAccessDeniedError();
  };
  await check();
  return check;
}
