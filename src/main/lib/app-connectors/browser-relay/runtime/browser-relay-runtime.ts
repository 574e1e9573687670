import {
  type CallToolResult,
  type Progress,
  Server,
  type Tool,
} from '@modelcontextprotocol/server';
import {
  type BrowserTab,
  getDefaultRelayStatus,
  type RelayStatus,
} from '#shared/app-connectors/browser-relay.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError, errorCode, errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { ExtensionRelayServer, type RelayOptions } from '../server/extension-relay-server.ts';
import { installControlHandlers } from './control-handlers.ts';
import {
  BROWSER_RELAY_CONTROL_METHODS,
  BrowserRelayBrowserTabHandoffRequestedResultSchema,
  type BrowserTabHandoffResult,
  HANDOFF_TIMEOUT_MS,
} from './control-protocol.ts';
import {
  getToolSourceChangeReason,
  getToolSourceSignature,
  TOOL_SOURCE_UNAVAILABLE,
} from './tool-source.ts';

/** Offers other tools than those of the extension. */
export interface BrowserToolProvider {
  listTools(): Promise<Tool[]> | Tool[];
  callTool(
    name: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
    reportProgress?: (progress: Progress) => Promise<void>,
  ): Promise<CallToolResult>;
}

interface ControlServerOptions extends Pick<RelayOptions, 'nativePipePath' | 'readKey'> {
  toolProvider?: BrowserToolProvider;
}

const { RUNTIME_STARTED, STATUS_CHANGED, TOOLS_CHANGED } = BROWSER_RELAY_CONTROL_METHODS;
const { EXTENSION_CONNECTED, EXTENSION_DISCONNECTED } = BROWSER_RELAY_CONTROL_METHODS;
const { BROWSER_TAB_HANDOFF_REQUESTED } = BROWSER_RELAY_CONTROL_METHODS;

/** Owns the relay, and presents the browser as an MCP server that the host also controls it by. */
export class BrowserRelayRuntime {
  readonly log: CategoryLogger;
  /** What extensions are told about the application. */
  appInfo: Record<string, unknown> = {};
  #relay: ExtensionRelayServer | undefined;
  #controlServer: Server | undefined;
  #starting: Promise<RelayStatus> | undefined;
  #stopping: Promise<RelayStatus> | undefined;
  #access: Omit<ControlServerOptions, 'toolProvider'> = {};
  #unsubscribe: Dispose | undefined;
  #isDisposing = false;
  #wasConnected = false;
  #toolSource = TOOL_SOURCE_UNAVAILABLE;

  constructor({ log }: { log: CategoryLogger }) {
    this.log = log;
  }

  /** Throws unless the relay runs. */
  get relay(): ExtensionRelayServer {
    if (!this.#relay) throw new Error('The browser relay does not run');
    return this.#relay;
  }

  createBrowserRelayControlServer({ toolProvider, ...access }: ControlServerOptions = {}): Server {
    if (this.#relay || this.#starting || this.#stopping || this.#controlServer) {
      throw new CodedError('BROWSER_RELAY_RUNTIME_NOT_RELEASED');
    }
    this.#isDisposing = false;
    this.#access = access;
    const description = 'Browser automation via Chrome Extension V2';
    const server = new Server(
      { name: 'builtin_browser_v2', version: '2.0.0', description },
      { capabilities: { tools: {} } },
    );
    installControlHandlers(server, this, toolProvider);
    this.#controlServer = server;
    return server;
  }

  /** Starts the relay on the port or, if another program has it, on any free one. */
  performRelayStart(port: number, extensionIds: readonly string[]): Promise<RelayStatus> {
    if (this.#relay?.running) return Promise.resolve(this.createStatus());
    this.#starting ??= this.#start(port, [...extensionIds]).finally(() => {
      this.#starting = undefined;
    });
    return this.#starting;
  }

