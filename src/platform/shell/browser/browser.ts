import { spawn, type ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { delay } from '#shared/async/abort.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError } from '#shared/errors.ts';
import type { Bounds, BrowserProcess, BrowserProxy, GraphicsAdapterInfo, Screen } from '../api.ts';
import { DevToolsWatch } from './dev-tools.ts';
import {
  appOrigin,
  blankAddress,
  browserEnvironment,
  browserFlags,
  type BrowserOptions,
} from './flags.ts';
import { BrowserFrame } from './frame.ts';
import { restrictBrowser } from './preferences.ts';
import { BrowserPipe, type BrowserEvent, ignoreGone } from './pipe.ts';
import { untilProfileIsFree } from './profile-lock.ts';
import { BrowserSiteStorage } from './site-storage.ts';

interface Running {
  process: ChildProcess;
  pipe: BrowserPipe;
  proxy: BrowserProxy | undefined;
  devTools: DevToolsWatch;
}

interface Target {
  targetId: string;
  url: string;
  openerId?: string;
}

/** The first start after a boot can take half a minute. A browser that takes longer waits for something in vain. */
const longestLaunchMs = 60_000;

/**
 * Manages our own browser process. With a display it starts with its first window and exits with its last; the
 * next window starts it again.
 */
export class Browser {
  readonly #options: BrowserOptions;
  readonly #frames = new Map<string, BrowserFrame>();
  readonly #strays = new Set<string>();
  readonly #launched = new Emitter();
  readonly #lost = new Emitter();
  readonly #gpuFailed = new Emitter();
  readonly #strayLink = new Emitter<string>();
  readonly #queue = new KeyedMutex();
  #running: Running | undefined;
  /** Settles when the previous process has released the profile directory, with its exit code. */
  #ended: Promise<unknown> = Promise.resolve();
  /** The window that the browser opened at launch, kept for the first request. */
  #spare: BrowserFrame | undefined;
  #lastBlank = 0;
  #isClosing = false;

  /** Fires when a process has been launched, which then takes a while to start. */
  readonly onLaunched = this.#launched.on;
  readonly sites = new BrowserSiteStorage(() => this.#queue.run('', () => this.#ensureRunning()));
  /** Fires when the process exits while it has windows. */
  readonly onLost = this.#lost.on;
  /** Fires when the GPU process has crashed. The browser then starts another one, or exits. */
  readonly onGpuFailed = this.#gpuFailed.on;
  /** Fires when a page opens a URL in a new window. */
  readonly onStrayLink = this.#strayLink.on;

  constructor(options: BrowserOptions) {
    this.#options = options;
  }

  async start(): Promise<void> {
    await this.#queue.run('', () => this.#ensureRunning());
  }

  async graphicsAdapters(): Promise<GraphicsAdapterInfo[]> {
    const pipe = await this.#queue.run('', () => this.#ensureRunning());
    const { gpu } = await pipe.send<{ gpu: { devices: GraphicsAdapterInfo[] } }>(
      'SystemInfo.getInfo',
    );
    return gpu.devices;
  }

  async processes(): Promise<BrowserProcess[]> {
    const { processInfo } = (await this.#running?.pipe.send<{
      processInfo: { id: number; type: string }[];
    }>('SystemInfo.getProcessInfo')) ?? { processInfo: [] };
    return processInfo.map(({ id, type }) => ({ pid: id, type }));
  }

  open(bounds: Partial<Bounds> = {}): Promise<BrowserFrame> {
    return this.#queue.run('', async () => {
      await this.#endWithOldProxy();
      const pipe = await this.#ensureRunning();
      const frame = this.#spare ?? (await this.#openFrame(pipe));
      this.#spare = undefined;
      this.#frames.set(frame.targetId, frame);
      frame.onClosed(() => this.#release(frame));
      if (Object.keys(bounds).length > 0) await frame.setBounds(bounds);
      return frame;
    });
  }

  /** Returns the displays as a page sees them. */
  async screens(): Promise<Screen[]> {
    await this.start();
    const [frame = this.#spare] = this.#frames.values();
    return frame ? frame.screens() : [];
  }

  /** Whether the developer tools are open for one of our pages. */
  get isInspected(): boolean {
    return this.#running?.devTools.isOpen === true;
  }

  /**
   * Opens a URL that is not ours in a context that is isolated from the application's storage. Returns the function that
   * closes the context's windows.
   */
  async openOutside(url: string): Promise<() => Promise<void>> {
    const pipe = await this.#queue.run('', () => this.#ensureRunning());
    const context = await pipe.send<{ browserContextId: string }>('Target.createBrowserContext');
    await pipe.send('Target.createTarget', { url, newWindow: true, ...context });
    return async () => {
      await pipe.send('Target.disposeBrowserContext', context);
    };
  }

  /** Returns whether the user has quit the browser that was just lost, as ⌘Q does on macOS. */
  async hasBeenQuit(): Promise<boolean> {
    return (await this.#ended) === 0;
  }

  /** Shows the URL in a small window, centred on the first window, until `signal` aborts. */
  async openPopup(
    url: string,
    { width, height }: Pick<Bounds, 'width' | 'height'>,
    signal: AbortSignal,
  ): Promise<void> {
    const [parent] = this.#frames.values();
    const area = (await parent?.getWindow())?.bounds;
    const position = area && {
      x: Math.round(area.x + (area.width - width) / 2),
      y: Math.round(area.y + Math.max(0, area.height - height) / 2),
    };
    const frame = await this.open({ ...position, width, height });
    const close = (): void => void frame.close().catch(ignoreGone);
    if (signal.aborted) return close();
    signal.addEventListener('abort', close, { once: true });
    await frame.navigate(url);
  }

  async close(): Promise<void> {
    this.#isClosing = true;
    await this.#queue.run('', () => this.#end());
  }

  /**
   * Forgets a closed window. After the last one the browser is closed at once, so that the next window never
   * meets a process that is exiting.
   */
  #release(frame: BrowserFrame): void {
    this.#frames.delete(frame.targetId);
    if (this.#frames.size > 0 || this.#options.isHeadless) return;
    void this.#queue.run('', () => (this.#frames.size > 0 ? undefined : this.#end()));
  }

  /** Closes the browser gracefully, because killing it loses recent writes to page storage. */
  async #end(): Promise<void> {
    if (!this.#running) return;
    const { process, pipe } = this.#running;
    void pipe.send('Browser.close').catch(ignoreGone);
    await withDeadline(5000, () => this.#ended).catch(() => process.kill('SIGKILL'));
  }

  /** Ends a browser that has shown no window yet, if another proxy was set since its start. */
  async #endWithOldProxy(): Promise<void> {
    const proxy = this.#options.getProxy?.();
    if (!this.#spare || JSON.stringify(this.#running?.proxy) === JSON.stringify(proxy)) return;
    await this.#end();
    this.#running = undefined;
    this.#spare = undefined;
  }

  async #ensureRunning(): Promise<BrowserPipe> {
    if (this.#isClosing) throw new CodedError('BROWSER_GONE');
    for (let attempt = 1; ; attempt++) {
      try {
        return (this.#running ?? (await this.#launch())).pipe;
      } catch (error) {
        const hasHung = error instanceof CodedError && error.cause instanceof DeadlineError;
        // Retry, because the browser of a killed instance may hold the profile a moment longer.
        if (attempt === 5 || hasHung) throw error;
        await delay(300);
      }
    }
  }

  async #launch(): Promise<Running> {
    await this.#ended;
    const { binary, profileDirectory } = this.#options;
    await untilProfileIsFree(profileDirectory);
    const proxy = this.#options.getProxy?.();
    restrictBrowser(profileDirectory);
    const process = spawn(binary, browserFlags(this.#options), {
      env: browserEnvironment(this.#options),
      // A separate process group keeps Ctrl+C from reaching the browser, so that we can close it gracefully.
      detached: true,
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    });
    let complaints = '';
    process.stderr?.on('data', (chunk: Buffer) => {
      const text = chunk.toString();
      complaints = (complaints + text).slice(-2000);
      if (text.includes('GPU process exited unexpectedly')) this.#gpuFailed.emit();
    });
    this.#ended = new Promise((resolve) => {
      process.once('exit', resolve);
      process.once('error', (error) => {
        complaints += error.message;
        resolve(error);
      });
    });
    const pipe = new BrowserPipe(process.stdio[3] as Writable, process.stdio[4] as Readable);
    pipe.onEvent((event) => this.#receive(pipe, event));
    pipe.onClosed(() => this.#forget(pipe));
    const running = { process, pipe, proxy, devTools: new DevToolsWatch(pipe) };
    this.#running = running;
    this.#launched.emit();
    try {
      this.#spare = await withDeadline(longestLaunchMs, () => this.#findFirstFrame(pipe));
      return running;
    } catch (cause) {
      this.#running = undefined;
      process.kill('SIGKILL');
      const details = { kind: 'browser', reason: complaints };
      throw new CodedError('BROWSER_NOT_STARTED', { details, cause });
    }
  }

  async #findFirstFrame(pipe: BrowserPipe): Promise<BrowserFrame> {
    const [first] = await Promise.all([
      this.#options.isHeadless ? createTarget(pipe) : nextTarget(pipe, blankAddress),
      pipe.send('Target.setDiscoverTargets', {
        discover: true,
        // The developer tools are of the other type.
        filter: [{ type: 'page' }, { type: 'other' }],
      }),
      ...grantPermissions(pipe),
    ]);
    return BrowserFrame.attach(pipe, first);
  }

  async #openFrame(pipe: BrowserPipe): Promise<BrowserFrame> {
    if (this.#options.isHeadless) return BrowserFrame.attach(pipe, await createTarget(pipe));
    const [opener] = this.#frames.values();
    if (!opener) throw new CodedError('BROWSER_GONE');
    // Only a page can open a window without tabs and address bar.
    const url = `${blankAddress}?${++this.#lastBlank}`;
    const [targetId] = await Promise.all([
      nextTarget(pipe, url),
      opener.evaluate(`void open('${url}', '_blank', 'popup,noopener')`, { withUserGesture: true }),
    ]);
    return BrowserFrame.attach(pipe, targetId);
  }

  #receive(pipe: BrowserPipe, { method, params }: BrowserEvent): void {
    if (method !== 'Target.targetCreated' && method !== 'Target.targetInfoChanged') return;
    const { targetId, url, openerId = '' } = (params as { targetInfo: Target }).targetInfo;
    if (!this.#frames.has(openerId) || this.#frames.has(targetId)) return;
    if (url === '' || url.startsWith(blankAddress) || this.#strays.has(targetId)) return;
    this.#strays.add(targetId);
    void pipe.send('Target.closeTarget', { targetId }).catch(ignoreGone);
    this.#strayLink.emit(url);
  }

  #forget(pipe: BrowserPipe): void {
    if (this.#running?.pipe !== pipe) return;
    this.#running = undefined;
    this.#spare = undefined;
    const hadFrames = this.#frames.size > 0;
    this.#frames.clear();
    if (hadFrames && !this.#isClosing) this.#lost.emit();
  }
}

async function createTarget(pipe: BrowserPipe): Promise<string> {
  const window = { url: blankAddress, newWindow: true };
  return (await pipe.send<{ targetId: string }>('Target.createTarget', window)).targetId;
}

function nextTarget(pipe: BrowserPipe, url: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const stopWaiting = pipe.onClosed(() => reject(new CodedError('BROWSER_GONE')));
    const stop = pipe.onEvent(({ method, params }) => {
      if (method !== 'Target.targetCreated' && method !== 'Target.targetInfoChanged') return;
      const { targetInfo } = params as { targetInfo: Target };
      if (targetInfo.url !== url) return;
      stop();
      stopWaiting();
      resolve(targetInfo.targetId);
    });
  });
}

/** Grants the application's pages the permissions that a desktop program has. */
function grantPermissions(pipe: BrowserPipe): Promise<unknown>[] {
  return ['clipboard-read', 'clipboard-write', 'microphone', 'notifications'].map((name) =>
    pipe.send('Browser.setPermission', {
      permission: { name },
      setting: 'granted',
      origin: appOrigin,
    }),
  );
}
