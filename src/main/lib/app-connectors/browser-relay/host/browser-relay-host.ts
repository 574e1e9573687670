import type { CallToolResult } from '@modelcontextprotocol/client';
import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import {
  getChatIdentityScope,
  requireChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { ConnectorLifecycle } from '#main/lib/mcp/lifecycle/connector-lifecycle.ts';
import {
  type BrowserConnectorStatus,
  browserConnectorLifecycleId,
  type BrowserTab,
  getDefaultRelayStatus,
  type RelayStatus,
} from '#shared/app-connectors/browser-relay.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  BROWSER_RELAY_CONTROL_METHODS as methods,
  BrowserRelayCaptureTabContextResultSchema,
  BrowserRelayTabsResultSchema,
  type BrowserTabContext,
  type BrowserTabHandoffResult,
  type BrowserTabsResult,
  CAPTURE_CONTROL_TIMEOUT_MS,
  LIST_TABS_CONTROL_TIMEOUT_MS,
} from '../runtime/control-protocol.ts';
import { describeActionTool } from '../runtime/tool-names.ts';
import { getToolSourceSignature, TOOL_SOURCE_UNAVAILABLE } from '../runtime/tool-source.ts';
import { hashRelayLogId } from '../server/browser-client.ts';
import type { BrowserAgent } from './browser-agent.ts';
import { restoreBrowserTabCaptureError } from './capture-error.ts';
import type { BrowserPoolEntry, CallBrowserTool } from './pool-entry.ts';
import { PoolProjection } from './pool-projection.ts';
import type { RelayFiles } from './relay-files.ts';
import type { RelayWorker, RuntimeLink } from './relay-worker.ts';
import { RelaySupervisor } from './relay-supervisor.ts';
import { logRelayToggleFailure } from './toggle-failure.ts';

export interface BrowserRelayHostDeps {
  /** Returns the system's browser agent, if it has one. */
  getAgent: () => BrowserAgent | undefined;
  /** Starts a relay runtime, or one that offers the tools of the system's browser agent. */
  createLink: (nativePipePath: string, agent: BrowserAgent | undefined) => Promise<RuntimeLink>;
  entry: BrowserPoolEntry;
  files: RelayFiles;
  lifecycle: Pick<
    ConnectorLifecycle,
    | 'getConnectorLifecycleRecord'
    | 'initializeConnectorLifecycleRecord'
    | 'markConnectorInstalled'
    | 'markConnectorReadyIfInstalled'
    | 'markConnectorUninstalled'
  >;
  /** Puts the extension and the native host where the browser finds them. */
  deploy: (reason: 'startup' | 'connector_provider') => Promise<void>;
  buildAppInfo: () => object;
  /** Wraps each call of an agent's tool, to hold it to the tabs that the user has selected. */
  guardCall: (call: CallBrowserTool) => CallBrowserTool;
  openTabInTask: (tab: BrowserTab) => Promise<BrowserTabHandoffResult>;
  registerShutdown: (dispose: () => Promise<void>) => void;
  log: CategoryLogger;
}

/** A runtime that crashes twice within this time is left alone until it is needed. */
const crashIntervalMs = 60_000;

/** Runs the browser connector for the signed-in identity. Call it within the identity's scope. */
export class BrowserRelayHost {
  readonly #deps: BrowserRelayHostDeps;
  readonly #changed = new Emitter();
  /** Switching on and off happens in order, so that the last one counts. */
  readonly #switching = new KeyedMutex();
  readonly #projection: PoolProjection;
  readonly #supervisor: RelaySupervisor;
  #lastCrashAt = -Infinity;

  readonly onChanged = this.#changed.on;

