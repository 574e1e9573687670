import { stat } from 'node:fs/promises';
import {
  authorizeExistingPath,
  resolveWorkspaceMemberPath,
} from '#main/lib/data/workspaces/authorize-path.ts';
import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
import { sha256Hex, sha256OfFile } from '#main/lib/system/digest.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

interface WorkspaceArtifactPath {
  workspaceRoot: string;
  relativePath: string;
  maxBytes?: number;
}

interface WorkspaceArtifactRequest extends WorkspaceArtifactPath {
  /** The SHA-256 digest of the content. */
  expectedFileVersion: string;
  range?: { startByte: number; endByteExclusive: number };
}

export interface WorkspaceArtifact {
  sizeBytes: number;
  /** The SHA-256 digest of the content. */
  fileVersion: string;
}

const codes = {
  changed: ['FILE_CHANGED', 'has changed'],
  'not-found': ['FILE_NOT_FOUND', 'does not exist'],
  'too-large': ['FILE_TOO_LARGE', 'is too large'],
  rejected: ['FILE_ACCESS_DENIED', 'is refused'],
} as const;

export class WorkspaceArtifactError extends CodedError {
  readonly kind: keyof typeof codes;
  readonly reason: string;
  readonly relativePath: string;
  /** How large the file may be, if it is too large. */
  readonly limitBytes: number | undefined;

  constructor(kind: keyof typeof codes, reason: string, relativePath: string, limitBytes?: number) {
    const [code, state] = codes[kind];
    super(code, { message: `Workspace file ${state} (${reason}): ${relativePath}` });
    this.kind = kind;
    this.reason = reason;
    this.relativePath = relativePath;
    this.limitBytes = limitBytes;
  }
}

const defaultMaxBytes = 100 * 1024 * 1024;

/** Returns the size and the version of a workspace file. */
export async function inspectWorkspaceArtifact(
  request: WorkspaceArtifactPath,
): Promise<WorkspaceArtifact> {
  const { file, sizeBytes } = await findArtifact(request);
  return { sizeBytes, fileVersion: await sha256OfFile(file) };
}

/** Returns a workspace file, or a range of it. Throws if it no longer has the expected version. */
export async function openWorkspaceArtifact(request: WorkspaceArtifactRequest): Promise<Buffer> {
  const { relativePath, maxBytes = defaultMaxBytes, range } = request;
  const { file } = await findArtifact(request);
  const bytes = await readBoundedFile(file, maxBytes);
  if (sha256Hex(bytes) !== request.expectedFileVersion.toLowerCase()) {
    throw new WorkspaceArtifactError('changed', 'version-changed', relativePath);
  }
  if (!range) return bytes;
  const { startByte: start, endByteExclusive: end } = range;
  const isOrdered = 0 <= start && start <= end && end <= bytes.length;
  if (!isOrdered || ![start, end].every(Number.isSafeInteger)) {
    throw new WorkspaceArtifactError('rejected', 'bad-range', relativePath);
  }
  return bytes.subarray(start, end);
}

async function findArtifact({
  workspaceRoot,
  relativePath,
  maxBytes = defaultMaxBytes,
}: WorkspaceArtifactPath): Promise<{ file: string; sizeBytes: number }> {
  const rejected = (reason: string) => new WorkspaceArtifactError('rejected', reason, relativePath);
  const member = resolveWorkspaceMemberPath(workspaceRoot, relativePath);
  if (!member.ok) throw rejected(member.kind);
  const file = await authorizeExistingPath(member.path, [workspaceRoot]).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error;
    throw new WorkspaceArtifactError('not-found', 'missing', relativePath);
  });
  const stats = await stat(file);
  if (!stats.isFile()) throw rejected('not-a-file');
  if (stats.size > maxBytes) {
    throw new WorkspaceArtifactError('too-large', 'too-large', relativePath, maxBytes);
  }
  return { file, sizeBytes: stats.size };
}
