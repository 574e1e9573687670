import { stat } from 'node:fs/promises';
import {
  authorizeExistingPath,
  resolveWorkspaceMemberPath,
} from '#main/lib/data/workspaces/authorize-path.ts';
import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError } from '#shared/errors.ts';

interface WorkspaceArtifactRequest {
  workspaceRoot: string;
  relativePath: string;
  /** The SHA-256 digest of the content. */
  expectedFileVersion: string;
  maxBytes?: number;
  range?: { startByte: number; endByteExclusive: number };
}

export class WorkspaceArtifactError extends CodedError {
  readonly kind: 'changed' | 'rejected';
  readonly reason: string;
  readonly relativePath: string;

  constructor(kind: 'changed' | 'rejected', reason: string, relativePath: string) {
    const state = kind === 'changed' ? 'has changed' : 'is refused';
    const message = `Workspace file ${state} (${reason}): ${relativePath}`;
    super(kind === 'changed' ? 'FILE_CHANGED' : 'FILE_ACCESS_DENIED', { message });
    this.kind = kind;
    this.reason = reason;
    this.relativePath = relativePath;
  }
}

const defaultMaxBytes = 100 * 1024 * 1024;

/** Returns a workspace file, or a range of it. Throws if it no longer has the expected version. */
export async function openWorkspaceArtifact(request: WorkspaceArtifactRequest): Promise<Buffer> {
  const { workspaceRoot, relativePath, maxBytes = defaultMaxBytes, range } = request;
  const rejected = (reason: string) => new WorkspaceArtifactError('rejected', reason, relativePath);
  const member = resolveWorkspaceMemberPath(workspaceRoot, relativePath);
  if (!member.ok) throw rejected(member.kind);
  const file = await authorizeExistingPath(member.path, [workspaceRoot]);
  const stats = await stat(file);
  if (!stats.isFile()) throw rejected('not-a-file');
  if (stats.size > maxBytes) throw rejected('too-large');
  const bytes = await readBoundedFile(file, maxBytes);
  if (sha256Hex(bytes) !== request.expectedFileVersion.toLowerCase()) {
    throw new WorkspaceArtifactError('changed', 'version-changed', relativePath);
  }
  if (!range) return bytes;
  const { startByte: start, endByteExclusive: end } = range;
  const isOrdered = 0 <= start && start <= end && end <= bytes.length;
  if (!isOrdered || ![start, end].every(Number.isSafeInteger)) throw rejected('bad-range');
  return bytes.subarray(start, end);
}
