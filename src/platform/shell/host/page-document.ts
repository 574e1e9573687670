import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import { Emitter } from '#shared/async/emitter.ts';
import type { Page, Sender, ShellWindow } from '../api.ts';
import { newSecret } from './admission.ts';

/** Represents one document of the application's pages, from its first request until its socket closes. */
export class PageDocument implements Sender {
  readonly documentId = randomUUID();
  /** Authenticates this document's requests. The page keeps it only in memory. */
  readonly key = newSecret();
  readonly window: ShellWindow;
  readonly address: string;
  readonly #closed = new Emitter();
  #isCurrent = true;
  #socket: WebSocket | undefined;
  /** Buffers messages until the page has opened its socket. */
  #early: (string | Uint8Array)[] = [];

  constructor(window: ShellWindow, address: string) {
    this.window = window;
    this.address = address;
  }

  get page(): Page {
    return this.window.page;
  }

  get isCurrent(): boolean {
    return this.#isCurrent;
  }

  get waitingBytes(): number {
    return this.#socket?.bufferedAmount ?? 0;
  }

  get isConnected(): boolean {
    return this.#socket !== undefined;
  }

  readonly onClosed = this.#closed.on;

  connect(socket: WebSocket): void {
    this.#socket = socket;
    socket.once('close', () => this.close());
    for (const frame of this.#early.splice(0)) socket.send(frame);
  }

  post(frame: string | Uint8Array): void {
    if (!this.#isCurrent) return;
    if (this.#socket) this.#socket.send(frame);
    else this.#early.push(frame);
  }

  close(): void {
    if (!this.#isCurrent) return;
    this.#isCurrent = false;
    this.#socket?.terminate();
    this.#closed.emit();
  }
}
