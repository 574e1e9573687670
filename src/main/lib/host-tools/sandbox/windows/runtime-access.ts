import { existsSync } from 'node:fs';
import path from 'node:path';
import { judgeAccess } from '../access/access-judgement.ts';
import type { AccessRequest } from '../access/access-request.ts';
import { isVzxRuntimeAccessPreauthorized } from '../access/runtime-paths.ts';
import type { ExecutionFilesystemPolicy, SandboxPolicy } from '../../shell/sandbox-policy.ts';
import { isDirectory, isVolumeRoot, isWithin, pathKey } from './files.ts';
import { collectVzxAncestorMetadataPaths, isVzxUnsafeAuthorizationPath } from './path-rules.ts';
import type { HookRequest } from './runner/frames.ts';

export type RuntimeResolution = 'host_create_directory' | 'host_create_file' | 'not_found';

const metadataFunctions = [
  'GetFileAttributesW',
  'GetFileAttributesExW',
  'NtQueryAttributesFile',
  'NtQueryFullAttributesFile',
];
const directoryFunctions = ['CreateDirectoryW', 'CreateDirectoryExW'];
const fileFunctions = ['CreateFileW', 'CreateFile2'];
const notFoundFunctions = [
  ...metadataFunctions,
  ...fileFunctions,
  'FindFirstFileW',
  'FindFirstFileExW',
];

export function isVzxExecutionMetadataAccessEligible({
  metadataOnly,
  api,
  operation,
  path: file,
}: HookRequest): boolean {
  const isQuery = metadataOnly === true && operation === 'read' && metadataFunctions.includes(api);
  return isQuery && existsSync(file) && !isVolumeRoot(file);
}

/** Returns, by path key, the directories at and above those of the paths that the policy covers. */
export function collectRestrictedMetadataDirectories(
  paths: readonly string[],
  policy: ExecutionFilesystemPolicy,
  home: string,
): Map<string, string> {
  const covered = paths.filter(
    (file) =>
      isWithin([...policy.readonlyPaths, ...policy.readwritePaths], file) && existsSync(file),
  );
  return new Map(
    [...covered, ...collectVzxAncestorMetadataPaths(covered, [], home)]
      .filter(
        (file) => !isVzxUnsafeAuthorizationPath(file, home) && !isWithin(policy.deniedPaths, file),
      )
      .map((file) => [pathKey(file), isDirectory(file) ? file : path.dirname(file)]),
  );
}

/** Says how the host completes a request for a missing path, on which no right can be granted. */
export function getVzxWindowsRuntimeResolution({
  path: file,
  api,
  operation,
  objectType,
}: HookRequest): RuntimeResolution | null {
  if (existsSync(file)) return null;
  if (operation === 'create') {
    if (objectType === 'directory')
      return directoryFunctions.includes(api) ? 'host_create_directory' : null;
    return fileFunctions.includes(api) ? 'host_create_file' : null;
  }
  const isLookUp =
    (operation === 'read' || operation === 'list') && notFoundFunctions.includes(api);
  return isLookUp && isVolumeRoot(path.dirname(file)) ? 'not_found' : null;
}

/** Widens the read of a file to its directory, so that the user is asked once and not for every file. */
export function scopeVzxWindowsRuntimeReadRequest(
  request: AccessRequest,
  cwd: string,
  policy: SandboxPolicy,
): AccessRequest {
  if (
    !policy.strictReadControl ||
    request.operation !== 'read' ||
    request.objectType !== 'file' ||
    !request.path
  )
    return request;
  const directory = path.dirname(path.resolve(cwd, request.path));
  const scoped = {
    ...request,
    path: directory,
    normalizedPath: undefined,
    objectType: 'directory' as const,
  };
  // An ordinary approval of the directory must not stand in for the approval of a sensitive file in it.
  const isOrdinary = [request, scoped].every((each) =>
    ['allow', 'default'].includes(judgeAccess(each, policy).decision),
  );
  if (!isOrdinary || isVzxUnsafeAuthorizationPath(directory, policy.homeDirectory)) return request;
  const losesGrant =
    isVzxRuntimeAccessPreauthorized(request, policy) &&
    !isVzxRuntimeAccessPreauthorized(scoped, policy);
  return losesGrant ? request : scoped;
}
