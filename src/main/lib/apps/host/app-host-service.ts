import path from 'node:path';
import type { ApplicationClients } from '#main/lib/mcp/servers/application-clients.ts';
import type { PageLogLine } from '#main/lib/mcp/servers/pool-client.ts';
import { type TrackingService, trackingService } from '#main/lib/observability/tracking-service.ts';
import { getTaskProcessRoleRegistry } from '#main/lib/system/platform/task-process-roles.ts';
import type { InvocationTarget } from '#platform/app-runtime/protocol.ts';
import { AgentCapabilityError, AppRuntimeError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { AppPresentation } from '#shared/apps/manifest.ts';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { AppViewLocation } from '#shared/embedded-apps/app-view-url.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  APP_SERVICE_ID,
  createInstallationRevision,
  createInstalledOwnerId,
} from '../constants.ts';
import { AppRecords } from '../data/app-records.ts';
import type { AppHostOptions, DebugOptions } from '../runtime/app-host-process.ts';
import type { InvokeOptions } from '../runtime/app-runtime.ts';
import type { RuntimePolicyResolver } from '../runtime/placement/runtime-policy.ts';
import { AppRuntimeHost, type AppLogSink } from '../runtime/runtime-host.ts';
import type { WorkerEvent } from '../runtime/worker-events.ts';
import type { ManagedSkills, SkillSource } from './app-skill-store.ts';
import {
  AppDeskComponentRuntime,
  type CaptureSession,
  type ViewFile,
} from './desk-component-runtime.ts';
import { type InstalledApp, isSameInstallation, readAppToolCatalog } from './installed-app.ts';
import {
  type AppCapability,
  InstalledAppRuntimeSource,
  type RuntimeChange,
} from './runtime-source.ts';
import { AppFileViewers } from './view-file-viewers.ts';

const initializationTimeoutMs = 30_000;
/** An application that nobody has called for this long ends, and starts again with the next call. */
const defaultIdleMs = 5 * 60_000;
const maxRouteIdLength = 256;
/** A worker that ended is replaced within a second, unless the computer is very busy. */
const restartWaitMs = 15_000;
const restartPollMs = 50;

const mainTarget: InvocationTarget = { kind: 'main' };
const serviceTarget: InvocationTarget = { kind: 'service', serviceId: APP_SERVICE_ID };

interface InstalledEntry {
  readonly app: InstalledApp;
  readonly component: AppDeskComponentRuntime;
  readonly activations: Set<Promise<unknown>>;
  /** True while the application is being stopped. It gets no new work then. */
  isQuiesced: boolean;
  /** The number of calls that run now. */
  calls: number;
  idleTimer?: NodeJS.Timeout;
  /** Resolves once the application has ended after it was idle. */
  ending?: Promise<void>;
}

export interface AppWorkerEvent {
  readonly app: InstalledApp | undefined;
  readonly event: WorkerEvent;
}

/** What the agents and sessions of applications take part in. */
export interface AppAgentParticipant {
  /** Drops what waits for the application's agents. */
  revokeQueuedInputs: (appId: string) => void | Promise<void>;
  removeMainAgent: (app: InstalledApp) => void | Promise<void>;
}

