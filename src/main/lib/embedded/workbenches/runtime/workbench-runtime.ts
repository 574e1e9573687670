import { rm, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ApplicationClients } from '#main/lib/mcp/servers/application-clients.ts';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import {
  type WorkbenchOffer,
  workbenchOfferSchema,
} from '#platform/app-runtime/workbench/protocol.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { ExecutionWorkspaceContext } from '#shared/chat-session/workspace-context.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { resolveIdentityWorkbenchPackagePath } from '../packages/paths.ts';
import { createGuestPolicy } from '../packages/security-policy.ts';
import type {
  WorkbenchPackage,
  WorkbenchRegistry,
  WorkbenchRuntimeConfig,
} from '../packages/types.ts';
import { registerOfferedHooks } from './offered-hooks.ts';
import { createPackageClient } from './package-client.ts';
import { PackageProcess, type RuntimeServices } from './package-process.ts';
import { classifyRuntimeError, McpAppRuntimeReadinessError } from './runtime-failures.ts';
import type { RovodizEdkHookRegistry } from './sdk-hooks.ts';
import type { ActiveWorkbench } from './types.ts';
import { watchRebuilds } from './watch-rebuilds.ts';

export interface WorkbenchRuntimeDeps {
  readonly scope: LocalIdentityScope;
  readonly registry: Pick<WorkbenchRegistry, 'init' | 'get' | 'refresh'>;
  readonly clients: Pick<
    ApplicationClients,
    'registerIdentityWorkbenchClient' | 'unregisterIdentityAppRuntimeClient'
  >;
  /** Returns whether a connector of the identity goes by this name. */
  readonly isServerNameTaken: (serverName: string) => boolean;
  readonly hooks: RovodizEdkHookRegistry;
  /** Holds a folder for each package. */
  readonly dataDirectory: string;
  readonly programs: string;
  readonly bubblewrap?: string;
  readonly services: RuntimeServices;
  /** Returns the folders that a conversation works in. */
  readonly readWorkspace: (subChatId: string) => Promise<ExecutionWorkspaceContext | undefined>;
  readonly log: CategoryLogger;
}

const emptyOffer: WorkbenchOffer = {
  tools: [],
  resources: [],
  hooks: [],
  origins: [],
  takesMessages: false,
};

const noOffer = { revision: '', offer: emptyOffer };

/** What a package offered when it was last started. A damaged record only means that it is started again. */
const storedOfferSchema = z
  .object({ revision: z.string(), offer: workbenchOfferSchema })
  .catch(noOffer);

/** Runs the workbench packages of one identity, from its sign-in until it leaves. */
export class IdentityWorkbenchRuntime {
  readonly #deps: WorkbenchRuntimeDeps;
  readonly #active = new Map<string, ActiveWorkbench>();
  readonly #changes = new KeyedMutex();
  /** The processes that are starting or running, so that all of them can be ended at once. */
  readonly #processes = new Set<PackageProcess>();
  /** Stop waiting for new builds of linked packages. */
  readonly #watches = new Map<string, Dispose>();
  /** The tools that the running turn of each conversation has used. */
  readonly #tracked = new Map<string, Set<string>>();
  #isEnded = false;

  constructor(deps: WorkbenchRuntimeDeps) {
    this.#deps = deps;
  }

  find(vadavorId: string): ActiveWorkbench | undefined {
    return this.#active.get(vadavorId);
  }

