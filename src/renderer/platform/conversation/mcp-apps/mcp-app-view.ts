import { canKeepDocuments, type FramedView } from '#renderer/platform/embedded-apps/view-frames.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { McpAppFrame } from '#shared/embedded-apps/mcp-app-frames.ts';
import { FrameConnection } from './frame-connection.ts';
import { buildFrameContext, type DisplayMode, type FrameEnvironment } from './frame-context.ts';
import {
  initialMcpAppFrameState,
  type McpAppFrameAction,
  type McpAppFrameState,
  reduceMcpAppFrameState,
} from './frame-state.ts';
import { followReadySignal } from './use-ready-signal.ts';

const readyDeadlineMs = 30_000;
const initialHeight = 240;
const maxHeight = 720;

export interface McpAppViewState {
  /** Undefined until the main process has answered, and null if there is no such view. */
  readonly opened: McpAppFrame | null | undefined;
  /** Why the view could not be opened. */
  readonly failure: unknown;
  /** Whether its document can be shown. */
  readonly document: McpAppFrameState;
  readonly height: number;
  /** The size that the view or the user has chosen. */
  readonly displayMode: DisplayMode;
}

export const initialViewState: McpAppViewState = {
  opened: undefined,
  failure: undefined,
  document: initialMcpAppFrameState,
  height: initialHeight,
  displayMode: 'inline',
};

interface McpAppViewOptions {
  readonly subChatId: string;
  readonly rpc: RpcApi;
  readonly environment: FrameEnvironment;
  /** Opens the view in the main process. Returns null if there is none. */
  readonly open: () => Promise<McpAppFrame | null>;
}

/** A view that a connector or a package has published, in its frame. */
export class McpAppView implements FramedView {
  readonly frame = document.createElement('iframe');
  readonly #options: McpAppViewOptions;
  readonly #changes = new Emitter();
  readonly onChanged = this.#changes.on;
  readonly #end = new AbortController();
  #state: McpAppViewState;
  #environment: FrameEnvironment;
  #connection: FrameConnection | undefined;
  #isVisible = false;
  #isUsed = false;
  /** Adds a text to the message box of the conversation that the user sees. */
  suggestText: (text: string) => void = () => undefined;

  constructor(options: McpAppViewOptions) {
    this.#options = options;
    this.#environment = options.environment;
    this.#state = { ...initialViewState, displayMode: options.environment.displayMode };
    this.frame.setAttribute('sandbox', 'allow-scripts allow-same-origin allow-forms');
    this.frame.className = 'min-h-0 w-full flex-1 border-0';
    const noteUse = (): void => {
      this.#isUsed ||= document.activeElement === this.frame;
    };
    // If the focus comes from another frame, the first event is missing, and the second may be early or missing too. The
    // third one comes when the pointer leaves the frame.
    for (const type of ['blur', 'framepointerdown', 'pointerover']) {
      window.addEventListener(type, noteUse, { signal: this.#end.signal });
    }
  }

  readonly getState = (): McpAppViewState => this.#state;

  /** Returns whether the user has worked in the view, and moving its frame would keep what they have begun. */
  get isWorthKeeping(): boolean {
    return this.#isUsed && this.#state.document.status === 'ready' && canKeepDocuments();
  }

  /** Undefined until the document is being loaded. */
  get connection(): FrameConnection | undefined {
    return this.#connection;
  }

  readonly load = (): void => {
    this.#options.open().then(
      (opened) => {
        if (this.#end.signal.aborted) this.#releaseRoute(opened);
        else this.#show(opened);
      },
      (failure: unknown) => this.#change({ failure: failure ?? new Error('No view') }),
    );
  };

  #show(opened: McpAppFrame | null): void {
    this.#change({ opened });
    if (!opened) return;
    const { subChatId, rpc } = this.#options;
    const { signal } = this.#end;
    const report = (action: McpAppFrameAction): void =>
      this.#change({ document: reduceMcpAppFrameState(this.#state.document, action) });
    const markReady = (): void => report({ type: 'bridge-ready' });
    const timeout = t('chat.mcpApp.timeout');
    // A document without a bridge is shown too: it has nothing to say, but much to show.
    signal.addEventListener('abort', followReadySignal(this.frame, markReady));
    const waitForBridge = (): void => report({ type: 'iframe-loaded', requiresBridge: true });
    this.frame.addEventListener('load', waitForBridge, { signal });
    const deadline = setTimeout(
      () => report({ type: 'ready-timeout', message: timeout }),
      readyDeadlineMs,
    );
    signal.addEventListener('abort', () => clearTimeout(deadline));
    this.#connection = new FrameConnection({
      iframe: this.frame,
      frame: opened,
      subChatId,
      rpc,
      hostContext: this.#readContext(),
      isVisible: () => this.#isVisible,
      onReady: markReady,
      onFailed: () => report({ type: 'unavailable', message: timeout }),
      onLost: () => report({ type: 'unavailable', message: t('chat.mcpApp.stopped') }),
      onResize: (wanted) => this.#change({ height: Math.min(maxHeight, Math.max(1, wanted)) }),
      suggestText: (text) => {
        // An enlarged view covers the message box.
        this.setDisplayMode('inline');
        this.suggestText(text);
      },
      setDisplayMode: this.setDisplayMode,
    });
    const resized = new ResizeObserver(() => this.#tellContext());
    resized.observe(this.frame);
    signal.addEventListener('abort', () => resized.disconnect());
  }

  readonly setDisplayMode = (displayMode: DisplayMode): DisplayMode => {
    this.#change({ displayMode });
    return displayMode;
  };

  /** Names the view for screen readers. */
  setTitle(title = ''): void {
    this.frame.title = title;
  }

  setEnvironment(environment: FrameEnvironment): void {
    this.#environment = environment;
    this.#tellContext();
  }

  /** While the user does not see the view, it can do nothing in their name. */
  setVisible(isVisible: boolean): void {
    this.#isVisible = isVisible;
    if (!isVisible) this.setDisplayMode('inline');
  }

  /** Returns false if the view no longer works, for example because its connector was replaced. */
  async isCurrent(): Promise<boolean> {
    const { opened } = this.#state;
    if (!opened) return true;
    const { embed } = this.#options.rpc;
    // Without an answer, the view may still have what the user began.
    return embed.isMcpAppFrameCurrent.query({ routeId: opened.routeId }).catch(() => true);
  }

  /** A view does not say whether it holds unsaved work. */
  async canSuspend(): Promise<boolean> {
    return true;
  }

  async release(): Promise<void> {
    this.#end.abort();
    // The view may still save something, so its frame and its route go last.
    await this.#connection?.release();
    this.frame.remove();
    this.#releaseRoute(this.#state.opened);
  }

  #releaseRoute(opened: McpAppFrame | null | undefined): void {
    if (!opened) return;
    const { routeId } = opened;
    const { embed } = this.#options.rpc;
    // After a sign-out the main process has forgotten the route by itself.
    embed.releaseAuthenticatedFrameRoute.mutate({ routeId }).catch(() => undefined);
  }

  #tellContext(): void {
    this.#connection?.setHostContext(this.#readContext());
  }

  #readContext() {
    return buildFrameContext({ ...this.#environment, frame: this.frame });
  }

  #change(change: Partial<McpAppViewState>): void {
    if (this.#end.signal.aborted) return;
    this.#state = { ...this.#state, ...change };
    this.#changes.emit();
  }
}