  constructor(deps: BrowserRelayHostDeps) {
    const { entry, guardCall, log } = deps;
    this.#deps = deps;
    this.#projection = new PoolProjection({
      entry,
      guardCall,
      findToolSource: () => this.#findToolSource(),
      log,
    });
    this.#supervisor = new RelaySupervisor({
      ...deps,
      createLink: (path) => deps.createLink(path, this.isAgentMode() ? this.agent : undefined),
      projection: this.#projection,
      openTabInTask: (tab) => this.#handOff(tab),
      onChanged: () => this.#changed.emit(),
      onLost: () => this.#recover(),
    });
  }

  get agent(): BrowserAgent | undefined {
    return this.#deps.getAgent();
  }

  isAgentMode(): boolean {
    return this.agent?.isBrowserAgentConnectorMode() === true;
  }

  async getExtensionRelayStatus(): Promise<BrowserConnectorStatus> {
    const { lifecycle, entry } = this.#deps;
    const { agent } = this;
    if (agent?.isBrowserAgentConnectorMode()) {
      const { enabled, authorized } = await agent.getBrowserAgentConnectorState();
      const id = agent.getBrowserAgentLifecycleId();
      const { installed } = lifecycle.getConnectorLifecycleRecord(id);
      return {
        ...getDefaultRelayStatus(),
        mode: 'agent',
        authorized,
        enabled: enabled && authorized && installed,
        installed,
        ready: authorized && installed,
      };
    }
    const scope = getChatIdentityScope();
    const enabled = scope !== undefined && entry.isEnabled(scope);
    const id = browserConnectorLifecycleId;
    lifecycle.initializeConnectorLifecycleRecord(id, { installed: enabled, ready: enabled });
    const { status, startFailure, isBrowserRelayStopping } = this.#supervisor;
    if (status.v2ExtensionConnected && !isBrowserRelayStopping) {
      lifecycle.markConnectorReadyIfInstalled(id);
    }
    return {
      ...status,
      ...lifecycle.getConnectorLifecycleRecord(id),
      mode: 'relay',
      enabled,
      ...(enabled && startFailure !== undefined && { startFailure }),
    };
  }

  /** Switches the connector on: installs the extension's files, starts the relay and offers its tools. */
  enableExtensionRelay(): Promise<void> {
    return this.#switch('enable', async (scope, enter) => {
      const { deploy, entry, lifecycle } = this.#deps;
      entry.assertAllowed();
      enter('deploy');
      await deploy('connector_provider');
      enter('start');
      await this.#activate(scope);
      enter('persist');
      entry.setEnabled(scope, true);
      lifecycle.markConnectorInstalled(browserConnectorLifecycleId);
    });
  }

  disableExtensionRelay(): Promise<void> {
    return this.#switch('disable', async (scope, enter) => {
      enter('persist');
      this.#deps.entry.setEnabled(scope, false);
      enter('stop');
      await this.#deactivate();
    });
  }

  async uninstallExtensionRelayConnector(): Promise<void> {
    const scope = requireChatIdentityScope();
    await this.disableExtensionRelay();
    this.#assertCurrent(scope);
    this.#deps.entry.forget(scope);
    this.#deps.lifecycle.markConnectorUninstalled(browserConnectorLifecycleId);
    this.#changed.emit();
  }

  /** Brings the connector back for an identity that has it switched on. For others, nothing starts. */
  async activateForIdentity(): Promise<void> {
    const { entry, deploy, log } = this.#deps;
    const scope = requireChatIdentityScope();
    if (this.isAgentMode()) {
      this.#projection.scope = scope;
      this.refreshBrowserConnectorTools();
      return;
    }
    if (!entry.isEnabled(scope)) return;
    entry.assertAllowed();
    await deploy('startup').catch((error: unknown) =>
      // The copy that the browser has loaded still works.
      log.warn('Failed to update the browser extension', { error: errorMessage(error) }),
    );
    this.#assertCurrent(scope);
    await this.#switching.run('switch', () => this.#activate(scope));
  }

  /** Takes the browser away from the identity that leaves. */
  deactivateForIdentity(): Promise<void> {
    return this.#switching.run('switch', () => this.#deactivate());
  }

  /** Starts or stops the connector after the account's policy has changed. */
  async reconcileAccess(): Promise<void> {
    if (this.isAgentMode() || !this.#deps.entry.isEnabled(requireChatIdentityScope())) return;
    if (!this.#deps.entry.isAllowed()) await this.deactivateForIdentity();
    else if (!this.#supervisor.worker) await this.activateForIdentity();
  }

  /** Offers the tools of the system's browser agent, or takes them away, after the user has switched it. */
  refreshBrowserConnectorTools(): void {
    this.#projection.schedulePoolSync('browser_agent_changed');
    this.#changed.emit();
  }

  /** Returns false if the browser is not connected. */
  async setActiveBrowserClient(clientId: string): Promise<boolean> {
    try {
      const scope = requireChatIdentityScope();
      const { worker } = this.#supervisor;
      if (!worker) return false;
      const method = methods.SET_ACTIVE_BROWSER_CLIENT;
      const status = await this.#supervisor.request(worker, method, { clientId });
      this.#assertCurrent(scope);
      this.#supervisor.assertBrowserRelayAvailable();
      this.#supervisor.updateCachedStatus(worker, status);
      return true;
    } catch (error) {
      const fields = { clientIdHash: hashRelayLogId(clientId), error: errorMessage(error) };
      this.#deps.log.warn('Failed to set active browser client', fields);
      return false;
    }
  }

  listBrowserTabs(parameters: Record<string, unknown> = {}): Promise<BrowserTabsResult> {
    return this.#inScope((worker) =>
      worker.client.request(
        { method: methods.LIST_TABS, params: { ...parameters } },
        BrowserRelayTabsResultSchema,
        { timeout: LIST_TABS_CONTROL_TIMEOUT_MS },
      ),
    );
  }

  /** Says what a tool would do in the browser. */
  describeAction(input: Record<string, unknown>, signal: AbortSignal): Promise<CallToolResult> {
    const request = { name: describeActionTool, arguments: input };
    return this.#inScope((worker) => worker.client.callTool(request, { signal, timeout: 5000 }));
  }

  /** Reads a tab. Throws a `BrowserTabCaptureError` if the user has to do something first. */
  async captureBrowserTabContext(parameters: Record<string, unknown>): Promise<BrowserTabContext> {
    const scope = requireChatIdentityScope();
    try {
      return await this.#inScope((worker) =>
        worker.client.request(
          { method: methods.CAPTURE_TAB_CONTEXT, params: { ...parameters } },
          BrowserRelayCaptureTabContextResultSchema,
          { timeout: CAPTURE_CONTROL_TIMEOUT_MS },
        ),
      );
    } catch (error) {
      this.#assertCurrent(scope);
      throw restoreBrowserTabCaptureError(error);
    }
  }

  /** Reads the status anew, and starts a relay that has given up after repeated crashes. */
  async refreshExtensionRelay(): Promise<RelayStatus> {
    const scope = requireChatIdentityScope();
    this.#deps.entry.assertAllowed();
    if (!this.#supervisor.worker && this.#deps.entry.isEnabled(scope)) {
      await this.#switching.run('switch', () => this.#activate(scope));
    }
    const status = await this.#inScope(async (worker) => {
      const fresh = await this.#supervisor.request(worker, methods.REFRESH, { source: 'host' });
      this.#supervisor.assertBrowserRelayAvailable();
      this.#supervisor.updateCachedStatus(worker, fresh);
      return fresh;
    });
    return { ...status, enabled: this.#deps.entry.isEnabled(scope) };
  }

  async #switch(
    operation: 'enable' | 'disable',
    run: (scope: LocalIdentityScope, enter: (stage: string) => void) => Promise<void>,
  ): Promise<void> {
    const scope = requireChatIdentityScope();
    let stage = 'check';
    try {
      await this.#switching.run('switch', async () => {
        this.#assertCurrent(scope);
        await run(scope, (next) => {
          this.#assertCurrent(scope);
          stage = next;
        });
      });
    } catch (error) {
      logRelayToggleFailure(this.#deps.log, operation, stage, error);
      throw error;
    } finally {
      this.#changed.emit();
    }
  }

  async #activate(scope: LocalIdentityScope): Promise<void> {
    const worker = await this.#supervisor.ensureBrowserRelayRuntime();
    this.#assertCurrent(scope);
    this.#projection.scope = scope;
    const status = await this.#supervisor.request(worker, methods.SET_ENABLED, { isEnabled: true });
    this.#supervisor.updateCachedStatus(worker, status);
    this.#projection.schedulePoolSync('enabled');
  }

  /** Nobody uses the relay any more, so it does not stay in the background. */
  async #deactivate(): Promise<void> {
    try {
      await this.#supervisor.stop();
    } finally {
      this.#projection.scope = undefined;
    }
  }

  /** Replaces a runtime that has crashed. The browsers connect again by themselves. */
  #recover(): void {
    const { scope } = this.#projection;
    this.#projection.schedulePoolSync('runtime_lost');
    const isRepeated = Date.now() - this.#lastCrashAt < crashIntervalMs;
    this.#lastCrashAt = Date.now();
    if (!scope || isRepeated || !isIdentityHostScopeCurrent(scope)) return;
    runWithChatIdentityScope(scope, () =>
      this.#switching.run('switch', () => this.#activate(scope)),
    ).catch(() => {
      // The start has logged its failure.
    });
  }

  async #findToolSource(): Promise<RelayWorker | undefined> {
    if (this.isAgentMode()) {
      const { enabled } = await this.getExtensionRelayStatus();
      return enabled ? this.#supervisor.ensureBrowserRelayRuntime() : undefined;
    }
    const { worker } = this.#supervisor;
    const hasTools = worker && getToolSourceSignature(worker.status) !== TOOL_SOURCE_UNAVAILABLE;
    return hasTools ? worker : undefined;
  }

  async #handOff(tab: BrowserTab): Promise<BrowserTabHandoffResult> {
    const { scope } = this.#projection;
    if (!scope || !isIdentityHostScopeCurrent(scope)) {
      return { ok: false, error: { code: 'IDENTITY_REQUIRED', message: 'Nobody is signed in' } };
    }
    return runWithChatIdentityScope(scope, () => this.#deps.openTabInTask(tab));
  }

  /** Runs an operation of the current identity. An answer that comes after it has left is refused. */
  async #inScope<Result>(run: (worker: RelayWorker) => Promise<Result>): Promise<Result> {
    const scope = requireChatIdentityScope();
    const worker = await this.#supervisor.ensureBrowserRelayRuntime();
    this.#assertCurrent(scope);
    const result = await run(worker);
    this.#assertCurrent(scope);
    return result;
  }

  #assertCurrent(scope: LocalIdentityScope): void {
    if (!isIdentityHostScopeCurrent(scope)) {
      throw new CodedError('IDENTITY_PROVIDER_INSTANCE_STALE');
    }
  }
}
