import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import type { Page } from '../api.ts';
import type { BrowserFrame } from '../browser/frame.ts';
import { ignoreGone } from '../browser/pipe.ts';
import type { AppAddresses } from './app-addresses.ts';
import type { HostWindow } from './host-window.ts';
import type { IpcHub } from './ipc.ts';
import type { PageDocument } from './page-document.ts';
import { PagePulse } from './page-pulse.ts';
import { Recurrence } from './recurrence.ts';

export interface PageParts {
  addresses: AppAddresses;
  ipc: IpcHub;
}

let lastId = 0;

/** What a window shows: one document after the other. */
export class HostPage implements Page {
  readonly id = ++lastId;
  address: string;
  isLoading = true;
  document: PageDocument | undefined;
  readonly #window: HostWindow;
  readonly #parts: PageParts;
  readonly #crashes = new Recurrence();
  readonly #pulse = new PagePulse();
  #frame: BrowserFrame | undefined;
  /** The empty page of a new window, or one that crashed, still lies behind "back". */
  #hasStaleHistory = false;
  readonly #loaded = new Emitter();
  readonly #unloaded = new Emitter<{ documentId: string }>();
  readonly #crashed = new Emitter();
  readonly #navigated = new Emitter();
  #hasHadDocument = false;

  readonly onLoaded = this.#loaded.on;
  readonly onUnloaded = this.#unloaded.on;
  readonly onCrashed = this.#crashed.on;
  readonly onNavigated = this.#navigated.on;

  constructor(window: HostWindow, address: string, parts: PageParts) {
    this.#window = window;
    this.address = address;
    this.#parts = parts;
  }

  /** Moves the page into a window of the browser. */
  async attach(frame: BrowserFrame): Promise<void> {
    this.#frame = frame;
    frame.onNavigated((url) => {
      this.address = this.#parts.addresses.read(url) ?? this.address;
    });
    frame.onCrashed(() => {
      this.#crashed.emit();
      // A page that cannot live is left to the person, who can still reload it.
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

  async reload(): Promise<void> {
    this.isLoading = true;
    if (this.#frame) await this.#frame.reload();
    else this.send('~reload');
  }

  send(channel: string, ...args: unknown[]): void {
    if (this.document) this.#parts.ipc.send(this.document, channel, ...args);
  }

  async evaluate(script: string): Promise<unknown> {
    return this.#needFrame().evaluate(script);
  }

  async capture(): Promise<Uint8Array> {
    return this.#needFrame().capture();
  }

  /** Brings the page back if its scripts hang. */
  async feelPulse(): Promise<void> {
    const frame = this.#frame;
    if (!frame || this.isLoading) return;
    await this.#pulse.feel({
      evaluate: (script) => frame.evaluate(script),
      isInspected: () => frame.isInspected(),
      crash: () => frame.crash(),
    });
  }

  /** The path behind a file that the page has put aside under the id. */
  async filePath(id: number): Promise<string | null> {
    return (await this.#frame?.filePath(`window['~files'].get(${id})`)) ?? null;
  }

  /** A document has come in; the one before it is gone, even if its socket does not know yet. */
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

  #needFrame(): BrowserFrame {
    if (this.#frame) return this.#frame;
    throw new CodedError('ANY_BROWSER_MODE', { details: { kind: 'shell' } });
  }
}