  /**
   * Offers the tools, pages and hooks of a package. Its code runs only if it has changed since it was last asked what it
   * offers, so that a turn does not wait for it. Throws if the package cannot be used.
   */
  async ensure(vadavorId: string): Promise<ActiveWorkbench> {
    await this.#deps.registry.init();
    return this.#changes.run(vadavorId, async () => {
      this.#assertCurrent();
      const known = this.#active.get(vadavorId);
      const workbench = this.#deps.registry.get(vadavorId);
      if (!workbench?.enabled) {
        if (known) await this.#end(known);
        throw new CodedError('IDENTITY_WORKBENCH_BUNDLE_UNAVAILABLE');
      }
      const revision = await readRevision(workbench);
      if (known?.revision === revision) return known;
      if (known) await this.#end(known);
      await this.#followBuilds(vadavorId, workbench);
      try {
        return await this.#activate(workbench, revision);
      } catch (error) {
        this.#reportFailure(workbench, error);
        throw error;
      }
    });
  }

  /**
   * Starts the code of a new version once, notes what it offers, and offers that to the running turns of the old version.
   * Throws if it cannot be used.
   */
  async activate(config: WorkbenchRuntimeConfig): Promise<void> {
    const { mcp, vadavorId, packageRoot } = config;
    if (mcp) {
      const { serverName, security = createGuestPolicy() } = mcp;
      const target = { id: vadavorId, directory: packageRoot.devPath, bundle: mcp.bundle };
      const process = await this.#createProcess(target, serverName, security);
      try {
        const offer = await process.start();
        const revision = await readRevision({ directory: target.directory, config });
        await this.#offersOf(vadavorId).update(() => ({ revision, offer }));
      } finally {
        await this.#endProcess(process);
      }
    }
    if (this.#deps.registry.get(vadavorId)?.enabled) await this.ensure(vadavorId);
  }

  /** Notes which tools of packages a conversation uses, until `stop` is called. */
  trackCalls(subChatId: string): { toolNames: ReadonlySet<string>; stop: Dispose } {
    const toolNames = new Set<string>();
    this.#tracked.set(subChatId, toolNames);
    return { toolNames, stop: () => void this.#tracked.delete(subChatId) };
  }

  readWorkspace(subChatId: string): Promise<ExecutionWorkspaceContext | undefined> {
    return this.#deps.readWorkspace(subChatId);
  }

  /** Ends a package. With `clearPersistedState`, what it has stored is deleted as well. */
  teardown(
    vadavorId: string,
    { clearPersistedState }: { clearPersistedState: boolean },
  ): Promise<void> {
    return this.#changes.run(vadavorId, async () => {
      const known = this.#active.get(vadavorId);
      if (known) await this.#end(known);
      this.#watches.get(vadavorId)?.();
      this.#watches.delete(vadavorId);
      if (!clearPersistedState) return;
      await rm(this.#directoryOf(vadavorId), { recursive: true, force: true });
    });
  }

  /** Ends everything for good. Throws if a process did not exit. */
  async dispose(): Promise<void> {
    this.#isEnded = true;
    disposeAll(this.#watches.values());
    const active = [...this.#active.values()];
    this.#active.clear();
    for (const workbench of active) this.#withdraw(workbench);
    const ends = await Promise.allSettled([...this.#processes].map((process) => process.close()));
    const failures = ends.flatMap((end) => (end.status === 'rejected' ? [end.reason] : []));
    if (failures.length > 0) throw new AggregateError(failures, 'MCP runtimes shutdown failed');
  }

  /** A task that is running calls what the author of a linked package has just built. */
  async #followBuilds(vadavorId: string, workbench: WorkbenchPackage): Promise<void> {
    if (this.#watches.has(vadavorId)) return;
    const { registry, scope, log } = this.#deps;
    const reload = async (): Promise<void> => {
      await registry.refresh();
      await this.ensure(vadavorId);
    };
    const stop = await watchRebuilds(workbench, () => {
      runWithChatIdentityScope(scope, reload).catch((error: unknown) =>
        log.warn('Failed to reload a linked workbench', { vadavorId, error: errorMessage(error) }),
      );
    });
    this.#watches.set(vadavorId, stop);
    if (this.#isEnded) stop();
  }

  async #activate(workbench: WorkbenchPackage, revision: string): Promise<ActiveWorkbench> {
    const { scope, clients, readWorkspace, hooks, log } = this.#deps;
    const { config, manifest } = workbench;
    if (!config.mcp && !config.staticUi) return this.#offerNothing(workbench, revision);
    const serverName = config.mcp?.serverName ?? `workbench.${manifest.id}`;
    if (this.#deps.isServerNameTaken(serverName)) {
      throw new McpAppRuntimeReadinessError('UPSTREAM_OWNER_CONFLICT', serverName);
    }
    const policy = config.mcp?.security ?? createGuestPolicy();
    const target = config.mcp && {
      id: manifest.id,
      directory: workbench.directory,
      bundle: config.mcp.bundle,
    };
    const process = target && (await this.#createProcess(target, serverName, policy));
    try {
      const offer = process ? await this.#readOffer(manifest.id, revision, process) : emptyOffer;
      this.#assertCurrent();
      const reachesServers =
        policy.network.mode !== 'none' ||
        policy.apiPaths.length > 0 ||
        workbench.allowedOrigins.length > 0;
      const client = createPackageClient({
        scope,
        workbench,
        revision,
        serverName,
        offer,
        process,
        reachesServers,
        readWorkspace,
        onToolCalled: (subChatId, toolName) => this.#tracked.get(subChatId)?.add(toolName),
        isCurrent: () => this.#active.get(manifest.id)?.client === client,
      });
      const active = { workbench, revision, offer, client, process, reachesServers };
      clients.registerIdentityWorkbenchClient(scope, client);
      this.#active.set(manifest.id, active);
      registerOfferedHooks(active, { hooks, find: (id) => this.find(id), log });
      return active;
    } catch (error) {
      if (process) await this.#endProcess(process);
      throw error;
    }
  }

  /** A package may consist of instructions and skills alone. */
  #offerNothing(workbench: WorkbenchPackage, revision: string): ActiveWorkbench {
    const { scope, readWorkspace } = this.#deps;
    const serverName = `workbench.${workbench.manifest.id}`;
    const facts = { workbench, revision, offer: emptyOffer, reachesServers: false };
    const isCurrent = () => false;
    const client = createPackageClient({ ...facts, scope, serverName, readWorkspace, isCurrent });
    const active = { ...facts, client };
    this.#active.set(workbench.manifest.id, active);
    return active;
  }

  async #createProcess(
    { id, directory, bundle }: ProcessTarget,
    serverName: string,
    policy: ReturnType<typeof createGuestPolicy>,
  ): Promise<PackageProcess> {
    const { programs, bubblewrap, services, scope, log } = this.#deps;
    const { devPath, exportName } = bundle;
    const packageRoot = await resolveIdentityWorkbenchPackagePath(directory, '.');
    const realBundle = await resolveIdentityWorkbenchPackagePath(
      directory,
      path.relative(directory, devPath),
    );
    this.#assertCurrent();
    const process = new PackageProcess({
      vadavorId: id,
      serverName,
      packageRoot,
      bundle: realBundle,
      exportName,
      policy,
      dataDirectory: this.#directoryOf(id),
      programs,
      bubblewrap,
      services,
      assertCurrent: () => assertLocalIdentityScope(scope),
      runInIdentity: (work) => runWithChatIdentityScope(scope, work),
      log,
    });
    this.#processes.add(process);
    return process;
  }

  /** Returns what the package offered when it was last started, or starts it. */
  async #readOffer(
    vadavorId: string,
    revision: string,
    process: PackageProcess,
  ): Promise<WorkbenchOffer> {
    const stored = await this.#offersOf(vadavorId).read();
    if (stored.revision === revision) return stored.offer;
    const offer = await process.start();
    this.#assertCurrent();
    await this.#offersOf(vadavorId).update(() => ({ revision, offer }));
    return offer;
  }

  #offersOf(vadavorId: string): JsonStateFile<z.infer<typeof storedOfferSchema>> {
    return new JsonStateFile({
      file: path.join(this.#directoryOf(vadavorId), 'offer.json'),
      schema: storedOfferSchema,
      initial: () => noOffer,
    });
  }

  async #end(active: ActiveWorkbench): Promise<void> {
    this.#active.delete(active.workbench.manifest.id);
    this.#withdraw(active);
    if (active.process) await this.#endProcess(active.process);
  }

  #withdraw({ workbench, client }: ActiveWorkbench): void {
    const { scope, clients, hooks } = this.#deps;
    const { id } = workbench.manifest;
    clients.unregisterIdentityAppRuntimeClient(scope, client);
    hooks.unregisterAll(id);
  }

  async #endProcess(process: PackageProcess): Promise<void> {
    try {
      await process.close();
    } finally {
      this.#processes.delete(process);
    }
  }

  #reportFailure({ manifest: { id }, mcpServerName }: WorkbenchPackage, error: unknown): void {
    if (this.#isEnded) return;
    const facts = { serverName: mcpServerName, vadavorId: id, code: classifyRuntimeError(error) };
    const message = errorMessage(error);
    this.#deps.log.error('MCP App runtime failed to initialize', { ...facts, message });
  }

  #directoryOf(vadavorId: string): string {
    return path.join(this.#deps.dataDirectory, vadavorId);
  }

  #assertCurrent(): void {
    if (this.#isEnded) throw new Error('The workbenches of this identity have ended');
    assertLocalIdentityScope(this.#deps.scope);
  }
}

interface ProcessTarget {
  readonly id: string;
  readonly directory: string;
  readonly bundle: NonNullable<WorkbenchRuntimeConfig['mcp']>['bundle'];
}

/** Authors change their files without a new version. */
async function readRevision({
  directory,
  config,
}: Pick<WorkbenchPackage, 'directory' | 'config'>): Promise<string> {
  const files = [path.join(directory, 'manifest.json'), config.mcp?.bundle.devPath];
  const stamps = await Promise.all(
    files.map(async (file) => {
      const found = file === undefined ? undefined : await stat(file).catch(() => undefined);
      return found ? `${found.size}-${found.mtimeMs}-${found.ino}` : '';
    }),
  );
  return stamps.join(':');
}
