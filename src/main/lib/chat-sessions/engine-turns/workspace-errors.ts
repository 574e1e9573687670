import { access, constants, stat } from 'node:fs/promises';
import { isEngineFailureError } from '#main/lib/agent-engines/failures/engine-failure-error.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

type Reason = 'missing' | 'not-directory' | 'inaccessible';

const reasons: Partial<Record<string, Reason>> = {
  ENOENT: 'missing',
  ENOTDIR: 'not-directory',
  EACCES: 'inaccessible',
  EPERM: 'inaccessible',
};

export class WorkspaceDirectoryUnavailableError extends CodedError {
  readonly workingDirectory: string;
  readonly reason: Reason;

  constructor(workingDirectory: string, reason: Reason, cause: unknown) {
    super('WORKING_DIRECTORY_MISSING', { details: { reason }, cause });
    this.workingDirectory = workingDirectory;
    this.reason = reason;
  }
}

/** Recognises a worker runtime that could not enter its working directory. */
export function getWorkspaceDirectoryInitializationError(
  error: unknown,
  cwd: string | undefined,
): WorkspaceDirectoryUnavailableError | null {
  if (!cwd || !isRecord(error) || errorCode(error) !== 'DOVRI_WORKER_RUNTIME_ERROR') return null;
  const pattern =
    /^\[dovri-worker-runtime\] Failed to initialize worker cwd: (ENOENT|ENOTDIR|EACCES|EPERM):/m;
  const code = typeof error.stderr === 'string' ? pattern.exec(error.stderr)?.[1] : undefined;
  const reason = reasons[code ?? ''];
  return reason ? new WorkspaceDirectoryUnavailableError(cwd, reason, error) : null;
}

/** Checks the directory after a failed launch, whose error code may equally refer to the engine's program. */
export async function getEngineWorkspaceDirectoryInitializationError(
  error: unknown,
  cwd: string,
): Promise<WorkspaceDirectoryUnavailableError | null> {
  const source = isEngineFailureError(error) ? error.failure.source : undefined;
  if (source?.namespace !== 'engine-process-launch' || !reasons[String(source.code)]) return null;
  const reason = await findFault(cwd).catch((fault: unknown) => reasons[errorCode(fault) ?? '']);
  return reason ? new WorkspaceDirectoryUnavailableError(cwd, reason, error) : null;
}

async function findFault(directory: string): Promise<Reason | undefined> {
  if (!(await stat(directory)).isDirectory()) return 'not-directory';
  await access(directory, constants.X_OK);
  return undefined;
}
