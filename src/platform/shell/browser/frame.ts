import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { Bounds, Screen, WindowState } from '../api.ts';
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
}

/** One window of the browser with the page in it. */
export class BrowserFrame {
  readonly targetId: string;
  readonly #pipe: BrowserPipe;
  readonly #sessionId: string;
  readonly #windowId: number;
  readonly #closed = new Emitter();
  readonly #crashed = new Emitter();
  readonly #closeRequested = new Emitter();
  readonly #navigated = new Emitter<string>();
  #isLeaving = false;

  readonly onClosed = this.#closed.on;
  readonly onCrashed = this.#crashed.on;
  /** The page shows another URL, loaded or set by a script. */
  readonly onNavigated = this.#navigated.on;
  /** The person wants to close a window whose page holds it back. */
  readonly onCloseRequested = this.#closeRequested.on;

  static async attach(pipe: BrowserPipe, targetId: string): Promise<BrowserFrame> {
    const [{ sessionId }, { windowId }] = await Promise.all([
      pipe.send<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true }),
      pipe.send<{ windowId: number }>('Browser.getWindowForTarget', { targetId }),
    ]);
    const frame = new BrowserFrame(pipe, { targetId, sessionId, windowId });
    await frame.#send('Page.enable');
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
    const stop = pipe.onEvent((event) => this.#receive(event));
    this.onClosed(stop);
    pipe.onClosed(stop);
  }

  async navigate(url: string): Promise<void> {
    const { loaderId } = await this.#send<{ loaderId?: string }>('Page.navigate', { url });
    // Without one, only the fragment differed and nothing was loaded.
    if (!loaderId) await this.reload();
  }

  /** From here, "back" leads nowhere. */
  async forgetHistory(): Promise<void> {
    await this.#send('Page.resetNavigationHistory');
  }

  async reload(): Promise<void> {
    await this.#send('Page.reload');
  }

  /** `asPerson`: as if the person had just clicked, which some calls of a page need. */
  async evaluate(expression: string, options: { asPerson?: boolean } = {}): Promise<unknown> {
    const { result, exceptionDetails } = await this.#send<{
      result: { value?: unknown };
      exceptionDetails?: { text: string; exception?: { description?: string } };
    }>('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: options.asPerson,
    });
    if (!exceptionDetails) return result.value;
    throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  }

  /** Ends the page's process, also while a script of it runs and runs. */
  crash(): void {
    // The answer dies with the page.
    void this.#send('Page.crash').catch(ignoreGone);
  }

  /** Whether the developer tools are open, for this page or another. */
  async isInspected(): Promise<boolean> {
    const { targetInfos } = await this.#pipe.send<{ targetInfos: { url: string }[] }>(
      'Target.getTargets',
    );
    return targetInfos.some(({ url }) => url.startsWith('devtools:'));
  }

  /** The path behind the File that the expression yields. */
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

  async capture(): Promise<Uint8Array> {
    const { data } = await this.#send<{ data: string }>('Page.captureScreenshot');
    return Buffer.from(data, 'base64');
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
    // The browser refuses sizes for any other state, and a state together with a size.
    await this.setState('normal');
    await this.#setWindow({ left: x, top: y, width, height });
  }

  async setState(state: WindowState): Promise<void> {
    const current = await this.getWindow();
    if (current.state === state) return;
    // From one special state to another leads only over the normal one.
    if (current.state !== 'normal') await this.#setWindow({ windowState: 'normal' });
    if (state !== 'normal') await this.#setWindow({ windowState: state });
  }

  async focus(): Promise<void> {
    if ((await this.getWindow()).state === 'minimized') await this.setState('normal');
    await this.#send('Page.bringToFront');
  }

  /** Settles when it has closed; fails when it was closed or the browser gone before. */
  async close(): Promise<void> {
    const gone = new AbortController();
    this.onClosed(() => gone.abort());
    this.#pipe.onClosed(() => gone.abort());
    while (!gone.signal.aborted) {
      await this.#pipe.send('Target.closeTarget', { targetId: this.targetId });
      // A page that is just loading another document loses the request.
      await delay(300, gone.signal).catch(() => {
        // It has closed.
      });
    }
  }

  #send<Result = unknown>(method: string, params?: object): Promise<Result> {
    return this.#pipe.send<Result>(method, params, this.#sessionId);
  }

  async #setWindow(bounds: object): Promise<void> {
    await this.#pipe.send('Browser.setWindowBounds', { windowId: this.#windowId, bounds });
  }

  #receive({ method, params, sessionId }: BrowserEvent): void {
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

  #receiveOfPage(method: string, { type, frameId }: PageFacts): void {
    // The top frame has the id of its target; frames inside do not matter here.
    if (frameId !== this.targetId) return;
    switch (method) {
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

  /** Loading something else may go on. Closing is refused first, so that the page can still ask. */
  async #answerLeaving(): Promise<void> {
    const accept = this.#isLeaving;
    try {
      await this.#send('Page.handleJavaScriptDialog', { accept });
      // The page has heard the refusal once it answers; to load anything before that would hang it.
      if (!accept) await this.evaluate('0');
    } catch {
      // The person was quicker to answer it.
      return;
    }
    if (!accept) this.#closeRequested.emit();
  }
}
