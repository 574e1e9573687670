import type { CallToolResult } from '@modelcontextprotocol/client';
import { AppHostConnection } from '#renderer/platform/embedded-apps/app-connection/app-host-connection.ts';
import type { HostContext } from '#renderer/platform/embedded-apps/host-context/host-context.ts';
import { firstReports } from '#renderer/platform/embedded-apps/first-reports.ts';
import { DirectWindowTransport } from '#renderer/platform/embedded-apps/transports/direct-window-transport.ts';
import { isUserAction } from '#renderer/platform/embedded-apps/user-action.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { McpAppModelContext } from '#shared/chat-session/submit-message.ts';
import type { PageLogEntry } from '#shared/desktop-api.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import { TokenBucket } from '#shared/async/token-bucket.ts';
import { PAGE_APPEARANCE_PARAMETERS } from '#shared/embedded-apps/page-client.ts';
import { createNonce } from '#shared/embedded-apps/protocol.ts';
import {
  MCP_APP_TRACE_QUERY_PARAM,
  readMcpAppDiagnostic,
  redactMcpAppLogDetails,
} from '#shared/embedded-apps/mcp-app-diagnostics.ts';
import {
  MCP_APP_FAILED_MESSAGE,
  MAX_VIEW_LOG_LENGTH,
  MCP_APP_INTERACTIONS_METHOD,
  type McpAppFrame,
} from '#shared/embedded-apps/mcp-app-frames.ts';
import { isRecord } from '#shared/json.ts';
import { forwardMcpAppMessageToChat } from './forward-message.ts';
import type { DisplayMode } from './frame-context.ts';
import type { MirroredInteractions } from './interaction-mirror.ts';
import { mcpAppModelContextStore } from './model-context-store.ts';
import { answerPageClient, openViewLink } from './page-client-calls.ts';

interface Options {
  iframe: HTMLIFrameElement;
  frame: McpAppFrame;
  subChatId: string;
  rpc: RpcApi;
  hostContext: HostContext;
  /** Returns whether the user can see the view. */
  isVisible: () => boolean;
  onReady: () => void;
  /** The server could not provide the document. */
  onFailed: () => void;
  /** The view has broken off its connection. */
  onLost: () => void;
  onResize: (height: number) => void;
  /** Adds a text to the message box. */
  suggestText: (text: string) => void;
  setDisplayMode: (mode: DisplayMode) => DisplayMode;
}

const teardownTimeoutMs = 1500;
/** A document without a bridge is shown as well, and may send messages at any time. */
const readyTimeoutMs = longestTimerMs;
/** A view may log this many lines at once, and this many more each second. */
const logLimits = { capacity: 200, refillPerSecond: 20 };
const anyText = { text: {} };

