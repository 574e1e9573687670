import { randomUUID } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Lease } from '#main/lib/system/lease.ts';
import type {
  InstallDecision,
  InstallOperation,
  OpenPlatformApp,
} from '#shared/apps/open-platform.ts';
import { errorMessage } from '#shared/errors.ts';
import { OPEN_PLATFORM_DIRECTORY, OPEN_PLATFORM_PROVIDER } from '../constants.ts';
import { captureHostIdentityLease } from '../identity/host-identity.ts';
import type { AppPackageLifecycle } from '../packages/lifecycle/package-lifecycle.ts';
import type { ManagementItem } from '../packages/lifecycle/catalogs.ts';
import type { OriginVerification } from '../packages/signatures/origin-verification.ts';
import type { OperationOwner } from './authorization-workflow.ts';
import { OpenPlatformHttpError } from './http-client.ts';
import {
  type CompatibilityHost,
  decideOpenPlatformInstallation,
  openPlatformInstallationError,
  readOpenPlatformManifest,
} from './install-decision.ts';
import type { OpenPlatformLaunchAdmission } from './launch-admission.ts';
import { OpenPlatformMarketClient, toOpenPlatformTarget } from './market-client.ts';
import type { OpenPlatformSessions } from './sessions.ts';
import { OpenPlatformWebRegistry } from './web-registry.ts';

/** Installs packages for the active identity. */
export interface PackageHost extends CompatibilityHost {
  /** Returns what is installed under the id of a package. */
  readonly findPackage: (manifestAppId: string) => ManagementItem | undefined;
  readonly install: AppPackageLifecycle['install'];
  /** Finds out who has signed a package. */
  readonly verifyOrigin: (archive: string, signal?: AbortSignal) => Promise<OriginVerification>;
}

interface Deps {
  readonly sessions: Pick<OpenPlatformSessions, 'open'>;
  readonly launches: Pick<OpenPlatformLaunchAdmission, 'getAppAuthorizationAdmission'>;
  /** Returns undefined until the applications of the identity can run. */
  readonly readHost: () => PackageHost | undefined;
  readonly areUserAppsEnabled: () => boolean;
  readonly platform?: string;
  readonly arch?: string;
}

/** Everything that one request or installation works with. */
interface RequestContext {
  /** Ends with the account, the identity and the caller. */
  readonly lease: Lease;
  /** Holds everything about the applications of the identity. */
  readonly root: string;
  readonly origin: string;
  readonly client: OpenPlatformMarketClient;
  readonly web: OpenPlatformWebRegistry;
  readonly assertCanInstall: (appId: string, lease: Lease) => Promise<void>;
}

interface Operation {
  readonly ownerId: string;
  readonly context: RequestContext;
  readonly controller: AbortController;
  readonly archive: string;
  snapshot: InstallOperation;
  isDownloaded: boolean;
  /** Resolves when the installation that runs has ended. */
  running?: Promise<void>;
}

const maxOperations = 50;
const log = createCategoryLogger('Apps');