  performRelayStop(): Promise<RelayStatus> {
    this.#stopping ??= this.#stop().finally(() => {
      this.#stopping = undefined;
    });
    return this.#stopping;
  }

  /** Stops the relay for good. A start that is under way fails. */
  async dispose(): Promise<void> {
    this.#isDisposing = true;
    try {
      await this.performRelayStop();
    } finally {
      this.#controlServer = undefined;
    }
  }

  setEnabled(isEnabled: boolean): RelayStatus {
    this.relay.enabled = isEnabled;
    this.#reportChange(this.relay.v2ExtensionConnected);
    return this.createStatus();
  }

  createStatus(): RelayStatus {
    return this.#relay?.getStatus() ?? getDefaultRelayStatus();
  }

  /** Asks the host to open the tab in a task. Never rejects. */
  async serverRequestBrowserTabHandoff(tab: BrowserTab): Promise<BrowserTabHandoffResult> {
    try {
      if (!this.#controlServer) throw new Error('Browser relay control server is not ready');
      return await this.#controlServer.request(
        { method: BROWSER_TAB_HANDOFF_REQUESTED, params: { tab } },
        BrowserRelayBrowserTabHandoffRequestedResultSchema,
        { timeout: HANDOFF_TIMEOUT_MS },
      );
    } catch (error) {
      return { ok: false, error: { code: 'INTERNAL_ERROR', message: errorMessage(error) } };
    }
  }

  async #start(port: number, extensionIds: string[]): Promise<RelayStatus> {
    const create = (ownPort: number): ExtensionRelayServer =>
      new ExtensionRelayServer(ownPort, {
        allowedExtensionIds: extensionIds,
        appInfoProvider: () => this.appInfo,
        ...this.#access,
        onBrowserTabOpenInChat: (tab) => this.serverRequestBrowserTabHandoff(tab),
        log: this.log,
      });
    this.#relay = create(port);
    try {
      await this.#relay.start().catch(async (error: unknown) => {
        // Windows reserves ranges of ports, which may change at each start of the computer.
        const isTaken = ['EADDRINUSE', 'EACCES'].includes(errorCode(error) ?? '');
        if (!isTaken || port === 0) throw error;
        const message = 'Preferred browser relay port in use, falling back to random port';
        this.log.warn(message, { port });
        this.#relay = create(0);
        await this.#relay.start();
      });
    } catch (error) {
      this.#relay = undefined;
      throw error;
    }
    if (this.#isDisposing) throw new CodedError('BROWSER_RELAY_SHUTTING_DOWN');
    this.#wireRelayNotifications();
    const status = this.createStatus();
    this.log.info('Browser relay runtime started', { requestedPort: port, port: status.port });
    await this.#controlServer?.notification({ method: RUNTIME_STARTED, params: { status } });
    return status;
  }

  async #stop(): Promise<RelayStatus> {
    let failure: unknown;
    await this.#starting?.catch((error: unknown) => {
      if (!hasErrorCode(error, 'BROWSER_RELAY_SHUTTING_DOWN')) failure = error;
    });
    this.#unsubscribe?.();
    this.#unsubscribe = undefined;
    const relay = this.#relay;
    await relay?.stop();
    this.#relay = undefined;
    this.#wasConnected = false;
    this.#toolSource = TOOL_SOURCE_UNAVAILABLE;
    if (failure) throw failure;
    return this.createStatus();
  }

  #wireRelayNotifications(): void {
    this.#wasConnected = this.relay.v2ExtensionConnected;
    this.#toolSource = getToolSourceSignature(this.createStatus());
    this.#unsubscribe = this.relay.onExtensionV2StatusChange((isConnected) =>
      this.#reportChange(isConnected),
    );
  }

  #reportChange(isConnected: boolean): void {
    const status = this.createStatus();
    const { browserClients, activeBrowserClientId } = status;
    const toolSource = getToolSourceSignature(status);
    this.#notify(STATUS_CHANGED, { status, reason: 'v2_status_changed' });
    if (toolSource !== this.#toolSource) {
      const reason = getToolSourceChangeReason(this.#toolSource, toolSource);
      this.#notify(TOOLS_CHANGED, { status, reason });
    }
    if (isConnected && !this.#wasConnected) {
      const client = browserClients.find(({ id }) => id === activeBrowserClientId) ?? null;
      this.#notify(EXTENSION_CONNECTED, { status, client });
    } else if (!isConnected && this.#wasConnected) this.#notify(EXTENSION_DISCONNECTED, { status });
    this.#wasConnected = isConnected;
    this.#toolSource = toolSource;
  }

  #notify(method: string, params: Record<string, unknown>): void {
    this.#controlServer?.notification({ method, params }).catch((error: unknown) =>
      // The host has gone, or will read the status when it comes.
      this.log.debug('Browser relay notification failed', { method, error: errorMessage(error) }),
    );
  }
}