export interface AppHostDeps {
  readonly scope: LocalIdentityScope;
  /** Holds a folder of data for each application of the identity. */
  readonly dataDirectory: string;
  readonly clients: Pick<
    ApplicationClients,
    'registerIdentityAppRuntimeClient' | 'unregisterIdentityAppRuntimeClient'
  >;
  readonly hostProcessOptions: AppHostOptions;
  /** Returns the host name of an application in the addresses of its views. */
  readonly viewHost: (app: AppScope) => string;
  readonly capabilities?: ReadonlyMap<string, AppCapability>;
  readonly agents?: AppAgentParticipant;
  readonly captureSession?: CaptureSession;
  readonly tracking?: Pick<TrackingService, 'trackEvent'>;
  /** Returns what the usage events of an application's views have to carry, if it may report any. */
  readonly createTrackingProof?: (app: InstalledApp) => string | undefined;
  /** Returns where the skills lie that the package of an application brings. */
  readonly listManagedSkills?: (app: InstalledApp) => readonly SkillSource[];
  readonly runtimeLogSink?: AppLogSink;
  /** Writes what a page of an application's tools logs. */
  readonly writePageLog?: (app: InstalledApp, line: PageLogLine) => void;
  /** Decides which workers may share a process, and how many may run. */
  readonly runtimePolicy?: RuntimePolicyResolver;
  readonly idleMs?: number;
  /** Throws `PERMISSION_DENIED` if the user has withdrawn what the application needs to run. */
  readonly assertMayRun?: (app: InstalledApp, signal?: AbortSignal) => Promise<void>;
  /** Returns whether a window shows a view of the application, whose Main then runs along with the service. */
  readonly hasOpenViews?: (app: InstalledApp) => boolean;
  readonly log: CategoryLogger;
}

/** Each identity that becomes active gets a host of its own. */
let nextIdentityGeneration = 1;

/** The installed applications of one identity, as the rest of the system reaches them. */
export class AppHostService {
  readonly #deps: AppHostDeps;
  readonly #installed = new Map<string, InstalledEntry>();
  readonly #records = new Map<string, AppRecords>();
  readonly #initializing = new Map<string, { app: InstalledApp; signal?: AbortSignal }>();
  readonly #authorizationRevisions = new Map<string, number>();
  readonly #lifecycle = new KeyedMutex();
  readonly #source: InstalledAppRuntimeSource;
  readonly #workerEvents = new Emitter<AppWorkerEvent>();
  readonly #runtimeChanges = new Emitter<RuntimeChange>();
  readonly #changed = new Emitter();
  /** Names the running Main of each application. */
  readonly #mainInstances = new Map<string, string>();
  #controller: AppRuntimeHost<InstalledApp> | undefined;
  #shutdown: Promise<void> | undefined;
  /** The views and tools that open files. */
  readonly fileViewers = new AppFileViewers({
    listInstalled: () => this.listInstalled(),
    findComponent: (appId) => this.findComponent(appId),
    identityGeneration: nextIdentityGeneration++,
  });

  /** Fires when a worker starts or ends. */
  readonly onWorkerEvent = this.#workerEvents.on;
  /** Fires when the code of an application has started, and when it has ended. */
  readonly onRuntimeChanged = this.#runtimeChanges.on;
  /** Fires when the set of applications changes. */
  readonly onChanged = this.#changed.on;

  constructor(deps: AppHostDeps) {
    this.#deps = deps;
    this.#source = this.#createSource();
  }

  get isAccepting(): boolean {
    return this.#shutdown === undefined;
  }