/** Installs applications of the open platform, step by step with the page that has asked for it. */
export class OpenPlatformInstallWorkflow {
  readonly #deps: Deps;
  readonly #operations = new Map<string, Operation>();
  /** The applications that are being installed. */
  readonly #busy = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  capture(owner: OperationOwner): RequestContext {
    const { sessions, launches, areUserAppsEnabled } = this.#deps;
    const { platform = process.platform, arch = process.arch } = this.#deps;
    const assertAdmitted = (): void => {
      if (!areUserAppsEnabled()) throw new OpenPlatformHttpError('apps_disabled');
    };
    assertAdmitted();
    const { root } = captureHostIdentityLease();
    const session = sessions.open();
    const { origin } = session;
    const terms = [owner, { assertCurrent: assertAdmitted }];
    const http = session.http.with(...terms);
    const lease = session.lease.with(...terms);
    const { admission } = launches.getAppAuthorizationAdmission();
    return {
      lease,
      root,
      origin,
      client: new OpenPlatformMarketClient(http, toOpenPlatformTarget(platform, arch)),
      web: new OpenPlatformWebRegistry(root, origin, lease),
      assertCanInstall: (appId, operation) => admission.assertCanInstall(appId, origin, operation),
    };
  }

  /** Describes an application, and what installing it would do. */
  async readDetail(
    appId: string,
    owner: OperationOwner,
  ): Promise<{ detail: OpenPlatformApp; decision: InstallDecision }> {
    const context = this.capture(owner);
    const detail = await context.client.readDetail(appId);
    return { detail, decision: await this.#decide(context, detail) };
  }

  /** Prepares an installation, which `start` begins. `expectedOrigin` is the platform that the user has seen. */
  async prepare(
    { appId, expectedOrigin }: { appId: string; expectedOrigin?: string },
    owner: OperationOwner,
  ): Promise<InstallOperation> {
    const context = this.capture(owner);
    if (expectedOrigin !== undefined && expectedOrigin !== context.origin) {
      throw new OpenPlatformHttpError('environment_unavailable');
    }
    const detail = await context.client.readDetail(appId);
    const decision = await this.#decide(context, detail);
    for (const [id, { snapshot }] of this.#operations) {
      if (this.#operations.size >= maxOperations && !isRunning(snapshot)) this.#end(id);
    }
    const operationId = randomUUID();
    const controller = new AbortController();
    const folder = path.join(context.root, OPEN_PLATFORM_DIRECTORY, 'downloads');
    const snapshot = { operationId, decision, detail, state: 'confirm', warnings: [] } as const;
    this.#operations.set(operationId, {
      ownerId: owner.id,
      context,
      controller,
      archive: path.join(folder, `${operationId}.nkapp`),
      snapshot,
      isDownloaded: false,
    });
    const end = (): void => this.#end(operationId);
    context.lease.signal.addEventListener('abort', end, { signal: controller.signal });
    return snapshot;
  }

  async #decide(
    { web, origin }: RequestContext,
    detail: OpenPlatformApp,
  ): Promise<InstallDecision> {
    const { app, launch } = detail;
    if (launch.mode === 'web') {
      const known = (await web.list()).find(({ appId }) => appId === app.app_id);
      if (!known) return { action: 'install' };
      const isSame = known.url === launch.url && known.name === app.name;
      return isSame ? { action: 'none', reason: 'already_installed' } : { action: 'update' };
    }
    const host = this.#deps.readHost();
    const installed = app.manifest_app_id ? host?.findPackage(app.manifest_app_id) : undefined;
    const options = { origin, canReplace: installed?.canReplace ?? true };
    return decideOpenPlatformInstallation(detail, installed, options, host);
  }

  get(operationId: string, owner: OperationOwner): InstallOperation {
    return this.#require(operationId, owner).snapshot;
  }

  /** Throws unless the owner has prepared this installation for the application. */
  assertOperation(operationId: string, appId: string, owner: OperationOwner): void {
    const { detail } = this.#require(operationId, owner).snapshot;
    if (detail.app.app_id !== appId) throw new OpenPlatformHttpError('invalid_request');
  }

  /** Begins the installation, or continues it once the user has confirmed the package. */
  start(
    operationId: string,
    owner: OperationOwner,
    confirmReplacement = false,
    confirmManifest = false,
  ): InstallOperation {
    const operation = this.#require(operationId, owner);
    const { state, decision, detail } = operation.snapshot;
    if (state !== 'confirm' && state !== 'manifest_confirmation') return operation.snapshot;
    if (confirmManifest && state === 'confirm') throw new OpenPlatformHttpError('invalid_request');
    if (!confirmManifest && state === 'manifest_confirmation') return operation.snapshot;
    const { action, reason } = decision;
    if (action === 'none' || action === 'blocked') {
      throw new OpenPlatformHttpError(reason ?? 'invalid_request');
    }
    if (action === 'replace' && !confirmReplacement) {
      throw new OpenPlatformHttpError('replacement_confirmation_required');
    }
    const { manifest_app_id: manifestId, app_id: appId } = detail.app;
    const key = manifestId ?? `${operation.context.origin}:${appId}`;
    if (this.#busy.has(key)) throw new OpenPlatformHttpError('app_busy');
    this.#busy.add(key);
    const { error: _error, manifest, ...snapshot } = operation.snapshot;
    operation.snapshot = { ...snapshot, state: 'downloading' };
    operation.running = this.#run(operation, confirmManifest ? manifest : undefined).finally(() =>
      this.#busy.delete(key),
    );
    return operation.snapshot;
  }

  /** Gives up an installation. Returns false if that came too late, and the application is installed. */
  async cancel(operationId: string, owner: OperationOwner): Promise<boolean> {
    const operation = this.#require(operationId, owner);
    this.#end(operationId);
    await operation.running;
    return operation.snapshot.state !== 'succeeded';
  }

  /** Never fails. The snapshot says how the installation has ended. */
  async #run(
    operation: Operation,
    confirmed: Readonly<Record<string, unknown>> | undefined,
  ): Promise<void> {
    try {
      const warnings = await this.#install(operation, confirmed);
      operation.snapshot = { ...operation.snapshot, state: 'succeeded', warnings };
    } catch (error) {
      const { snapshot, controller } = operation;
      if (snapshot.manifest && !controller.signal.aborted) {
        operation.snapshot = { ...snapshot, state: 'manifest_confirmation' };
        return;
      }
      const code = openPlatformInstallationError(error);
      log.warn('Failed to install an application of the open platform', {
        code,
        error: errorMessage(error),
      });
      operation.snapshot = { ...operation.snapshot, state: 'failed', error: code };
    }
    await rm(operation.archive, { force: true }).catch(() => {});
  }

  async #install(
    operation: Operation,
    confirmed: Readonly<Record<string, unknown>> | undefined,
  ): Promise<readonly string[]> {
    const { context, controller, archive, snapshot } = operation;
    const lease = context.lease.with(controller);
    const { signal, assertCurrent } = lease;
    const { detail } = snapshot;
    const { app_id: appId, manifest_app_id: manifestId = '' } = detail.app;
    await context.assertCanInstall(appId, lease);
    if (detail.launch.mode === 'web') {
      await context.web.register(detail);
      return [];
    }
    if (!operation.isDownloaded) {
      await this.#removeLeftovers(path.dirname(archive));
      await context.client.download(detail, archive, signal);
      operation.isDownloaded = true;
    }
    const host = this.#deps.readHost();
    if (!host) throw new OpenPlatformHttpError('host_not_ready');
    const originVerification = await lease.wait(host.verifyOrigin(archive, signal));
    const previous = host.findPackage(manifestId);
    const decision = await this.#decide(context, detail);
    if (decision.action !== snapshot.decision.action) {
      throw new OpenPlatformHttpError('installation_changed');
    }
    operation.snapshot = { ...operation.snapshot, state: 'installing' };
    const expected = readOpenPlatformManifest(detail);
    const { warnings } = await host.install(archive, {
      conflictStrategy: previous ? 'replace' : 'abort',
      expectedArchiveSha256: detail.launch.package_sha256,
      ...(previous && { expectedInstallation: previous }),
      originVerification,
      installationSource: { provider: OPEN_PLATFORM_PROVIDER, appId, origin: context.origin },
      beforeCommit({ inspection: { manifest, rawManifest, toolPageServers } }) {
        if (manifest.id !== manifestId) throw new OpenPlatformHttpError('identity_mismatch');
        // The user has read what the platform says about the package, and trusts nobody but the platform's makers.
        const isKnown =
          originVerification.origin === 'official' && isDeepStrictEqual(rawManifest, expected);
        if (isKnown || isDeepStrictEqual(rawManifest, confirmed)) return;
        operation.snapshot = { ...operation.snapshot, manifest: rawManifest, toolPageServers };
        throw new OpenPlatformHttpError('confirmation_required');
      },
      assertCurrent,
      signal,
    });
    return warnings;
  }

  /** Deletes the packages that a crash has left. */
  async #removeLeftovers(folder: string): Promise<void> {
    const names = await readdir(folder).catch(() => []);
    const leftovers = names.filter((name) => !this.#operations.has(path.parse(name).name));
    await Promise.all(leftovers.map((name) => rm(path.join(folder, name), { force: true })));
  }

  #require(operationId: string, owner: OperationOwner): Operation {
    const operation = this.#operations.get(operationId);
    if (operation?.ownerId !== owner.id) throw new OpenPlatformHttpError('operation_expired');
    operation.context.lease.with(owner).assertCurrent();
    return operation;
  }

  /** Ends an operation whose account or page is gone. */
  #end(operationId: string): void {
    const operation = this.#operations.get(operationId);
    if (!operation) return;
    this.#operations.delete(operationId);
    operation.controller.abort();
    if (!isRunning(operation.snapshot)) {
      // Nobody can confirm it any more. An installation that runs removes its own file.
      void rm(operation.archive, { force: true }).catch(() => {});
    }
  }
}

function isRunning({ state }: InstallOperation): boolean {
  return state === 'downloading' || state === 'installing';
}
