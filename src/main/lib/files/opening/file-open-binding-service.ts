import { randomUUID } from 'node:crypto';
import type { BigIntStats } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import mimeTypes from 'mime-types';
import {
  assertSourceCurrent,
  FileOpenResourceError,
  fileOpenScopeSchema,
  fileOpenSourceSchema,
  type ChatSource,
  type FileOpenScope,
  type FileOpenSource,
} from './file-open-source.ts';

interface OpenRequest {
  filePath: string;
  source: FileOpenSource;
  scope: FileOpenScope;
}

/** Its owner aborts the controller when the viewer goes. */
type AuthorizationRecord = OpenRequest & { controller: AbortController };

interface FileIdentity {
  realPath: string;
  dev: string;
  ino: string;
}

export interface FileResourceMetadata {
  readonly name: string;
  readonly mimeType: string;
  readonly sizeBytes: number;
}

interface PublicBinding extends FileResourceMetadata {
  resourceUri: string;
}

interface ResourceBinding extends FileIdentity {
  binding: PublicBinding;
  record: AuthorizationRecord;
  assertCurrent: () => Promise<void>;
}

type AssertScope = () => void | Promise<void>;
type Caller = Pick<FileOpenScope, 'appId' | 'installationId' | 'windowId'>;
type BindingRequest = Pick<FileOpenScope, 'operationId'>;

interface Deps {
  /** Returns the real path by the rule of the conversation's execution environment. Throws if it refuses. */
  authorizeChatFile: (source: ChatSource, filePath: string) => Promise<string>;
}

/** Authorises a local file for an application's viewer, and pins which file that is. */
export class FileOpenBindingService {
  readonly #deps: Deps;
  readonly #bindings = new Map<string, ResourceBinding>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  createAuthorizationRecord({ filePath, ...request }: OpenRequest): AuthorizationRecord {
    const source = fileOpenSourceSchema.safeParse(request.source).data;
    const scope = fileOpenScopeSchema.safeParse(request.scope).data;
    const isOtherFile = source && 'kind' in source && source.filePath !== filePath;
    if (!source || !scope || isOtherFile || !path.isAbsolute(filePath)) {
      throw new FileOpenResourceError(
        'SOURCE_INVALID',
        'File opening requires a trusted source and scope',
      );
    }
    return { filePath, source, scope, controller: new AbortController() };
  }

  async inspectMetadata(record: AuthorizationRecord, assertScope: AssertScope) {
    await guard(record, assertScope);
    const realPath = await this.#authorizeFile(record);
    await guard(record, assertScope);
    const stats = await stat(realPath, { bigint: true });
    if (!stats.isFile()) {
      throw new FileOpenResourceError(
        'NOT_SUPPORTED',
        'Only regular files can be opened as resources',
      );
    }
    if (stats.size > Number.MAX_SAFE_INTEGER) {
      throw new FileOpenResourceError('NOT_SUPPORTED', 'File size cannot be represented safely');
    }
    await guard(record, assertScope);
    const name = path.basename(record.filePath);
    return Object.freeze({
      metadata: Object.freeze({
        name,
        mimeType: fileOpenResourceMimeType(name),
        sizeBytes: Number(stats.size),
      }),
      identity: Object.freeze({ realPath, ...fileDeviceIdentity(stats) }),
    });
  }

  /** Returns a binding that names the file to the viewer without revealing its path. */
  async bind(record: AuthorizationRecord, assertScope: AssertScope): Promise<PublicBinding> {
    const { metadata, identity } = await this.inspectMetadata(record, assertScope);
    const binding = { resourceUri: `nuvikwork-resource:${randomUUID()}`, ...metadata };
    const assertCurrent = () => guard(record, assertScope);
    this.#bindings.set(binding.resourceUri, { ...identity, binding, record, assertCurrent });
    record.controller.signal.addEventListener('abort', () => this.release(binding.resourceUri));
    return binding;
  }

  /** Checks before each read that the binding still leads to the same file, and releases it otherwise. */
  async validate(
    { resourceUri }: Pick<PublicBinding, 'resourceUri'>,
    caller: Caller,
    request: BindingRequest,
  ): Promise<FileIdentity> {
    const bound = this.#find(resourceUri, caller, request);
    try {
      await bound.assertCurrent();
      const realPath = await this.#authorizeFile(bound.record);
      const stats = await stat(realPath, { bigint: true });
      const { dev, ino } = fileDeviceIdentity(stats);
      if (
        !stats.isFile() ||
        realPath !== bound.realPath ||
        dev !== bound.dev ||
        ino !== bound.ino
      ) {
        throw new FileOpenResourceError('FILE_CHANGED', 'File resource identity changed');
      }
      await bound.assertCurrent();
      this.#find(resourceUri, caller, request);
      return { realPath, dev, ino };
    } catch (error) {
      this.release(resourceUri);
      throw error;
    }
  }

  release(resourceUri: string): void {
    this.#bindings.delete(resourceUri);
  }

  #authorizeFile({ source, filePath }: AuthorizationRecord): Promise<string> {
    return 'kind' in source ? source.authorize() : this.#deps.authorizeChatFile(source, filePath);
  }

  #find(resourceUri: string, caller: Caller, { operationId }: BindingRequest): ResourceBinding {
    const bound = this.#bindings.get(resourceUri);
    const isOwner =
      bound?.record.scope.operationId === operationId &&
      (['appId', 'installationId', 'windowId'] as const).every(
        (key) => bound.record.scope[key] === caller[key],
      );
    if (!isOwner) throw new FileOpenResourceError('INVALID_BINDING', 'File resource is not bound');
    return bound;
  }
}

async function guard({ controller, source }: AuthorizationRecord, assertScope: AssertScope) {
  controller.signal.throwIfAborted();
  await assertScope();
  assertSourceCurrent(source);
  controller.signal.throwIfAborted();
}

function fileOpenResourceMimeType(name: string): string {
  return mimeTypes.lookup(name) || 'application/octet-stream';
}

function fileDeviceIdentity({ dev, ino }: BigIntStats) {
  return { dev: String(dev), ino: String(ino) };
}
