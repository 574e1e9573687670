import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { Lease } from '#main/lib/system/lease.ts';
import { placeUnderFreeName } from '#main/lib/system/place-new-file.ts';
import { duxoFilePathSchema } from '#shared/artifact-space/records.ts';
import { CLOUD_ATTACHMENT_SIZE_LIMIT } from '#shared/cloud-tasks/attachments.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import type { CloudFileAccess, CloudFileOperation } from './cloud-file-access.ts';
import {
  assertSameVersion,
  openOutput,
  readCloudOutput,
  writeCloudOutput,
} from './output-content.ts';
import { listStoredFiles, readStoredFile, type StoredFile } from './stored-file.ts';

const maxListedFiles = 500;
const listingLifetimeMs = 60_000;
/** A page may still show a listing that has expired. */
const graceMs = 105_000;
const maxRememberedFiles = 5000;
const maxPreviewBytes = 2 * 1024 * 1024;
export const CLOUD_OUTPUT_MAX_BYTES = 20 * 1024 * 1024;

/** Names a window. */
type Owner = number;

interface TaskRequest {
  scope: CloudScope;
  taskId: string;
}

/** Names a file of a listing, and the right to act on it that the listing gave. */
export interface OutputRequest extends TaskRequest {
  resourceId: string;
  actionCapabilityId: string;
}

/** "artifact" is a result, and "workspace" any other file of the task's working folder. */
export type OutputKind = 'artifact' | 'workspace';

export interface SidebarFile {
  path: string;
  name: string;
  kind: OutputKind;
}

export interface CloudOutput {
  resourceId: string;
  actionCapabilityId: string;
  name: string;
  size: number;
  mimeType: string | undefined;
  modifiedAt: string | undefined;
  /** Changes with the content. */
  version: string;
}

interface Capability extends OutputRequest {
  owner: Owner;
  file: StoredFile;
  expiresAt: number;
}

interface Deps {
  access: CloudFileAccess;
  /** Throws unless the window may see the task. */
  assertTask: (owner: Owner, request: TaskRequest) => void;
  /** Returns the path that the user has chosen, or null if the dialog was cancelled. */
  chooseFile: (owner: Owner, name: string) => Promise<string | null>;
}

