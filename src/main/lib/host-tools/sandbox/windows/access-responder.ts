import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import {
  type AccessDecision,
  type AccessRequest,
  allowDecision,
  denyDecision,
  isReading,
} from '../access/access-request.ts';
import { canonicalizeRuntimePath } from '../access/runtime-paths.ts';
import type { SandboxRequest } from '../../shell/sandbox-backend.ts';
import { getPathAccess } from '../../shell/sandbox-policy.ts';
import type { ExecutionPolicy } from './execution-policy.ts';
import { isSamePath, isWithin, pathKey } from './files.ts';
import {
  type ImageContext,
  type ProcessImage,
  resolveVzxApprovedProcessImage,
  resolveVzxHostPathCommandFileRead,
  resolveVzxHostPathDependencyRead,
  resolveVzxHostPathProcessImage,
  resolveVzxProcessImage,
} from './images/process-images.ts';
import {
  resolveVzxToolchainStateAccess,
  resolveVzxToolchainStateDirectoryPreparation,
} from './images/toolchain-state.ts';
import { isVzxUnsafeAuthorizationPath } from './path-rules.ts';
import type { HookRequest } from './runner/frames.ts';
import {
  collectRestrictedMetadataDirectories,
  getVzxWindowsRuntimeResolution,
  isVzxExecutionMetadataAccessEligible,
  type RuntimeResolution,
  scopeVzxWindowsRuntimeReadRequest,
} from './runtime-access.ts';

export type Decision = AccessDecision & {
  resolution?: RuntimeResolution;
  image?: Partial<ProcessImage>;
};

interface Deps {
  execution: Pick<SandboxRequest, 'subChatId' | 'executionId' | 'cwd' | 'policy'>;
  policy: ExecutionPolicy;
  context: ImageContext;
  /** Asks the access broker. */
  requestAccess: (request: AccessRequest) => Promise<AccessDecision>;
}

/** Answers the requests of one execution's hooks. What no rule settles goes to the access broker. */
export class AccessResponder {
  /** Holds the ids of the requests that went to the broker. */
  readonly requestedIds = new Set<string>();
  readonly #deps: Deps;
  readonly #images: ProcessImage[] = [];
  readonly #metadataDirectories: Map<string, string>;

  constructor(deps: Deps) {
    const { policy, execution } = deps;
    this.#deps = deps;
    const roots = [...policy.readwritePaths, ...policy.readonlyPaths];
    this.#metadataDirectories = collectRestrictedMetadataDirectories(
      roots,
      policy,
      execution.policy.homeDirectory,
    );
  }

  /** Returns what a program needs in order to start, if it may do so without approval. */
  admitImage(file: string): ProcessImage | undefined {
    const {
      context,
      execution: { policy },
    } = this.#deps;
    const image =
      resolveVzxProcessImage(file, context) ?? resolveVzxHostPathProcessImage(file, context);
    const opened = [...(image?.readRoots ?? []), ...(image?.dependencyDirectories ?? [])];
    if (!image || opened.some((root) => isVzxUnsafeAuthorizationPath(root, policy.homeDirectory)))
      return undefined;
    this.#images.push(image);
    return image;
  }

  async answerProcessStart(requestId: string, file: string): Promise<Decision> {
    const request = this.#toRequest({
      requestId,
      path: path.dirname(file),
      operation: 'read',
      objectType: 'directory',
    });
    const image = this.admitImage(file);
    if (image) return { ...allowDecision(request, 'policy'), image };
    const decision = await this.#ask(request);
    if (decision.decision === 'deny') return decision;
    const approved = resolveVzxApprovedProcessImage(file, decision.path, this.#deps.context);
    if (!approved)
      return denyDecision(request, 'The program is not in the approved folder.', 'policy');
    return {
      ...decision,
      image: { imagePath: approved.imagePath, readRoots: [approved.readRoot] },
    };
  }

  async answerFileAccess(reported: HookRequest): Promise<Decision> {
    const { context } = this.#deps;
    const request = this.#toRequest(reported);
    const allowed = allowDecision(request, 'policy');
    const hook = { ...reported, path: request.path };
    const resolution = request.path ? getVzxWindowsRuntimeResolution(hook) : null;
    if (resolution === 'not_found')
      return { ...denyDecision(request, 'Not found', 'policy'), resolution };
    const isState =
      resolveVzxToolchainStateAccess(reported, context) ??
      resolveVzxToolchainStateDirectoryPreparation(reported, context);
    const decision = isState || this.#isRoutineRead(hook) ? allowed : await this.#ask(request);
    if (decision.decision === 'deny' || !resolution) return decision;
    await this.#create(request.path, resolution);
    return { ...decision, resolution };
  }

  #isRoutineRead(request: HookRequest): boolean {
    const { context } = this.#deps;
    const { path: file, operation } = request;
    if (!file || !isReading(operation) || isWithin(context.deniedPaths, file)) return false;
    const dependencyDirectories = this.#images.flatMap(
      (image) => image.dependencyDirectories ?? [],
    );
    return (
      (isVzxExecutionMetadataAccessEligible(request) &&
        this.#metadataDirectories.has(pathKey(file))) ||
      this.#images.some((image) => isWithin(image.readRoots, file)) ||
      resolveVzxHostPathCommandFileRead(file, context) !== undefined ||
      resolveVzxHostPathDependencyRead(file, dependencyDirectories, context) !== undefined
    );
  }

  async #ask(request: AccessRequest): Promise<AccessDecision> {
    const {
      execution: { cwd, policy },
      requestAccess,
    } = this.#deps;
    if (!request.path || request.targetPath === '')
      return denyDecision(request, 'Device and network paths are closed.', 'policy');
    const scoped = scopeVzxWindowsRuntimeReadRequest(request, cwd, policy);
    const isSensitive = getPathAccess(policy, scoped.path) === 'sensitive';
    const flag = isReading(scoped.operation) ? 'sensitiveRead' : 'sensitiveWrite';
    const decision = await requestAccess({ ...scoped, [flag]: isSensitive });
    if (decision.authorizationSource !== 'policy') this.requestedIds.add(request.requestId);
    return decision;
  }

  /** The command kept running while the user decided, and may have put a link on the way. */
  async #create(file: string, resolution: RuntimeResolution): Promise<void> {
    if (!isSamePath(this.#canonicalize(file), file))
      throw new Error(`${file} changed while it was approved`);
    await (resolution === 'host_create_directory'
      ? mkdir(file)
      : writeFile(file, '', { flag: 'wx' }));
  }

  #toRequest(
    hook: Pick<
      HookRequest,
      'requestId' | 'path' | 'normalizedPath' | 'targetPath' | 'operation' | 'objectType'
    >,
  ): AccessRequest {
    const { subChatId: sessionId, executionId } = this.#deps.execution;
    const { requestId, operation, objectType } = hook;
    const targetPath = hook.targetPath ? this.#canonicalize(hook.targetPath) : undefined;
    return {
      requestId,
      sessionId,
      executionId,
      operation,
      objectType,
      targetPath,
      path: this.#canonicalize(hook.normalizedPath || hook.path),
    };
  }

  /** Returns an empty text for a device or network path. */
  #canonicalize(file: string): string {
    return canonicalizeRuntimePath(file, this.#deps.execution.cwd) ?? '';
  }
}