/** Connects a frame with the conversation and loads its document. */
export class FrameConnection {
  readonly #options: Options;
  readonly #connection: AppHostConnection;
  readonly #log = createPageLogger('McpApp');
  readonly #connecting: Promise<void>;
  readonly #warn = firstReports((message: string, details: unknown) =>
    this.#log.warn(message, details),
  );
  readonly #reportDiagnostic = firstReports((details: object) =>
    this.#log.info('MCP App document diagnostic', details),
  );
  readonly #logLimit = new TokenBucket(logLimits, Date.now());
  #isReleased = false;
  /** Whether the user had just clicked in the view when it sent its latest message. */
  #isUserAction = false;
  #displayMode: unknown;
  #theme: unknown;
  readonly #peerOrigin: string;

  constructor(options: Options) {
    const { iframe, frame, hostContext, onReady, onLost } = options;
    this.#options = options;
    this.#displayMode = hostContext.displayMode;
    const capabilities = {
      openLinks: {},
      logging: {},
      serverTools: {},
      serverResources: {},
      message: { ...anyText, image: {}, resource: {}, resourceLink: {} },
      updateModelContext: { ...anyText, structuredContent: {} },
    };
    const info = { name: 'NuvikWork', version: '1' };
    const connection = new AppHostConnection('host', info, capabilities, {
      hostContext,
      initializationTimeoutMs: readyTimeoutMs,
    });
    this.#connection = connection;
    this.#serve();
    connection.addErrorListener((error) => {
      if (!this.#isReleased) this.#warn('MCP App error', redactMcpAppLogDetails({ error }));
    });
    connection.addInitialized(() => {
      onReady();
      void this.#sendToolCall();
    });
    connection.addClosing(() => {
      if (!this.#isReleased) onLost();
    });
    const address = new URL(window.shell?.toPageAddress(frame.address) ?? frame.address);
    const { theme, locale } = hostContext;
    this.#theme = theme;
    address.searchParams.set(PAGE_APPEARANCE_PARAMETERS.theme, String(theme));
    address.searchParams.set(PAGE_APPEARANCE_PARAMETERS.language, String(locale));
    this.#peerOrigin = address.origin;
    this.#connecting = connection.connect(this.#createTransport(address.origin));
    this.#connecting.then(
      () => {
        // The document may speak as soon as it loads, so the page listens first.
        if (!this.#isReleased) iframe.src = address.href;
      },
      () => undefined,
    );
  }

  setHostContext(context: HostContext): void {
    this.#displayMode = context.displayMode;
    // The view may just be closing.
    this.#connection.setHostContext(context).catch(() => undefined);
    if (context.theme === this.#theme) return;
    this.#theme = context.theme;
    this.post({ theme: { 'color-scheme': context.theme } });
  }

  /** Sends a message to a document without a bridge. Others ignore it. */
  post(message: object): void {
    this.#options.iframe.contentWindow?.postMessage(message, this.#peerOrigin);
  }

  /** Returns whether the view can still receive messages. */
  get isAlive(): boolean {
    return !this.#isReleased && this.#connection.getState() === 'ready';
  }

  sendInteractions(interactions: MirroredInteractions): void {
    const notification = { method: MCP_APP_INTERACTIONS_METHOD, params: { ...interactions } };
    // A view that has just closed needs no more news.
    this.#connection
      .getOfficialBridge()
      .notification(notification)
      .catch(() => undefined);
  }

  /** Tells the view that it ends, and closes the connection whether or not it answers. */
  async release(): Promise<void> {
    if (this.#isReleased) return;
    this.#isReleased = true;
    try {
      await this.#connecting;
    } catch (error) {
      const fields = redactMcpAppLogDetails({ error });
      this.#log.warn('MCP App connection failed before release', fields);
    }
    const { iframe } = this.#options;
    if (this.#connection.getState() === 'ready' && iframe.isConnected) {
      try {
        await this.#connection.request('ui/resource-teardown', {}, { timeout: teardownTimeoutMs });
      } catch (error) {
        const fields = redactMcpAppLogDetails({ error });
        this.#log.warn('MCP App teardown acknowledgement unavailable', fields);
      }
    }
    await this.#connection.close().catch(() => undefined);
  }

  #createTransport(peerOrigin: string): DirectWindowTransport {
    const { iframe, subChatId, isVisible, onFailed } = this.#options;
    const peerWindow = iframe.contentWindow!;
    return new DirectWindowTransport({
      localWindow: window,
      peerWindow,
      peerOrigin,
      connectionNonce: createNonce(),
      wireVersion: 1,
      consumeControl: (event) => {
        const { data } = event;
        this.#isUserAction = isVisible() && isUserAction(event, iframe);
        if (!isRecord(data) || 'jsonrpc' in data) return false;
        if (data.type === MCP_APP_FAILED_MESSAGE) onFailed();
        this.#logDiagnostic(data);
        const answer = (message: object): void => peerWindow.postMessage(message, peerOrigin);
        const { rpc, frame } = this.#options;
        const sendMessage = (type: string, content: unknown): Promise<unknown> =>
          rpc.embed.sendMcpAppMessage.mutate({
            routeId: frame.routeId,
            type,
            data: content as never,
          });
        const isUserActionNow = this.#isUserAction;
        const call = { subChatId, isUserAction: isUserActionNow, answer, sendMessage };
        void answerPageClient(data, call);
        // Whatever else a document posts to its parent is not meant for the connection.
        return true;
      },
    });
  }

  /** Logs what the document reports, together with the id under which the main process has logged its load. */
  #logDiagnostic(data: unknown): void {
    const details = readMcpAppDiagnostic(data);
    if (!details) return;
    const { serverName, address } = this.#options.frame;
    const traceId = new URL(address).searchParams.get(MCP_APP_TRACE_QUERY_PARAM);
    this.#reportDiagnostic({ traceId, serverName, ...details });
  }

  #serve(): void {
    const { frame, subChatId, rpc, setDisplayMode, onResize, suggestText } = this.#options;
    const { routeId, serverName } = frame;
    const { embed } = rpc;
    const handlers: Record<string, (params: never, options: { signal: AbortSignal }) => unknown> = {
      'ui/message': ({ content }: { content: Record<string, unknown>[] }) =>
        forwardMcpAppMessageToChat(
          { serverName, subChatId, content, isUserAction: this.#isUserAction },
          { suggestText, warn: this.#warn },
        ),
      'ui/update-model-context': (context: Omit<McpAppModelContext, 'serverName'>) => {
        mcpAppModelContextStore.set(subChatId, { ...context, serverName });
        return {};
      },
      'ui/open-link': async ({ url }: { url: string }) =>
        (await openViewLink(url, this.#isUserAction)) ? {} : { isError: true },
      'ui/request-display-mode': ({ mode }: { mode: string }) => {
        if (mode !== 'fullscreen') return { mode: setDisplayMode('inline') };
        // A view that fills the window covers the application, so only the user can want that.
        return { mode: this.#isUserAction ? setDisplayMode(mode) : this.#displayMode };
      },
      'tools/list': async () => ({ tools: await embed.listMcpAppTools.query({ routeId }) }),
      'tools/call': (
        call: { name: string; arguments?: Record<string, unknown> },
        { signal }: { signal: AbortSignal },
      ) =>
        embed.callMcpAppTool.mutate(
          { routeId, name: call.name, arguments: call.arguments },
          { signal },
        ),
      'resources/read': ({ uri }: { uri: string }) =>
        embed.readMcpAppResource.query({ routeId, uri }),
      ping: () => ({}),
    };
    for (const [method, handler] of Object.entries(handlers)) {
      this.#connection.setHandler(method, (params, options) => handler(params as never, options));
    }
    this.#connection.getOfficialBridge().addEventListener('sizechange', ({ height }) => {
      if (height !== undefined) onResize(height);
    });
    this.#connection.getOfficialBridge().addEventListener('loggingmessage', (entry) => {
      if (!this.#logLimit.tryTake(Date.now())) return;
      // A view that has just closed has nowhere to log.
      embed.writeMcpAppLog.mutate({ routeId, ...toLogLine(entry) }).catch(() => undefined);
    });
  }

  async #sendToolCall(): Promise<void> {
    const { toolInput, toolResult } = this.#options.frame;
    const bridge = this.#connection.getOfficialBridge();
    try {
      await bridge.sendToolInput({ arguments: toolInput });
      await bridge.sendToolResult(toolResult satisfies CallToolResult);
    } catch (error) {
      const fields = redactMcpAppLogDetails({ error });
      this.#log.warn('Failed to send the tool result to the MCP App', fields);
    }
  }
}

type LogLine = Pick<PageLogEntry, 'level' | 'message'>;

interface LoggingMessage {
  level: string;
  logger?: string;
  data: unknown;
}

const logLevels: Readonly<Record<string, LogLine['level']>> = {
  debug: 'debug',
  info: 'info',
  notice: 'info',
  warning: 'warn',
};

function toLogLine({ level, logger, data }: LoggingMessage): LogLine {
  const text = typeof data === 'string' ? data : JSON.stringify(data);
  const message = logger === undefined ? text : `${logger}: ${text}`;
  return { level: logLevels[level] ?? 'error', message: message.slice(0, MAX_VIEW_LOG_LENGTH) };
}