/** Lists, reads and saves the files that cloud tasks have written. */
export class CloudTaskOutputService {
  readonly #deps: Deps;
  readonly #capabilities = new Map<string, Capability>();
  /** What a window may open again after a restart, by task and resource id. */
  readonly #remembered = new Map<string, SidebarFile>();
  /** The local copies, by folder, resource id and version. */
  readonly #copies = new Map<string, string>();
  /** Is aborted when the running operations become stale. */
  #epoch = new AbortController();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the task's results, or with the kind "workspace" all files of its working folder. */
  async list(
    owner: Owner,
    request: TaskRequest & { kind?: OutputKind; limit?: number },
  ): Promise<CloudOutput[]> {
    const { kind = 'artifact', limit = maxListedFiles } = request;
    const operation = this.#operation(owner, request);
    const workspace = this.#workspaceRoot(request.taskId);
    const root = kind === 'artifact' ? `${workspace}/output` : workspace;
    const files = await this.#deps.access.run(operation, (client) =>
      listStoredFiles(client, root, Math.min(limit, maxListedFiles)),
    );
    return files.map((file) => {
      const isResult = file.path.startsWith(`${workspace}/output/`);
      this.#remember(request, file.path, isResult ? 'artifact' : 'workspace');
      return this.#offer(owner, request, file);
    });
  }

  /** Returns a file that was listed or restored, as the store has it now. */
  async inspect(owner: Owner, request: TaskRequest & { resourceId: string }): Promise<CloudOutput> {
    const operation = this.#operation(owner, request);
    const known = this.#remembered.get(keyOf(request, request.resourceId));
    if (!known) throw new CloudTaskError('NOT_FOUND');
    const file = await this.#deps.access.run(operation, (client) =>
      readStoredFile(client, known.path),
    );
    return this.#offer(owner, request, file);
  }

  /** Saves a file where the user chooses. */
  async download(
    owner: Owner,
    request: OutputRequest,
  ): Promise<{ status: 'cancelled' } | { status: 'saved'; path: string }> {
    const operation = this.#operation(owner, request);
    const { file } = this.#resolve(owner, request);
    const target = await this.#deps.chooseFile(owner, localName(file));
    if (target === null) return { status: 'cancelled' };
    return { status: 'saved', path: await this.#save(operation, file, target) };
  }

  /** Returns a new copy of the file in the folder. A version that is there from an earlier call is not fetched again. */
  async copyTo(folder: string, owner: Owner, request: OutputRequest): Promise<string> {
    const operation = this.#operation(owner, request);
    const capability = this.#resolve(owner, request);
    const key = JSON.stringify([folder, capability.resourceId, describe(capability).version]);
    const known = this.#copies.get(key);
    if (known !== undefined && existsSync(known)) return known;
    const { file } = capability;
    await mkdir(folder, { recursive: true });
    const target = path.join(folder, localName(file));
    const copy = await this.#save(operation, file, target, placeUnderFreeName);
    this.#copies.set(key, copy);
    return copy;
  }

  async #save(
    operation: Required<CloudFileOperation>,
    file: StoredFile,
    target: string,
    place?: typeof placeUnderFreeName,
  ): Promise<string> {
    if (file.size > CLOUD_ATTACHMENT_SIZE_LIMIT) throw new CloudTaskError('ARTIFACT_TOO_LARGE');
    const { response, content } = await openOutput(this.#deps.access, operation, file);
    return writeCloudOutput(target, response, content, operation.lease, place);
  }

  /** Returns a small file with its content. Throws `STALE_CONTEXT` unless it is at the version that the page shows. */
  async readResource(
    owner: Owner,
    request: OutputRequest,
    version: string,
    purpose: 'preview' | 'annotation' = 'preview',
  ): Promise<CloudOutput & { bytes: Uint8Array }> {
    const { access } = this.#deps;
    const operation = this.#operation(owner, request);
    const capability = this.#resolve(owner, request);
    const { file } = capability;
    const output = describe(capability);
    if (output.version !== version) throw new CloudTaskError('STALE_CONTEXT');
    if (file.size > (purpose === 'annotation' ? CLOUD_OUTPUT_MAX_BYTES : maxPreviewBytes))
      throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
    const { response, content } = await openOutput(access, operation, file);
    const bytes = await readCloudOutput(response, content);
    assertSameVersion(
      file,
      await access.run(operation, (client) => readStoredFile(client, file.path)),
    );
    return { ...output, bytes };
  }

  /** Returns what a window has to store to open the file again after a restart. */
  captureSidebarFile(
    owner: Owner,
    request: TaskRequest & { resourceId: string },
  ): SidebarFile | undefined {
    this.#deps.assertTask(owner, request);
    const file = this.#remembered.get(keyOf(request, request.resourceId));
    return file && { ...file };
  }

  /** Finds a file that a window had open before a restart, and returns its resource id. */
  async restoreSidebarFile(
    owner: Owner,
    request: TaskRequest,
    { path: file, kind }: SidebarFile,
  ): Promise<string> {
    const operation = this.#operation(owner, request);
    const isInPlace =
      kind === 'artifact' || file.startsWith(`${this.#workspaceRoot(request.taskId)}/`);
    if (!isInPlace || !duxoFilePathSchema.safeParse(file).success)
      throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
    const stored = await this.#deps.access.run(operation, (client) => readStoredFile(client, file));
    if (stored.is_directory) throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
    return this.#remember(request, file, kind);
  }

  /** Returns where the task itself sees the file, or undefined if it does not lie in its working folder. */
  resolveAnnotationOriginalFile(
    owner: Owner,
    request: TaskRequest & { resourceId: string },
  ): string | undefined {
    const file = this.captureSidebarFile(owner, request)?.path;
    const root = `${this.#workspaceRoot(request.taskId)}/`;
    return file?.startsWith(root)
      ? `/workspace/${request.taskId}/work/${file.slice(root.length)}`
      : undefined;
  }

  /** Forgets what a closed window held. */
  release(owner: Owner): void {
    for (const [id, capability] of this.#capabilities)
      if (capability.owner === owner) this.#capabilities.delete(id);
  }

  /** Ends the running operations and forgets everything, because the configuration has changed. */
  reset(): void {
    this.#epoch.abort(new CloudTaskError('STALE_CONTEXT'));
    this.#epoch = new AbortController();
    this.#capabilities.clear();
    this.#remembered.clear();
    this.#copies.clear();
  }

  #operation(owner: Owner, request: TaskRequest): Required<CloudFileOperation> {
    const { scope } = request;
    const assertCurrent = (): void => {
      this.#deps.access.assertScope(scope);
      this.#deps.assertTask(owner, request);
    };
    const lease = new Lease(this.#epoch, { assertCurrent });
    lease.assertCurrent();
    return { scope, lease };
  }

  /** Gives the window the right to act on this version of a file for a while. */
  #offer(owner: Owner, { scope, taskId }: TaskRequest, file: StoredFile): CloudOutput {
    const now = Date.now();
    for (const [id, { expiresAt }] of this.#capabilities) {
      // The oldest come first.
      if (expiresAt + graceMs >= now) break;
      this.#capabilities.delete(id);
    }
    const resourceId = resourceIdOf({ scope, taskId }, file.path);
    const actionCapabilityId = randomUUID();
    const expiresAt = now + listingLifetimeMs;
    const capability = { owner, scope, taskId, resourceId, actionCapabilityId, file, expiresAt };
    this.#capabilities.set(actionCapabilityId, capability);
    return describe(capability);
  }

  #resolve(owner: Owner, request: OutputRequest): Capability {
    const capability = this.#capabilities.get(request.actionCapabilityId);
    const isValid =
      capability?.owner === owner &&
      capability.taskId === request.taskId &&
      capability.resourceId === request.resourceId &&
      sameCloudScope(capability.scope, request.scope) &&
      capability.expiresAt + graceMs >= Date.now();
    if (!isValid) throw new CloudTaskError('STALE_CONTEXT');
    return capability;
  }

  #remember(request: TaskRequest, file: string, kind: OutputKind): string {
    const resourceId = resourceIdOf(request, file);
    const key = keyOf(request, resourceId);
    const [oldest] = this.#remembered.keys();
    if (!this.#remembered.has(key) && this.#remembered.size >= maxRememberedFiles && oldest)
      this.#remembered.delete(oldest);
    this.#remembered.set(key, { path: file, name: path.posix.basename(file), kind });
    return resourceId;
  }

  #workspaceRoot(taskId: string): string {
    const root = `/${this.#deps.access.configuration.agentId}/${taskId}`;
    // An id with a slash would lead into the folder of another task.
    if (taskId.includes('/') || !duxoFilePathSchema.safeParse(root).success)
      throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
    return root;
  }
}

function describe({ resourceId, actionCapabilityId, file }: Capability): CloudOutput {
  return {
    resourceId,
    actionCapabilityId,
    name: path.posix.basename(file.path),
    size: file.size,
    mimeType: file.mime_type,
    modifiedAt: file.modified_at,
    version: sha256Hex(JSON.stringify([file.size, file.modified_at])),
  };
}

/** Returns the name without characters that a file system might refuse. */
function localName(file: StoredFile): string {
  return path.posix.basename(file.path).replaceAll(/[\\/:*?"<>|\p{Cc}]/gu, '_');
}

function resourceIdOf(request: TaskRequest, file: string): string {
  return sha256Hex(keyOf(request, file));
}

function keyOf({ scope, taskId }: TaskRequest, name: string): string {
  return JSON.stringify([scope.runtimeId, scope.generation, taskId, name]);
}
