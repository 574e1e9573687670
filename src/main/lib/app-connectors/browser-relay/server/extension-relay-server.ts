import type { Tool } from '@modelcontextprotocol/server';
import {
  type BrowserClientSummary,
  type BrowserTab,
  clientCapabilities,
  type RelayStatus,
} from '#shared/app-connectors/browser-relay.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  BrowserClient,
  type ClientTransport,
  hashRelayLogId,
  type RequestOptions,
} from './browser-client.ts';
import { BrowserClients } from './browser-clients.ts';
import { NativePipeServer } from './native-pipe-server.ts';
import { type CaptureRequest, type CaptureResult, SelectedTabReader } from './selected-tabs.ts';
import { createBrowserTabHandoffError } from './tab-errors.ts';
import { isFileReadTarget, normalizeBrowserTabSummary } from './tab-summary.ts';
import {
  normalizeV2ToolProgress,
  V2_COMMAND_TIMEOUT_MS,
  V2_DISCOVER_TIMEOUT_MS,
  V2_REQUEST_TIMEOUT_MS,
  type V2Message,
  v2Methods,
} from './v2-protocol.ts';
import { WebSocketEndpoint } from './websocket-endpoint.ts';

export interface RelayOptions {
  allowedExtensionIds?: readonly string[];
  /** Returns the key of the installed extension. Without it, the port lets nobody in. */
  readKey?: () => Promise<string | undefined>;
  /** Returns what extensions are told about the application. */
  appInfoProvider?: () => Record<string, unknown>;
  /** Where the browsers' native hosts connect. Absent if there are none. */
  nativePipePath?: string;
  /** Opens the tab in a task. Returns what the extension is told. */
  onBrowserTabOpenInChat?: (tab: BrowserTab) => Promise<unknown>;
  log: CategoryLogger;
}

/** The tools that read a page, and so must not read another site than the one that the user selected. */
const pageReadingTools = ['read_page', 'get_page_text', 'find'];
const expectedClientProperty = {
  type: 'string',
  description:
    'For an explicitly selected tab, supply its browser client ID to guard against switching browsers.',
};

/** Connects the extensions of the user's browsers, and calls the tools of the active one. */
export class ExtensionRelayServer {
  enabled = false;
  readonly #options: RelayOptions;
  readonly #requestedPort: number;
  readonly #endpoint: WebSocketEndpoint;
  readonly #pipe: NativePipeServer;
  readonly #clients = new BrowserClients();
  readonly #statusChanged = new Emitter<boolean>();
  readonly #selectedTabs: SelectedTabReader;
  #isRunning = false;
  #nextV2Id = 1;

