import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { Emitter } from '#shared/async/emitter.ts';
import type { GuestViewAction, GuestViewEvent, GuestViewState } from '#shared/guest-view.ts';
import { silentLogger } from '#shared/logger.ts';
import type { Channel } from '#shared/rpc/channel.ts';
import type { Page, Sender } from '../../api.ts';
import { findBrowser } from '../../browser/find.ts';
import type { Guest } from '../api.ts';
import { ShellGuests } from '../guests.ts';

type Copied = Extract<GuestViewEvent, { type: 'copied' }>;

/** Stands for a page of ours that shows one guest. */
export class TestView {
  state: GuestViewState | null = null;
  pictures = 0;
  cursor = '';
  copied: Copied | undefined;
  readonly #post: (action: GuestViewAction) => void;

  constructor(
    channel: { post: (message: unknown) => void; listen: Emitter<unknown>['on'] },
    view: number,
  ) {
    this.#post = (action) => channel.post({ ...action, view });
    channel.listen((message) => {
      const event = message as GuestViewEvent;
      if (event.view !== view) return;
      if (event.type === 'state') this.state = event.state;
      if (event.type === 'cursor') this.cursor = event.cursor;
      if (event.type === 'copied') this.copied = event;
      if (event.type !== 'picture') return;
      this.pictures += 1;
      this.#post({ type: 'drawn', picture: event.picture });
    });
  }

  show(slot: string): void {
    this.#post({ type: 'show', slot, width: 600, height: 400, scale: 1 });
    this.#post({ type: 'focus', isFocused: true });
  }

  hide(): void {
    this.#post({ type: 'hide' });
  }

  send(action: GuestViewAction): void {
    this.#post(action);
  }

  click(x: number, y: number): void {
    const common = { type: 'pointer', x, y, modifiers: 0 } as const;
    this.#post({ ...common, kind: 'mouseMoved', button: 'none', buttons: 0, clickCount: 0 });
    this.#post({ ...common, kind: 'mousePressed', button: 'left', buttons: 1, clickCount: 1 });
    this.#post({ ...common, kind: 'mouseReleased', button: 'left', buttons: 0, clickCount: 1 });
  }

  press(key: string, code = key, keyCode = 0, modifiers = 0): void {
    const text = key.length === 1 && modifiers === 0 ? key : undefined;
    const common = { type: 'key', key, code, keyCode, location: 0, isRepeat: false } as const;
    this.#post({ ...common, kind: 'down', text, modifiers });
    this.#post({ ...common, kind: 'up', modifiers });
  }
}

/** Runs real guests without a window of ours. */
export class TestGuests {
  readonly directory = mkdtempSync(path.join(tmpdir(), 'guests-test-'));
  readonly host = { evaluate: async () => 1 } as unknown as Page;
  /** What the user picks in a file dialog. */
  pickedFiles: string[] = [];
  /** The websites that run on this machine. */
  sites: { findPort: (host: string) => number | undefined; keyDigest: string } | undefined;
  /** The URL of the open developer tools. */
  devToolsUrl: string | undefined;
  #lastView = 0;
  #accept!: (channel: Channel, from: Sender) => void;
  guests = this.#start();

  async open(slot: string, url: string, partition = 'persist:test'): Promise<Guest> {
    return this.guests.create({ host: this.host, slot, partition, url });
  }

  show(slot: string): TestView {
    const toPage = new Emitter<unknown>();
    const toShell = new Emitter<unknown>();
    const channel: Channel = { post: (message) => toPage.emit(message), listen: toShell.on };
    this.#accept(channel, { page: this.host } as Sender);
    const page = { post: (message: unknown) => toShell.emit(message), listen: toPage.on };
    const view = new TestView(page, ++this.#lastView);
    view.show(slot);
    return view;
  }

  /** Ends the application and starts it again. */
  async restart(): Promise<void> {
    await this.guests.close();
    this.guests = this.#start();
  }

  async stop(): Promise<void> {
    await this.guests.close();
    rmSync(this.directory, { recursive: true, force: true, maxRetries: 10 });
  }

  #start(): ShellGuests {
    return new ShellGuests({
      binary: findBrowser(process.env),
      directory: this.directory,
      temporaryDirectory: () => this.directory,
      ipc: {
        acceptChannels: (_name, accept) => {
          this.#accept = accept;
          return () => {};
        },
      },
      windows: { all: () => [] },
      dialogs: { open: async () => this.pickedFiles },
      language: () => 'en',
      toReachable: (url) => url,
      isServicePort: () => false,
      readSites: () => this.sites,
      openDevToolsWindow: async (url) => {
        this.devToolsUrl = url;
        return async () => void (this.devToolsUrl = undefined);
      },
      log: silentLogger,
    });
  }
}
