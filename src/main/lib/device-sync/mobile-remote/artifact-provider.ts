import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import {
  inspectWorkspaceArtifact,
  openWorkspaceArtifact,
  type WorkspaceArtifact,
  WorkspaceArtifactError,
} from '#main/lib/files/attachments/workspace-artifact.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import { DesktopSessionSdkError } from '../session-sdk/errors.ts';
import { sessionNotFound } from './activate-session.ts';
import { findSessionChat, readWorkspaceRoot } from './session-rows.ts';

interface ArtifactPath {
  sessionId: string;
  relativePath: string;
}

interface ArtifactPart extends ArtifactPath {
  /** The version that the file had when it was inspected. */
  fileVersion: string;
  startByte: number;
  endByteExclusive: number;
}

/** Reads the files in the workspaces of sessions for other devices. */
export interface ArtifactProvider {
  inspectArtifact(request: ArtifactPath): Promise<WorkspaceArtifact>;
  /** Throws `ABORTED` if the file has changed. */
  openArtifactPart(request: ArtifactPart): Promise<Buffer>;
}

export function createArtifactProvider(): ArtifactProvider {
  return {
    inspectArtifact: (request) =>
      access(request, 'inspect', (workspaceRoot) =>
        inspectWorkspaceArtifact({ workspaceRoot, relativePath: request.relativePath }),
      ),
    openArtifactPart: ({ startByte, endByteExclusive, fileVersion, ...request }) =>
      access(request, 'open', (workspaceRoot) =>
        openWorkspaceArtifact({
          workspaceRoot,
          relativePath: request.relativePath,
          expectedFileVersion: fileVersion,
          range: { startByte, endByteExclusive },
        }),
      ),
  };
}

async function access<Result>(
  { sessionId }: ArtifactPath,
  operation: 'inspect' | 'open',
  work: (workspaceRoot: string) => Promise<Result>,
): Promise<Result> {
  if (!findSessionChat(sessionId)) throw sessionNotFound(sessionId);
  try {
    return await work(readWorkspaceRoot(sessionId));
  } catch (error) {
    if (error instanceof LocalIdentityError) throw error;
    throw toArtifactProtocolError(error, { sessionId, operation });
  }
}

/** Returns the failure as other devices may see it. They do not learn where the workspace is. */
function toArtifactProtocolError(error: unknown, context: object): DesktopSessionSdkError {
  const kind = error instanceof WorkspaceArtifactError ? error.kind : undefined;
  if (kind === 'not-found') {
    return new DesktopSessionSdkError('NOT_FOUND', 'FILE_NOT_FOUND', 'artifact not found');
  }
  if (kind === 'changed') {
    const message = 'artifact changed during upload';
    return new DesktopSessionSdkError('ABORTED', 'FILE_CHANGED', message);
  }
  if (kind === 'too-large') {
    const { limitBytes } = error as WorkspaceArtifactError;
    const details = limitBytes === undefined ? undefined : { limitBytes: String(limitBytes) };
    const message = 'artifact exceeds size limit';
    return new DesktopSessionSdkError('INVALID_ARGUMENT', 'ARTIFACT_TOO_LARGE', message, details);
  }
  if (kind === 'rejected' || hasErrorCode(error, 'FILE_ACCESS_DENIED')) {
    const message = 'artifact path rejected';
    return new DesktopSessionSdkError('PERMISSION_DENIED', 'INVALID_PATH', message);
  }
  const fields = { ...context, error: errorMessage(error) };
  createCategoryLogger('MobileRemote').error('Artifact access failed unexpectedly', fields);
  return new DesktopSessionSdkError('INTERNAL', 'INTERNAL', 'the file could not be read');
}
