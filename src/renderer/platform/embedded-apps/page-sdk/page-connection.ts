import type { Implementation } from '@modelcontextprotocol/client';
import type { Dispose } from '#shared/async/disposable.ts';
import {
  BEFORE_CLOSE_METHOD,
  getBeforeCloseExtension,
} from '#shared/embedded-apps/before-close.ts';
import { appError } from '#shared/embedded-apps/errors.ts';
import { advertiseExtension, extensionCodec } from '#shared/embedded-apps/extension-definition.ts';
import { readInitialHostContext } from '#shared/embedded-apps/initial-host-context.ts';
import { NAVIGATE_METHOD } from '#shared/embedded-apps/protocol.ts';
import { isRecord } from '#shared/json.ts';
import type { AgentEventListener } from '../agent-events/types.ts';
import { AppHostConnection } from '../app-connection/app-host-connection.ts';
import { validateJsonRpcRequest } from '../connection/method-schemas.ts';
import type { parseConnectionOptions } from './options.ts';
import { type PageTool, PageTools } from './page-tools.ts';
import { openPageTransport } from './page-transport.ts';

export interface ConnectProgress {
  onPhase: (phase: 'endpoint' | 'initialize') => void;
  onRelayAbandoned: (reason: string) => void;
}

const checkRecord = async (value: unknown) =>
  isRecord(value) ? ({ valid: true, value } as const) : ({ valid: false } as const);
const anyRecord = { params: checkRecord, result: checkRecord };

/** A single connection of a web page with the desktop application. It ends with the page. */
export class PageConnection {
  onbeforeclose?: (params: unknown) => unknown;
  onteardown?: (params: unknown) => unknown;
  onnavigate?: (input: unknown) => unknown;
  readonly #page: Window;
  readonly #connection: AppHostConnection;
  readonly #tools: PageTools;
  #stopBesides: Dispose | undefined;

  constructor(info: Implementation, page: Window) {
    this.#page = page;
    const extension = getBeforeCloseExtension();
    const capabilities = {
      tools: { listChanged: true },
      experimental: advertiseExtension(extension, 'app'),
    };
    const connection = new AppHostConnection('app', info, capabilities, {
      initialHostContext: readInitialHostContext(page.location.href),
    });
    this.#connection = connection;
    this.#tools = new PageTools(() => {
      // Until then, the host has not read the list.
      if (connection.getState() !== 'ready') return;
      connection.sendToolListChanged().catch((error: Error) => connection.reportError(error));
    });
    connection.registerExtensionMethod(
      BEFORE_CLOSE_METHOD,
      extensionCodec(extension.methods.check!),
    );
    connection.setHandler(BEFORE_CLOSE_METHOD, async (params) => ({
      confirmationRequired: Boolean(await this.onbeforeclose?.(params)),
    }));
    connection.registerExtensionMethod(NAVIGATE_METHOD, anyRecord);
    connection.setHandler(NAVIGATE_METHOD, async (params) => {
      await this.onnavigate?.((params as { input: unknown }).input);
      return {};
    });
    connection.setHandler('ui/resource-teardown', async (params) => {
      await this.onteardown?.(params);
      return {};
    });
    connection.setHandler('tools/list', () => this.#tools.list());
    connection.setHandler('tools/call', (params, { signal }) =>
      this.#tools.call(params as Parameters<PageTools['call']>[0], signal),
    );
    page.addEventListener('pagehide', this.#leave);
    connection.addClosing(() => {
      page.removeEventListener('pagehide', this.#leave);
      this.#stopBesides?.();
    });
  }

  readonly #leave = (): void => void this.close().catch(() => undefined);

  set onerror(observer: ((error: Error) => unknown) | undefined) {
    this.#connection.onerror = observer;
  }

  set onclose(observer: (() => unknown) | undefined) {
    this.#connection.onclose = observer;
  }

  onClosing(listener: (error: Error | undefined) => void): void {
    this.#connection.addClosing(listener);
  }

  async connect(
    options: ReturnType<typeof parseConnectionOptions>,
    { onPhase, onRelayAbandoned }: ConnectProgress,
  ): Promise<void> {
    onPhase('endpoint');
    const { timeout, signal } = options;
    const closing = new AbortController();
    this.#connection.addClosing(() => closing.abort());
    const untilClosed = signal ? AbortSignal.any([signal, closing.signal]) : closing.signal;
    const opened = await openPageTransport(
      this.#page,
      { ...options, signal: untilClosed },
      this.#leave,
    );
    this.#stopBesides = opened.dispose;
    if (opened.relayReason) onRelayAbandoned(opened.relayReason);
    if (!this.#connection.mutable()) {
      opened.dispose();
      await opened.transport.close();
      throw appError('ConnectionClosedError', 'Connection is closed');
    }
    onPhase('initialize');
    await this.#connection.connect(opened.transport, { timeout, ...(signal && { signal }) });
  }

  close(): Promise<void> {
    return this.#connection.close();
  }

  installTool(tool: PageTool): Dispose {
    return this.#tools.install(tool);
  }

  onTheme(listener: (theme: string) => unknown): Dispose {
    return this.#connection.getAppUi().theme.onChange(listener);
  }

  onLanguage(listener: (language: string) => unknown): Dispose {
    return this.#connection.getAppUi().language.onChange(listener);
  }

  get theme(): string | undefined {
    return this.#connection.getAppUi().theme.get();
  }

  get language(): string | undefined {
    return this.#connection.getAppUi().language.get();
  }

  onAgentEvent(listener: AgentEventListener): Dispose {
    this.#connection.addAgentEventListener(listener);
    return () => this.#connection.removeAgentEventListener(listener);
  }

  /** Sends a request whose parameters are checked first, so that the page's developer learns what is wrong. */
  async request(method: string, params: unknown): Promise<unknown> {
    const checked = validateJsonRpcRequest(method, params);
    if (checked.valid) return this.#connection.request(method, checked.value);
    const [{ path, message }] = checked.issues as [(typeof checked.issues)[number]];
    throw appError('ConfigurationError', `${message} (${path || '/'})`);
  }
}
