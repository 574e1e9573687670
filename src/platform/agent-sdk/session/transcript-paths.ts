import { AsyncLocalStorage } from 'node:async_hooks';
import path from 'node:path';
import { CodedError } from '#shared/errors.ts';

const maxNameLength = 200;
const maxFileNameLength = 255;

const configDirectories = new AsyncLocalStorage<string>();

/**
 * Runs the operation with the SDK's data in this directory. Operations for different identities can overlap:
 * each sees its own directory, and no global state changes.
 */
export function withSdkConfigDirectory<Result>(
  directory: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  return configDirectories.run(directory, operation);
}

/** Returns the directory of the running operation, or else the one that the environment names. */
export function sdkConfigDirectory(): string {
  const directory =
    configDirectories.getStore() ??
    process.env['DOVRI_CONFIG_DIR'] ??
    process.env['ROZEDEV_CONFIG_DIR'];
  if (!directory) throw new CodedError('SDK_CONFIG_DIRECTORY_MISSING');
  return directory;
}

/** Returns the name of the directory that holds the transcripts of a working directory. */
export function encodeTranscriptProjectDirectory(projectPath: string): string {
  const name = plainName(projectPath);
  if (name.length <= maxNameLength) return name;
  return `${name.slice(0, maxNameLength)}-${pathHash(projectPath)}`;
}

/** Returns the directory names that may hold the project's transcripts, with the current name first. */
export function listTranscriptProjectDirectoryCandidates(projectPath: string): string[] {
  const current = encodeTranscriptProjectDirectory(projectPath);
  const plain = plainName(projectPath);
  return plain === current || plain.length > maxFileNameLength ? [current] : [current, plain];
}

/** Returns false for an id that is not safe as part of a file name. */
export function isValidSessionId(sessionId: string): boolean {
  return /^[A-Za-z0-9-]+$/.test(sessionId);
}

export function mainSessionTranscriptPath(
  cwd: string,
  sessionId: string,
  configDirectory = sdkConfigDirectory(),
): string {
  if (!isValidSessionId(sessionId)) throw new CodedError('SESSION_ID_INVALID');
  const project = encodeTranscriptProjectDirectory(cwd);
  return path.join(configDirectory, 'projects', project, `${sessionId}.jsonl`);
}

function plainName(projectPath: string): string {
  return projectPath.replaceAll(/[^A-Za-z0-9]/g, '-');
}

function pathHash(projectPath: string): string {
  let hash = 5381;
  for (let index = 0; index < projectPath.length; index++) {
    hash = Math.imul(hash, 33) ^ projectPath.charCodeAt(index);
  }
  return Math.abs(hash).toString(36);
}
