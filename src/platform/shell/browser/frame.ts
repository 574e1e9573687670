import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { Bounds, EmbeddedFrame, PageFrame, PageInput, Screen, WindowState } from '../api.ts';
import { isDevToolsUrl } from './dev-tools.ts';
import type { FrameResponses } from './frame-responses.ts';
import { toInputEvents } from './input-events.ts';
import { InnerFrames } from './inner-frames.ts';
import { type BrowserEvent, type BrowserPipe, ignoreGone } from './pipe.ts';

interface WindowFacts {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: WindowState;
}

interface ScreenFacts {
  left: number;
  top: number;
  width: number;
  height: number;
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
  devicePixelRatio: number;
  isPrimary: boolean;
}

interface TargetFacts {
  targetId?: string;
  targetInfo?: { targetId: string; url: string };
}

interface PageFacts {
  type?: string;
  frameId?: string;
  frame?: PageFrame;
}

interface FrameTree {
  frame: PageFrame;
  childFrames?: FrameTree[];
}

/** Controls one browser window and its page. */
export class BrowserFrame {
  readonly targetId: string;
  readonly #pipe: BrowserPipe;
  readonly #sessionId: string;
  readonly #windowId: number;
  readonly #closed = new Emitter();
  readonly #crashed = new Emitter();
  readonly #closeRequested = new Emitter();
  readonly #navigated = new Emitter<string>();
  readonly #innerFrames: InnerFrames;
  #isLeaving = false;
  #hasBegunLoad = false;

  readonly onClosed = this.#closed.on;
  readonly onCrashed = this.#crashed.on;
  /** Fires when the page's URL changes, by a load or by a script. */
  readonly onNavigated = this.#navigated.on;
  /** Fires when a frame inside the page shows another document. */
  readonly onFrameNavigated: InnerFrames['onNavigated'];
  /** Returns the frames inside the page, those of other sites included. */
  readonly listEmbeddedFrames = (): EmbeddedFrame[] => this.#innerFrames.list();
  readonly onFrameResponse: FrameResponses['add'] = (prepare) =>
    this.#innerFrames.responses.add(prepare);
  /** Fires when the user tries to close a window whose page blocks closing. */
  readonly onCloseRequested = this.#closeRequested.on;