  constructor(port: number, options: RelayOptions) {
    const { allowedExtensionIds = [], readKey = async () => undefined, log } = options;
    if (!allowedExtensionIds.every((id) => /^[a-p]{32}$/.test(id))) {
      throw new Error('Invalid browser relay extension identity');
    }
    this.#requestedPort = port;
    this.#options = options;
    this.#endpoint = new WebSocketEndpoint({
      allowedOrigins: allowedExtensionIds.map((id) => `chrome-extension://${id}`),
      readKey,
      describeDeployment: () => {
        const info = options.appInfoProvider?.() ?? {};
        const { browserConnectorVersion, browserConnectorInstallSourceId } = info;
        return { browserConnectorVersion, browserConnectorInstallSourceId };
      },
      onConnection: (transport) => this.#connect(transport),
    });
    this.#pipe = new NativePipeServer({ onConnection: (link) => this.#connect(link), log });
    this.#selectedTabs = new SelectedTabReader({
      getActiveClient: () => this.getActiveV2Client(),
      send: (client, message, sendOptions) => this.sendToV2Client(client, message, sendOptions),
    });
  }

  get running(): boolean {
    return this.#isRunning;
  }

  get v2ExtensionConnected(): boolean {
    return this.#clients.listOpen().some(({ identified }) => identified);
  }

  /** Rejects with "EADDRINUSE" if another program has the port. */
  async start(): Promise<void> {
    await this.#endpoint.start(this.#requestedPort);
    const { nativePipePath } = this.#options;
    try {
      if (nativePipePath !== undefined) await this.#pipe.start(nativePipePath);
    } catch (error) {
      await this.#endpoint.stop();
      throw error;
    }
    this.#isRunning = true;
  }

  async stop(): Promise<void> {
    if (!this.#isRunning) return;
    const { port } = this.#endpoint;
    this.#isRunning = false;
    this.enabled = false;
    this.#clients.closeAll('server stopping');
    this.#statusChanged.emit(false);
    await this.#pipe.stop();
    await this.#endpoint.stop();
    this.#options.log.info('Extension Relay server stopped', { port });
  }

  getStatus(): RelayStatus {
    const active = this.getActiveV2Client();
    return {
      running: this.#isRunning,
      enabled: this.enabled,
      port: this.#isRunning ? this.#endpoint.port : this.#requestedPort,
      extensionConnected: false,
      v2ExtensionConnected: this.v2ExtensionConnected,
      activeBrowserClientId: active?.id ?? null,
      browserClients: this.getBrowserClients(),
      connectedTargets: [],
      cdpEndpoint: null,
      extensionInstallType: this.#clients.lastInfo?.extensionInstallType ?? null,
      extensionVersion:
        active?.extensionVersion ?? this.#clients.lastInfo?.extensionVersion ?? null,
      extensionBrowserType: active?.identified
        ? active.browserType
        : (this.#clients.lastInfo?.browserType ?? null),
      nativeMessagingTransportAvailable: this.#pipe.isRunning,
    };
  }

  getBrowserClients(): BrowserClientSummary[] {
    return this.#clients.summarize();
  }

  getActiveV2Client(): BrowserClient | undefined {
    return this.#clients.getActive();
  }

  /** Throws `CLIENT_NOT_ACTIVE` if no such browser is connected. */
  setActiveClient(clientId: string): void {
    this.#clients.setActive(clientId);
    this.#announce();
  }

  onExtensionV2StatusChange(listener: (isConnected: boolean) => void): Dispose {
    return this.#statusChanged.on(listener);
  }

  /** Tells all connected extensions about the application again. */
  sendAppInfo(): void {
    // On Windows, other users can open the pipe, although only to read.
    for (const client of this.#clients.listOpen()) if (client.identified) this.#tellAppInfo(client);
  }

  async discoverV2Tools(): Promise<Tool[]> {
    const message = { method: v2Methods.DISCOVER_TOOLS };
    // The tools stay while the browser in use is disconnected, so that the agent learns why they fail.
    const source = this.getActiveV2Client() ?? this.#clients.findIdentified();
    const result = source
      ? await this.sendToV2Client(source, message, { timeoutMs: V2_DISCOVER_TIMEOUT_MS })
      : await this.sendToV2Extension(message, V2_DISCOVER_TIMEOUT_MS);
    const tools = isRecord(result) && Array.isArray(result.tools) ? (result.tools as Tool[]) : [];
    return tools.map((tool) => {
      const { properties } = tool.inputSchema;
      if (!properties || !('tabId' in properties)) return tool;
      const bound = { ...properties, expectedBrowserClientId: expectedClientProperty };
      return { ...tool, inputSchema: { ...tool.inputSchema, properties: bound } };
    });
  }

  async invokeV2Tool(
    toolName: string,
    input: Record<string, unknown>,
    signal?: AbortSignal,
  ): Promise<unknown> {
    const { expectedBrowserClientId, ...rest } = input;
    if (expectedBrowserClientId !== undefined && typeof expectedBrowserClientId !== 'string') {
      throw createBrowserTabHandoffError('BAD_REQUEST', 'Invalid selected browser ID');
    }
    const createMessage = (values: Record<string, unknown>) => ({
      method: v2Methods.INVOKE_TOOL,
      params: { tool: toolName, arguments: values },
    });
    const { expectedOrigin, tabId } = rest;
    this.#followUser(expectedBrowserClientId);
    const client = this.getActiveV2Client();
    this.#clients.keep(client);
    const isExpected = client !== undefined && client.id === expectedBrowserClientId;
    const hasTarget = typeof expectedOrigin === 'string' && typeof tabId === 'number';
    if (isExpected && hasTarget && pageReadingTools.includes(toolName)) {
      const checksItself = client.can(clientCapabilities.SELECTED_PAGE_READ);
      if (isFileReadTarget(expectedOrigin) || !checksItself) {
        const { expectedOrigin: _checked, allow_partial: partial, ...unchecked } = rest;
        const values =
          checksItself && partial !== undefined
            ? { ...unchecked, allow_partial: partial }
            : unchecked;
        return this.#selectedTabs.withCheckedSelectedTab(client, tabId, expectedOrigin, () =>
          this.sendToV2Client(client, createMessage(values), {
            timeoutMs: V2_COMMAND_TIMEOUT_MS,
            signal,
          }),
        );
      }
    }
    return this.sendToV2Extension(
      createMessage(rest),
      V2_COMMAND_TIMEOUT_MS,
      expectedBrowserClientId,
      expectedOrigin !== undefined,
      signal,
    );
  }

  captureBrowserTabContext(request: CaptureRequest): Promise<CaptureResult> {
    this.#followUser(request.browserClientId);
    return this.#selectedTabs.capture(request);
  }

  requestBrowserTabs(client: BrowserClient): Promise<{ tabs: BrowserTab[] }> {
    return this.#selectedTabs.list(client);
  }

  /** Lists the tabs of the given browser or, without an id, of the active one, from which the user can choose. */
  listTabs(clientId = this.getActiveV2Client()?.id ?? ''): Promise<{ tabs: BrowserTab[] }> {
    const other = this.#clients.isActiveMissing ? this.#clients.findIdentified() : undefined;
    if (other && clientId === '') return this.requestBrowserTabs(other);
    return this.requestBrowserTabs(this.#selectedTabs.getActiveBrowserTabHandoffClient(clientId));
  }

  /** Sends a request to the active browser, which must be the expected one if that is given. */
  async sendToV2Extension(
    message: V2Message,
    timeoutMs: number,
    expectedBrowserClientId?: string,
    capturePauseAllowed = false,
    signal?: AbortSignal,
  ): Promise<unknown> {
    const client = this.getActiveV2Client();
    if (!client) {
      const reason = this.#clients.isActiveMissing
        ? 'The browser has disconnected. Try again in a moment. If it does not come back, ask the user to choose another browser under Add-ons, Connectors.'
        : 'No active browser client connected';
      throw createBrowserTabHandoffError('CLIENT_NOT_ACTIVE', reason);
    }
    if (expectedBrowserClientId !== undefined && client.id !== expectedBrowserClientId) {
      throw createBrowserTabHandoffError(
        'CLIENT_NOT_ACTIVE',
        'The selected browser changed. Reselect the page.',
      );
    }
    return this.sendToV2Client(client, message, { timeoutMs, capturePauseAllowed, signal });
  }

  sendToV2Client(
    client: BrowserClient,
    message: V2Message,
    options: RequestOptions = { timeoutMs: V2_REQUEST_TIMEOUT_MS },
  ): Promise<unknown> {
    return client.request(this.#nextV2Id++, message, options);
  }

  /** Goes on in the browser whose tab the user has selected, if the one in use is closed. */
  #followUser(clientId: string | undefined): void {
    const isConnected = this.#clients.listOpen().some(({ id }) => id === clientId);
    if (clientId && isConnected && this.#clients.isActiveMissing) this.setActiveClient(clientId);
  }

  #connect(transport: ClientTransport) {
    const client = new BrowserClient(transport);
    this.#clients.add(client);
    this.#announce();
    return {
      // A web socket delivers bytes, a pipe messages.
      onMessage: (data: unknown) => this.#onV2ExtensionMessage(client, data),
      onClose: () => {
        client.abandonRequests();
        if (this.#clients.remove(client)) this.#announce();
      },
    };
  }

  #onV2ExtensionMessage(client: BrowserClient, data: unknown): void {
    const { log } = this.#options;
    let message = data;
    if (Buffer.isBuffer(data)) {
      try {
        message = JSON.parse(data.toString());
      } catch (error) {
        log.warn('Failed to parse V2 Extension message', { error: errorMessage(error) });
        return;
      }
    }
    if (!isRecord(message)) {
      log.warn('Invalid V2 Extension message: not an object');
      return;
    }
    const { id, method, params } = message;
    if (method === v2Methods.PONG) return;
    if (method === v2Methods.EXTENSION_INFO) this.#identify(client, params);
    else if (method === v2Methods.TOOL_PROGRESS) this.#handleV2ToolProgress(client, params);
    else if (typeof id === 'number' && method === v2Methods.OPEN_IN_CHAT) {
      void this.#openInChat(client, id, params);
    } else if (typeof id === 'number') client.settle(id, message);
    else {
      log.warn('Unknown V2 Extension message type', {
        method: typeof method === 'string' ? method : '(no method)',
        keys: Object.keys(message),
      });
    }
  }

  #identify(client: BrowserClient, params: unknown): void {
    client.identify(params);
    const { browserType, extensionVersion, extensionInstallType } = client;
    this.#clients.lastInfo = { browserType, extensionVersion, extensionInstallType };
    this.#tellAppInfo(client);
    this.#announce();
  }

  #tellAppInfo(client: BrowserClient): void {
    const { user, ...info } = this.#options.appInfoProvider?.() ?? {};
    // Only the pipe proves that the extension runs for the same user of this computer.
    const params = client.transport.kind === 'native' ? { ...info, user } : info;
    client.send({ method: v2Methods.APP_INFO, params });
  }

  #handleV2ToolProgress(client: BrowserClient, params: unknown): void {
    const { log } = this.#options;
    const clientIdHash = hashRelayLogId(client.id);
    const progress = normalizeV2ToolProgress(params);
    if (!progress) {
      log.warn('Invalid V2 tool progress message', { clientIdHash });
      return;
    }
    const { requestId, stage } = progress;
    const request = client.pending.get(requestId);
    if (!request) {
      const fields = { requestId, clientIdHash, stage };
      log.debug('Received V2 progress for unknown request id', fields);
      return;
    }
    const { method, tool, action, tabId, quality } = request;
    if (method !== v2Methods.INVOKE_TOOL) {
      log.debug('Ignored V2 tool progress for non-tool request', { requestId, method });
      return;
    }
    request.lastProgress = progress;
    const { browserType, extensionVersion } = client;
    const browser = { clientIdHash, browserType, extensionVersion };
    log.info('V2 tool progress', { ...progress, ...browser, method, tool, action, tabId, quality });
  }

  async #openInChat(client: BrowserClient, id: number, params: unknown): Promise<void> {
    const tab = normalizeBrowserTabSummary(isRecord(params) ? params.tab : undefined, client);
    try {
      if (!tab) throw createBrowserTabHandoffError('BAD_REQUEST', 'This page cannot be opened');
      this.#followUser(client.id);
      const result = await this.#options.onBrowserTabOpenInChat?.(tab);
      client.send({ id, result: result ?? { ok: false } });
    } catch (error) {
      if (client.transport.isOpen) client.send({ id, error: { message: errorMessage(error) } });
    }
  }

  #announce(): void {
    if (this.#isRunning) this.#statusChanged.emit(this.v2ExtensionConnected);
  }
}