  /** Returns the applications that can be used now. */
  listInstalled(): InstalledApp[] {
    if (!this.isAccepting) return [];
    return [...this.#installed.values()]
      .filter(({ isQuiesced }) => !isQuiesced)
      .map(({ app }) => app);
  }

  findInstalled(appId: string): InstalledApp | undefined {
    const entry = this.#installed.get(appId);
    return this.isAccepting && entry && !entry.isQuiesced ? entry.app : undefined;
  }

  /** Returns what an application offers to agents and views, while it can be used. */
  findComponent(appId: string): AppDeskComponentRuntime | undefined {
    return this.findInstalled(appId) && this.#installed.get(appId)?.component;
  }

  /** Returns whether exactly this version of the application is installed and can be used. */
  isCurrent(app: Pick<InstalledApp, 'appId' | 'installationId' | 'operationId'>): boolean {
    const current = this.findInstalled(app.appId);
    return current !== undefined && isSameInstallation(current, app);
  }

  /** Returns whether the code of an application runs now. */
  isRunning(appId: string): boolean {
    return this.#controller?.getSnapshot(createInstalledOwnerId(appId)) !== undefined;
  }

  /** Makes an application known and offers its tools. Its code starts with the first call. */
  discoverInstalled(app: InstalledApp, signal?: AbortSignal): Promise<void> {
    return this.#lifecycle.run(app.appId, async () => {
      this.#assertAccepting();
      signal?.throwIfAborted();
      const known = this.#installed.get(app.appId);
      if (known && isSameInstallation(known.app, app) && known.component.isRegistered) {
        known.isQuiesced = false;
        this.#changed.emit();
        return;
      }
      const { scope, clients } = this.#deps;
      const component = await AppDeskComponentRuntime.open(app, {
        scope,
        clients,
        invoke: (...call) => this.#invoke(app, ...call),
        captureSession: this.#deps.captureSession,
        writePageLog: (line) => this.#deps.writePageLog?.(app, line),
        isCurrent: () => this.isCurrent(app),
      });
      this.#assertAccepting();
      signal?.throwIfAborted();
      known?.component.dispose();
      this.#installed.set(app.appId, {
        app,
        component,
        activations: new Set(),
        isQuiesced: false,
        calls: 0,
      });
      if (component.register() === 'lifecycle_suspended') {
        this.#installed.delete(app.appId);
        throw new CodedError('APP_PROJECTION_DEFERRED');
      }
      this.#changed.emit();
    });
  }

  /** Runs the code that an application has for its installation, if any. */
  async initializeInstalled(
    app: InstalledApp,
    request: unknown,
    signal?: AbortSignal,
  ): Promise<void> {
    this.#assertAccepting();
    const { definitionCallbacks } = await readAppToolCatalog(app);
    if (!definitionCallbacks.onInstall) return;
    signal?.throwIfAborted();
    const { appId, installationId, manifest } = app;
    const controller = this.getOrCreateController();
    const ownerId = createInstalledOwnerId(appId);
    const initialization = { app, signal };
    this.#initializing.set(appId, initialization);
    try {
      const targets = [mainTarget];
      await controller.activate({ ownerId, input: app, definitionOnly: true, targets });
      const installed = { appId, installationId, version: manifest.version };
      const input = { kind: 'installed-nuvikwork-app', installed, request };
      const options = { signal, timeoutMs: initializationTimeoutMs };
      await controller.invoke(ownerId, { kind: 'definition' }, 'onInstall', { input }, options);
    } finally {
      if (this.#initializing.get(appId) === initialization) this.#initializing.delete(appId);
      // The application starts again with its tools and views once it is used.
      await controller.deactivate(ownerId, 'installed-app-initialize');
    }
  }

  /** Starts the parts of an application that start with the program. */
  async ensureInstalled(app: InstalledApp): Promise<void> {
    await this.discoverInstalled(app);
    try {
      await this.activateInstalled(app, 'ensure-installed', null);
    } catch (error) {
      if (!hasErrorCode(error, 'PERMISSION_DENIED')) throw error;
      // It starts at its first use after the user has allowed it again.
      this.#deps.log.info('An application may not start', { appId: app.appId });
    }
  }

  /** Starts a part of an application if it does not run. Throws if the application changes meanwhile. */
  async activateInstalled(
    app: InstalledApp,
    reason: string,
    target: InvocationTarget | null = mainTarget,
  ): Promise<void> {
    const entry = this.#requireCurrent(app);
    const ownerId = createInstalledOwnerId(app.appId);
    this.#deps.log.debug('Activating an application', { ownerId, reason });
    const { main, service } = app.manifest.runtime;
    const needsMain = main.activation === 'startup' || this.#deps.hasOpenViews?.(app);
    const targets = [
      ...(target ? [target] : []),
      ...(needsMain ? [mainTarget] : []),
      ...(service?.activation === 'startup' ? [serviceTarget] : []),
    ];
    await this.#whileInUse(entry, async () => {
      this.#requireCurrent(app);
      const activation = this.getOrCreateController().activate({ ownerId, input: app, targets });
      entry.activations.add(activation);
      try {
        await activation;
      } finally {
        entry.activations.delete(activation);
      }
    });
    this.#requireCurrent(app);
  }

  /** Starts an application whose connector is about to be used. */
  async prepareConnectorRuntime(
    { appId, installationId }: Pick<InstalledApp, 'appId' | 'installationId'>,
    signal?: AbortSignal,
    target: InvocationTarget = serviceTarget,
  ): Promise<void> {
    signal?.throwIfAborted();
    const app = this.findInstalled(appId);
    if (app?.installationId !== installationId) {
      throw new AppRuntimeError('TARGET_NOT_FOUND', 'App Connector installation is unavailable');
    }
    try {
      await this.activateInstalled(app, 'connector-use', target);
    } catch (error) {
      if (this.isCurrent(app)) throw error;
    }
    signal?.throwIfAborted();
    if (this.isCurrent(app)) return;
    throw new AppRuntimeError('TARGET_NOT_FOUND', 'App Connector installation changed');
  }

  /** Starts the Main of an application if it does not run. Returns the id of this run of it. */
  async startMain(installation: Pick<InstalledApp, 'appId' | 'installationId'>): Promise<string> {
    const giveUpAt = performance.now() + restartWaitMs;
    for (;;) {
      await this.prepareConnectorRuntime(installation, undefined, mainTarget);
      const instanceId = this.#mainInstances.get(installation.appId);
      if (instanceId !== undefined) return instanceId;
      if (performance.now() > giveUpAt) {
        const message = 'The application is being restarted';
        throw new AppRuntimeError('WORKER_NOT_READY', message, { retryable: true });
      }
      // The worker has ended by itself, and the App Host is replacing it.
      await delay(restartPollMs);
    }
  }

  /** Calls a part of an application, which starts if it does not run. */
  invokeInstalled(
    appId: string,
    target: InvocationTarget,
    operation: string,
    payload: unknown,
    options: InvokeOptions = {},
  ): Promise<unknown> {
    const app = this.findInstalled(appId);
    if (!app) throw unavailable();
    return this.#invoke(app, target, operation, payload, { ...options, isRepeatable: false });
  }

  /** Calls a part of an application. Throws if it does not run. */
  invokeRunning(
    appId: string,
    target: InvocationTarget,
    operation: string,
    payload: unknown,
    options?: InvokeOptions,
  ): Promise<unknown> {
    const ownerId = createInstalledOwnerId(appId);
    const controller = this.getOrCreateController();
    const call = (): Promise<unknown> =>
      controller.invoke(ownerId, target, operation, payload, options);
    const entry = this.#installed.get(appId);
    return entry ? this.#whileInUse(entry, call, options?.signal) : call();
  }

  /** Lets developer tools debug a part of an application, which starts if it does not run, until they close. */
  async debug(app: InstalledApp, target: InvocationTarget, options: DebugOptions): Promise<void> {
    await this.activateInstalled(app, 'debugger', target);
    const ownerId = createInstalledOwnerId(app.appId);
    const controller = this.getOrCreateController();
    await this.#whileInUse(this.#requireCurrent(app), () =>
      controller.debug(ownerId, target, options),
    );
  }

  /** Keeps an application from ending as idle until the work is done. */
  async keepRunning(appId: string, work: () => Promise<void>): Promise<void> {
    const entry = this.#installed.get(appId);
    if (entry) await this.#whileInUse(entry, work);
  }

  /**
   * Runs work of an application, which ends once it has been idle for a while. Except for `onInstall`, whatever starts or
   * calls its code passes through here, so this is where it is refused.
   */
  async #whileInUse<Result>(
    entry: InstalledEntry,
    work: () => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    clearTimeout(entry.idleTimer);
    entry.calls += 1;
    try {
      // Code that is just ending would be cut off in the middle of the work.
      await entry.ending;
      await this.#deps.assertMayRun?.(entry.app, signal);
      return await work();
    } finally {
      entry.calls -= 1;
      if (entry.calls === 0 && mayEndWhenIdle(entry)) {
        clearTimeout(entry.idleTimer);
        const { idleMs = defaultIdleMs } = this.#deps;
        entry.idleTimer = setTimeout(() => this.#endIdle(entry), idleMs).unref();
      }
    }
  }

  #endIdle(entry: InstalledEntry): void {
    const { appId } = entry.app;
    // Another version may have taken its place since.
    if (this.#installed.get(appId) !== entry) return;
    if (entry.isQuiesced || !this.isAccepting || !this.isRunning(appId)) return;
    entry.ending = this.stopInstalled(appId, 'idle').catch((error: unknown) => {
      this.#deps.log.warn('Failed to end an idle application', { appId, error });
    });
  }

  async #invoke(
    app: InstalledApp,
    target: InvocationTarget,
    operation: string,
    payload: unknown,
    { isRepeatable, ...options }: InvokeOptions & { isRepeatable: boolean },
  ): Promise<unknown> {
    const controller = this.getOrCreateController();
    const ownerId = createInstalledOwnerId(app.appId);
    const giveUpAt = performance.now() + restartWaitMs;
    for (;;) {
      this.#requireCurrent(app);
      if (!controller.isStarted(ownerId, target)) {
        await this.activateInstalled(app, 'invocation', target);
      }
      try {
        return await this.#whileInUse(
          this.#requireCurrent(app),
          () => controller.invoke(ownerId, target, operation, payload, options),
          options.signal,
        );
      } catch (error) {
        const canRepeat = wasNotStarted(error) || (isRepeatable && wasInterrupted(error));
        if (!canRepeat || options.signal?.aborted || performance.now() > giveUpAt) throw error;
      }
      await delay(restartPollMs, options.signal);
    }
  }

  /** Admits no new work for the application, and withdraws its tools. */
  async quiesceInstalled(
    appId: string,
    { revokeQueuedInputs }: { revokeQueuedInputs: boolean },
  ): Promise<void> {
    const entry = this.#installed.get(appId);
    if (!entry) return;
    entry.isQuiesced = true;
    this.#changed.emit();
    if (revokeQueuedInputs) await this.#deps.agents?.revokeQueuedInputs(appId);
  }

  /** Ends the code of an application. */
  async stopInstalled(appId: string, reason: string): Promise<void> {
    const { activations } = this.#installed.get(appId) ?? {};
    if (activations) await Promise.allSettled(activations);
    await this.#controller?.deactivate(createInstalledOwnerId(appId), reason);
  }

  /** Changes whenever the user withdraws what an application may do, so that no earlier check holds any longer. */
  getAuthorizationRevision(appId: string): number {
    return this.#authorizationRevisions.get(appId) ?? 0;
  }

  /**
   * Ends everything that an application does for the user, who has withdrawn its access. It starts again with the next
   * call that it may get.
   */
  async revokeInstallationAuthorization(
    appId: string,
    installationId: string,
    operationId: string,
  ): Promise<void> {
    const app = { appId, installationId, operationId };
    if (!this.isCurrent(app)) return;
    this.#authorizationRevisions.set(appId, this.getAuthorizationRevision(appId) + 1);
    await this.#deps.agents?.revokeQueuedInputs(appId);
    if (!this.isCurrent(app)) return;
    await this.stopInstalled(appId, 'open-platform-authorization-revoked');
  }

  /** Removes an application from everything that shows or uses it. */
  forgetInstalled(appId: string): Promise<void> {
    return this.#lifecycle.run(appId, async () => {
      const entry = this.#installed.get(appId);
      if (entry) entry.isQuiesced = true;
      this.fileViewers.forget(appId);
      await this.stopInstalled(appId, 'nkapp-uninstalled');
      clearTimeout(entry?.idleTimer);
      this.#installed.delete(appId);
      this.#records.get(appId)?.close();
      this.#records.delete(appId);
      if (!entry) return;
      entry.component.dispose();
      this.#changed.emit();
      await this.#deps.agents?.removeMainAgent(entry.app);
    });
  }

  /** Takes note that an application was updated while it was not running. Its open files move to the new version. */
  recordStartupUpdate(baseline: InstalledApp, app: InstalledApp): void {
    this.fileViewers.recordStartupUpdate(baseline, app);
  }

  /** Ends all applications for good. */
  shutdownOnce(reason: string): Promise<void> {
    return (this.#shutdown ??= this.#shutDown(reason));
  }

  async #shutDown(reason: string): Promise<void> {
    const failures: unknown[] = [];
    const attempt = async (step: () => unknown): Promise<void> => {
      try {
        await step();
      } catch (error) {
        failures.push(error);
      }
    };
    for (const { component, idleTimer } of [...this.#installed.values()].toReversed()) {
      clearTimeout(idleTimer);
      await attempt(() => component.dispose());
    }
    await attempt(() => this.#controller?.shutdown(reason));
    await attempt(() => this.#source.dispose());
    for (const records of this.#records.values()) await attempt(() => records.close());
    this.#installed.clear();
    this.#records.clear();
    if (failures.length > 0) throw new AggregateError(failures, 'UVT Runtime shutdown failed');
  }

  /**
   * Throws unless users can open the application themselves. `listed` is what the catalog says about an application that
   * is installed but not known here yet.
   */
  assertUserEntry(
    appId: string,
    expectedRevision?: string,
    listed?: {
      presentation?: AppPresentation;
      installationRevision: string;
      hostIntegration?: true;
    },
  ): void {
    this.#assertAccepting();
    const app = this.#installed.get(appId)?.app;
    const presentation = app ? app.manifest.presentation : listed?.presentation;
    const revision = app
      ? createInstallationRevision(app.operationId)
      : listed?.installationRevision;
    const isOpen =
      revision !== undefined &&
      !listed?.hostIntegration &&
      presentation?.hidden !== true &&
      (expectedRevision === undefined || expectedRevision === revision);
    if (isOpen) return;
    const message = 'NKAPP application entry is unavailable';
    throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
  }

  /** Returns the skills that the package of an application brings, also while it is being installed. */
  readonly readManagedSkillSource = async (appId: string): Promise<ManagedSkills | undefined> => {
    const initialization = this.#initializing.get(appId);
    const app = initialization?.app ?? this.findInstalled(appId);
    if (!app?.managedSkills) return undefined;
    const assertCurrent = (): void => {
      this.#assertAccepting();
      if (!initialization) {
        if (this.isCurrent(app)) return;
        throw new AgentCapabilityError('CAPABILITY_REVOKED', 'Managed Skill installation changed');
      }
      const isSame = this.#initializing.get(appId) === initialization;
      if (isSame && !initialization.signal?.aborted) return;
      const message = 'Skill installation initialization changed';
      throw new AgentCapabilityError('INVOCATION_CANCELLED', message);
    };
    assertCurrent();
    return { sources: this.#deps.listManagedSkills?.(app) ?? [], assertCurrent };
  };

  /** Reads a file for a view. Returns undefined if the application cannot serve it now. */
  readonly readViewResource = async ({
    appHost,
    viewId,
    resourcePath,
    installationRevision,
    routeId,
  }: AppViewLocation): Promise<(ViewFile & { trackingIdentityProof?: string }) | undefined> => {
    const findOnly = (): InstalledApp | undefined => {
      const matching = [...this.#installed.values()].filter(
        ({ app }) => this.#deps.viewHost(app) === appHost,
      );
      const [only] = matching;
      return matching.length === 1 && only && !only.isQuiesced && this.isAccepting
        ? only.app
        : undefined;
    };
    const app = findOnly();
    if (!app?.manifest.capabilities.views?.some(({ id }) => id === viewId)) return undefined;
    if (resourcePath === 'index.html') {
      const isCurrent = installationRevision === createInstallationRevision(app.operationId);
      if (!isCurrent || !routeId || routeId.length > maxRouteIdLength) return undefined;
    }
    const component = this.#installed.get(app.appId)?.component;
    const file = await component?.readViewResource(viewId, resourcePath);
    const isUnchanged =
      findOnly() === app && this.#installed.get(app.appId)?.component === component;
    if (!file || !isUnchanged) return undefined;
    if (resourcePath !== 'index.html') return file;
    return { ...file, trackingIdentityProof: this.#deps.createTrackingProof?.(app) };
  };

  getOrCreateController(): AppRuntimeHost<InstalledApp> {
    this.#assertAccepting();
    const { hostProcessOptions, runtimeLogSink, runtimePolicy, log } = this.#deps;
    return (this.#controller ??= new AppRuntimeHost({
      hostProcessOptions,
      runtimeLogSink,
      ...(runtimePolicy && { capacity: runtimePolicy.capacity }),
      logger: log,
      adapter: this.#source,
    }));
  }

  #createSource(): InstalledAppRuntimeSource {
    const { capabilities = [], tracking = trackingService, runtimePolicy, log } = this.#deps;
    return new InstalledAppRuntimeSource({
      findInstalled: (appId) => this.#installed.get(appId)?.app,
      capabilities: new Map<string, AppCapability>([
        [
          'data',
          ({ appId }, operation, payload) => this.#openRecords(appId).handle(operation, payload),
        ],
        ...capabilities,
      ]),
      onRuntimeChanged: (change) => this.#runtimeChanges.emit(change),
      onWorkerEvent: (app, event) => {
        if ('identity' in event && event.identity.role === 'app') {
          const { appId, processInstanceId } = event.identity;
          if (event.type === 'worker.ready') this.#mainInstances.set(appId, processInstanceId);
          if (event.type === 'worker.exit') this.#mainInstances.delete(appId);
        }
        this.#workerEvents.emit({ app, event });
      },
      getSnapshot: (ownerId) => this.#controller?.getSnapshot(ownerId),
      processes: getTaskProcessRoleRegistry(),
      tracking,
      ...(runtimePolicy && { runtimePolicy }),
      log,
    });
  }

  #openRecords(appId: string): AppRecords {
    this.#assertAccepting();
    const known = this.#records.get(appId);
    if (known) return known;
    const records = new AppRecords(path.join(this.#deps.dataDirectory, appId), (key, value) =>
      this.announce(appId, 'runtime.data.changed', { key, value }),
    );
    this.#records.set(appId, records);
    return records;
  }

  /** Tells each part of an application that runs about a change of what it may show or cache. */
  announce(
    appId: string,
    operation: 'runtime.conversation.changed' | 'runtime.data.changed' | 'runtime.settings.changed',
    change: object,
  ): void {
    const ownerId = createInstalledOwnerId(appId);
    for (const target of [mainTarget, serviceTarget]) {
      // A part that starts later reads the new state itself.
      if (!this.#controller?.isStarted(ownerId, target)) continue;
      this.#controller.invoke(ownerId, target, operation, change).catch((error: unknown) => {
        this.#deps.log.debug('Failed to announce a change', { appId, operation, error });
      });
    }
  }

  #requireCurrent(app: InstalledApp): InstalledEntry {
    const entry = this.#installed.get(app.appId);
    if (entry && this.isCurrent(app)) return entry;
    throw unavailable();
  }

  #assertAccepting(): void {
    if (this.isAccepting) return;
    throw new AppRuntimeError('HOST_SHUTTING_DOWN', 'Applications are being stopped');
  }
}

/** An application whose service is an MCP server keeps running, because only the server knows its tools. */
function mayEndWhenIdle({ app, component }: InstalledEntry): boolean {
  const { main, service } = app.manifest.runtime;
  const isIdle = main.retention === 'idle' && (!service || service.retention === 'idle');
  const { tools } = component.description;
  return isIdle && (!service || tools.some(({ owner }) => owner.kind === 'service'));
}

/** Tests for a call that has not reached application code. */
function wasNotStarted(error: unknown): boolean {
  return error instanceof AppRuntimeError && error.code === 'WORKER_NOT_READY' && error.retryable;
}

/** Tests for a call that may have had an effect before its process ended. */
function wasInterrupted(error: unknown): boolean {
  return (
    error instanceof AppRuntimeError &&
    (error.code === 'WORKER_EXITED' || error.code === 'TRANSPORT_CLOSED')
  );
}

function unavailable(): AppRuntimeError {
  return new AppRuntimeError(
    'TARGET_NOT_FOUND',
    'The application is not installed or switched off',
  );
}