  static async attach(pipe: BrowserPipe, targetId: string): Promise<BrowserFrame> {
    const [{ sessionId }, { windowId }] = await Promise.all([
      pipe.send<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true }),
      pipe.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId }),
    ]);
    const frame = new BrowserFrame(pipe, { targetId, sessionId, windowId });
    // The answer waits for the page's process. Later commands run in their order, so they need not wait for it.
    frame.#innerFrames.follow(sessionId).catch(ignoreGone);
    return frame;
  }

  private constructor(
    pipe: BrowserPipe,
    ids: { targetId: string; sessionId: string; windowId: number },
  ) {
    this.#pipe = pipe;
    this.targetId = ids.targetId;
    this.#sessionId = ids.sessionId;
    this.#windowId = ids.windowId;
    this.#innerFrames = new InnerFrames(pipe, ids);
    this.onFrameNavigated = this.#innerFrames.onNavigated;
    this.#innerFrames.onInput((script) => void this.evaluate(script).catch(ignoreGone));
    const stop = pipe.onEvent((event) => this.#receive(event));
    this.onClosed(stop);
    pipe.onClosed(stop);
  }

  async navigate(url: string): Promise<void> {
    this.#hasBegunLoad = true;
    // The browser replies after the previous page has agreed to leave.
    const { loaderId } = await this.#send<{ loaderId?: string }>('Page.navigate', { url });
    this.#hasBegunLoad = false;
    // No loader id means that only the fragment differed, so nothing was loaded.
    if (!loaderId) await this.reload();
  }

  /** Clears the navigation history. */
  async forgetHistory(): Promise<void> {
    await this.#send('Page.resetNavigationHistory');
  }

  async reload({ ignoreCache = false } = {}): Promise<void> {
    this.#hasBegunLoad = true;
    await this.#send('Page.reload', { ignoreCache });
  }

  /**
   * Evaluates an expression in the page. `withUserGesture` simulates a click, which some web APIs require. `world` keeps
   * it apart from the page's own scripts.
   */
  async evaluate(
    expression: string,
    options: { withUserGesture?: boolean; world?: string } = {},
  ): Promise<unknown> {
    const { world } = options;
    const contextId = world === undefined ? undefined : await this.#enterWorld(world);
    const userGesture = options.withUserGesture;
    return this.#pipe.evaluate(expression, this.#sessionId, { userGesture, contextId });
  }

  /** Kills the page's process, even while a script is looping. */
  crash(): void {
    // The page dies before it can reply.
    void this.#send('Page.crash').catch(ignoreGone);
  }

  /** Returns whether the developer tools are open for any page. */
  async isInspected(): Promise<boolean> {
    const { targetInfos } = await this.#pipe.send<{ targetInfos: { url: string }[] }>(
      'Target.getTargets',
    );
    return targetInfos.some(({ url }) => isDevToolsUrl(url));
  }

  /** Returns the path of the `File` that the expression evaluates to. */
  async filePath(expression: string): Promise<string | null> {
    const { result } = await this.#send<{ result: { objectId?: string } }>('Runtime.evaluate', {
      expression,
    });
    if (!result.objectId) return null;
    const { path } = await this.#send<{ path: string }>('DOM.getFileInfo', {
      objectId: result.objectId,
    });
    return path || null;
  }

  async openDevTools(): Promise<void> {
    await this.#pipe.send('Target.openDevTools', { targetId: this.targetId });
  }

  async listFrames(): Promise<PageFrame[]> {
    const { frameTree } = await this.#send<{ frameTree: FrameTree }>('Page.getFrameTree');
    return flattenFrames(frameTree);
  }

  async capture(part?: Bounds): Promise<Uint8Array> {
    const clip = part && { ...part, scale: 1 };
    const { data } = await this.#send<{ data: string }>('Page.captureScreenshot', { clip });
    return Buffer.from(data, 'base64');
  }

  async sendInput(input: PageInput): Promise<void> {
    for (const [method, event] of toInputEvents(input)) await this.#send(method, event);
  }

  async screens(): Promise<Screen[]> {
    const facts = await this.#send<{ screenInfos: ScreenFacts[] }>('Emulation.getScreenInfos');
    return facts.screenInfos.map((screen) => ({
      bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
      workArea: {
        x: screen.availLeft,
        y: screen.availTop,
        width: screen.availWidth,
        height: screen.availHeight,
      },
      scale: screen.devicePixelRatio,
      isPrimary: screen.isPrimary,
    }));
  }

  async getWindow(): Promise<{ bounds: Bounds; state: WindowState }> {
    const { bounds } = await this.#pipe.send<{ bounds: WindowFacts }>('Browser.getWindowBounds', {
      windowId: this.#windowId,
    });
    const { left: x, top: y, width, height, windowState: state } = bounds;
    return { bounds: { x, y, width, height }, state };
  }

  async setBounds({ x, y, width, height }: Partial<Bounds>): Promise<void> {
    // The browser accepts bounds only in the normal state, and never together with a state.
    await this.setState('normal');
    await this.#setWindow({ left: x, top: y, width, height });
  }

  async setState(state: WindowState): Promise<void> {
    const current = await this.getWindow();
    if (current.state === state) return;
    // The browser switches between special states only by way of the normal one, except that it minimises a maximised
    // window, which is maximised again when it comes back.
    const isDirect = current.state === 'maximized' && state === 'minimized';
    if (current.state !== 'normal' && !isDirect) await this.#setWindow({ windowState: 'normal' });
    if (state !== 'normal') await this.#setWindow({ windowState: state });
  }

  async focus(): Promise<void> {
    if ((await this.getWindow()).state === 'minimized') await this.setState('normal');
    await this.#send('Page.bringToFront');
  }

  /** Closes the window. Rejects if the window or the browser was already gone. */
  async close(): Promise<void> {
    const gone = new AbortController();
    this.onClosed(() => gone.abort());
    this.#pipe.onClosed(() => gone.abort());
    while (!gone.signal.aborted) {
      await this.#pipe.send('Target.closeTarget', { targetId: this.targetId });
      // Repeat the request, because a page that is navigating drops it.
      await delay(300, gone.signal).catch(() => {
        // The window has closed.
      });
    }
  }

  /** The browser returns the same context for the same name until another document loads. */
  async #enterWorld(worldName: string): Promise<number> {
    const { executionContextId } = await this.#send<{ executionContextId: number }>(
      'Page.createIsolatedWorld',
      { frameId: this.targetId, worldName },
    );
    return executionContextId;
  }

  #send<Result = unknown>(method: string, params?: object): Promise<Result> {
    return this.#pipe.send<Result>(method, params, this.#sessionId);
  }

  async #setWindow(bounds: object): Promise<void> {
    await this.#pipe.send('Browser.setWindowBounds', { windowId: this.#windowId, bounds });
  }

  #receive(event: BrowserEvent): void {
    this.#innerFrames.receive(event);
    const { method, params, sessionId } = event;
    if (sessionId === this.#sessionId) {
      this.#receiveOfPage(method, params as PageFacts);
      return;
    }
    const { targetId, targetInfo } = params as TargetFacts;
    if (method === 'Target.targetInfoChanged') {
      if (targetInfo?.targetId === this.targetId) this.#navigated.emit(targetInfo.url);
    } else if (targetId === this.targetId) {
      if (method === 'Target.targetDestroyed') this.#closed.emit();
      if (method === 'Target.targetCrashed') this.#crashed.emit();
    }
  }

  #receiveOfPage(method: string, { type, frame, frameId = frame?.id }: PageFacts): void {
    // The top frame has the id of its target. Events of inner frames are ignored.
    if (frameId !== this.targetId) return;
    switch (method) {
      case 'Page.frameNavigated':
        this.#hasBegunLoad = false;
        return;
      case 'Page.frameStartedNavigating':
      case 'Page.frameRequestedNavigation':
        this.#isLeaving = true;
        return;
      case 'Page.frameStoppedLoading':
      case 'Page.frameClearedScheduledNavigation':
        this.#isLeaving = false;
        return;
      case 'Page.javascriptDialogOpening':
        if (type === 'beforeunload') void this.#answerLeaving();
        return;
      default:
    }
  }

  /**
   * Handles the page's "beforeunload" dialog. Navigation is allowed; closing is refused so that the closing
   * handlers can run first.
   */
  async #answerLeaving(): Promise<void> {
    // On a busy computer, the end of the previous load can be reported only after the next one has begun.
    const accept = this.#isLeaving || this.#hasBegunLoad;
    this.#hasBegunLoad = false;
    try {
      await this.#send('Page.handleJavaScriptDialog', { accept });
      // Wait until the page has processed the refusal, because navigating earlier would hang it.
      if (!accept) await this.evaluate('0');
    } catch {
      // The user has already dismissed the dialog.
      return;
    }
    if (!accept) this.#closeRequested.emit();
  }
}

function flattenFrames({ frame: { id, url }, childFrames = [] }: FrameTree): PageFrame[] {
  return [{ id, url }, ...childFrames.flatMap(flattenFrames)];
}
