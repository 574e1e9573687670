import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import type { Bounds, EmbeddedFrame, Page, PageFrame, PageInput } from '../api.ts';
import type { BrowserFrame } from '../browser/frame.ts';
import { ignoreGone } from '../browser/pipe.ts';
import type { AppAddresses } from './app-addresses.ts';
import type { HostWindow } from './host-window.ts';
import type { IpcHub } from './ipc.ts';
import type { PageDocument } from './page-document.ts';
import { HangDetector } from './hang-detector.ts';
import { CrashLoopDetector } from './crash-loop-detector.ts';

export interface PageParts {
  addresses: AppAddresses;
  toLogicalAddress: (url: string) => string;
  ipc: IpcHub;
}

let lastId = 0;

/** Represents a window's page across its successive documents. */
export class HostPage implements Page {
  readonly id = ++lastId;
  address: string;
  isLoading = true;
  document: PageDocument | undefined;
  readonly #window: HostWindow;
  readonly #parts: PageParts;
  readonly #crashes = new CrashLoopDetector();
  readonly #hangDetector = new HangDetector();
  #frame: BrowserFrame | undefined;
  /** True while the blank page of a new or crashed window is still in the navigation history. */
  #hasStaleHistory = false;
  readonly #loaded = new Emitter();
  readonly #unloaded = new Emitter<{ documentId: string }>();
  readonly #crashed = new Emitter();
  readonly #navigated = new Emitter();
  readonly #frameNavigated = new Emitter<{ previousAddress: string; address: string }>();
  #hasHadDocument = false;

  readonly onLoaded = this.#loaded.on;
  readonly onUnloaded = this.#unloaded.on;
  readonly onCrashed = this.#crashed.on;
  readonly onNavigated = this.#navigated.on;
  readonly onFrameNavigated = this.#frameNavigated.on;

  constructor(window: HostWindow, address: string, parts: PageParts) {
    this.#window = window;
    this.address = address;
    this.#parts = parts;
  }

  /** Loads the page into a browser window. */
  async attach(frame: BrowserFrame): Promise<void> {
    this.#frame = frame;
    frame.onNavigated((url) => {
      this.address = this.#parts.addresses.read(url) ?? this.address;
    });
    frame.onFrameNavigated(({ previousUrl, url }) => {
      const { toLogicalAddress } = this.#parts;
      this.#frameNavigated.emit({
        previousAddress: toLogicalAddress(previousUrl),
        address: toLogicalAddress(url),
      });
    });
    frame.onCrashed(() => {
      this.#crashed.emit();
      // A page that keeps crashing is not reloaded automatically. The user can still reload it.
      if (!this.#crashes.isTooOften()) void this.load(this.address).catch(ignoreGone);
    });
    await this.load(this.address);
  }

  async load(address: string): Promise<void> {
    this.address = address;
    this.isLoading = true;
    this.#hasStaleHistory = true;
    if (this.#frame) await this.#frame.navigate(this.#parts.addresses.ticketUrl(this.#window));
    else this.send('~load', address);
  }

  async reload(options?: { ignoreCache?: boolean }): Promise<void> {
    this.isLoading = true;
    if (this.#frame) await this.#frame.reload(options);
    else this.send('~reload');
  }

  send(channel: string, ...args: unknown[]): void {
    if (this.document) this.#parts.ipc.send(this.document, channel, ...args);
  }

  async evaluate(script: string, options?: { withUserGesture?: boolean }): Promise<unknown> {
    return this.#needFrame().evaluate(script, options);
  }

  async evaluateIsolated(world: string, script: string): Promise<unknown> {
    return this.#needFrame().evaluate(script, { world });
  }

  async sendInput(input: PageInput): Promise<void> {
    await this.#needFrame().sendInput(input);
  }

  async capture(part?: Bounds): Promise<Uint8Array> {
    return this.#needFrame().capture(part);
  }

  async openDevTools(): Promise<void> {
    await this.#needFrame().openDevTools();
  }

  async frames(): Promise<PageFrame[]> {
    return this.#needFrame().listFrames();
  }

  embeddedFrames(): EmbeddedFrame[] {
    return this.#frame?.listEmbeddedFrames().map((frame) => this.#toLogicalFrame(frame)) ?? [];
  }

  onFrameResponse(prepare: Parameters<Page['onFrameResponse']>[0]): Dispose {
    const stop = this.#frame?.onFrameResponse((response) =>
      prepare({ ...response, frame: this.#toLogicalFrame(response.frame) }),
    );
    return () => stop?.();
  }

  /** Restarts the page if its scripts hang. */
  async checkForHang(): Promise<void> {
    const frame = this.#frame;
    if (!frame || this.isLoading) return;
    await this.#hangDetector.check({
      evaluate: (script) => frame.evaluate(script),
      isInspected: () => frame.isInspected(),
      crash: () => frame.crash(),
    });
  }

  /** Returns the path of the file that the page registered under `id`. */
  async filePath(id: number): Promise<string | null> {
    return (await this.#frame?.filePath(`window['~files'].get(${id})`)) ?? null;
  }

  /** Makes `document` the current one and closes its predecessor, whose socket may still be open. */
  enter(document: PageDocument): void {
    this.document?.close();
    this.document = document;
    this.address = document.address;
    this.isLoading = true;
    if (this.#hasHadDocument) this.#navigated.emit();
    this.#hasHadDocument = true;
    document.onClosed(() => {
      if (this.document === document) this.document = undefined;
      this.isLoading = true;
      this.#unloaded.emit({ documentId: document.documentId });
    });
  }

  markLoaded(): void {
    this.isLoading = false;
    if (this.#hasStaleHistory) void this.#frame?.forgetHistory().catch(ignoreGone);
    this.#hasStaleHistory = false;
    this.#loaded.emit();
  }

  #toLogicalFrame(frame: EmbeddedFrame): EmbeddedFrame {
    const { toLogicalAddress } = this.#parts;
    return {
      id: frame.id,
      get url() {
        return toLogicalAddress(frame.url);
      },
      get isGone() {
        return frame.isGone;
      },
      parent: frame.parent && this.#toLogicalFrame(frame.parent),
      evaluate: (script) => frame.evaluate(script),
    };
  }

  #needFrame(): BrowserFrame {
    if (this.#frame) return this.#frame;
    throw new CodedError('ANY_BROWSER_MODE', { details: { kind: 'shell' } });
  }
}
