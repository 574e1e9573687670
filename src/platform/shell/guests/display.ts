import { waitAtMost } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { GuestViewAction } from '#shared/guest-view.ts';
import { ignoreGone } from '../browser/pipe.ts';
import type { GuestTarget } from './target.ts';

type Action<Type extends GuestViewAction['type']> = Extract<GuestViewAction, { type: Type }>;

export interface DisplaySize {
  width: number;
  height: number;
  scale: number;
}

type Draw = (picture: number, image: Uint8Array<ArrayBuffer>) => void;

interface ScreencastFrame {
  data: string;
  sessionId: number;
}

/** While nobody uses the guest, animations are shown at no more than this pace, which halves their cost. */
const calmIntervalMs = 33;
const inputCalmsAfterMs = 500;
/** A site that is busy for longer has probably hung. */
const inputTimeoutMs = 30_000;
const resizeTimeoutMs = 1000;
/** A site usually has its first picture within a tenth of this. */
const firstPictureTimeoutMs = 2000;

interface View {
  size: DisplaySize;
  draw: Draw;
}

/** Shows a site as pictures, and passes the user's input to it. */
export class GuestDisplay {
  readonly #target: GuestTarget;
  readonly #setWindowState: (state: 'normal' | 'minimized') => Promise<unknown>;
  readonly #onInputTimeout: () => void;
  readonly #stop: Dispose;
  readonly #steps = new KeyedMutex();
  /** Who sees the site now. The browser follows in `settle`. */
  #view: View | undefined;
  #captures = 0;
  #zoom = 1;
  /** A new window is not minimised. */
  #windowState: 'normal' | 'minimized' = 'normal';
  /** The size and zoom of the running screencast, if any. */
  #screencast = '';
  #lastInputAt = Number.NEGATIVE_INFINITY;
  #lastDrawnAt = 0;
  #inputTimer: NodeJS.Timeout | undefined;
  #pictureTimer: NodeJS.Timeout | undefined;

  constructor(
    target: GuestTarget,
    setWindowState: (state: 'normal' | 'minimized') => Promise<unknown>,
    /** Called when the site has not taken the user's input for a long time. */
    onInputTimeout: () => void = () => {},
  ) {
    this.#target = target;
    this.#setWindowState = setWindowState;
    this.#onInputTimeout = onInputTimeout;
    this.#stop = target.on<ScreencastFrame>('Page.screencastFrame', ({ data, sessionId }) => {
      clearTimeout(this.#pictureTimer);
      if (this.#view) this.#view.draw(sessionId, new Uint8Array(Buffer.from(data, 'base64')));
      else this.#acknowledge(sessionId);
    });
  }

  get isShown(): boolean {
    return this.#view !== undefined;
  }

  get lastInputAt(): number {
    return this.#lastInputAt;
  }

  async show(size: DisplaySize, draw: Draw): Promise<void> {
    this.#view = { size, draw };
    await this.settle();
  }

  async hide(): Promise<void> {
    this.#view = undefined;
    await Promise.all([this.setFocused(false), this.settle()]);
  }

  async setZoom(zoom: number): Promise<void> {
    this.#zoom = zoom;
    await this.settle();
  }

  /** Runs the work while the browser paints the site, whether or not somebody sees it. */
  async whilePainted<Value>(work: () => Promise<Value>): Promise<Value> {
    this.#captures += 1;
    try {
      await this.settle();
      return await work();
    } finally {
      this.#captures -= 1;
      await this.settle();
    }
  }

  /**
   * Brings the browser's window and its screencast to what is wanted now. Callers need no order among themselves,
   * because one runs at a time, and the last one finds what all of them want.
   */
  settle(): Promise<void> {
    return this.#steps.run('', async () => {
      await this.#settleWindow();
      await this.#settleScreencast();
    });
  }

  /** A page without the focus has no blinking cursor, and so costs nothing. */
  async setFocused(enabled: boolean): Promise<void> {
    await this.#target.send('Emulation.setFocusEmulationEnabled', { enabled });
  }

  drawn(picture: number): void {
    const now = performance.now();
    const isCalm = now - this.#lastInputAt > inputCalmsAfterMs;
    const pause = isCalm ? this.#lastDrawnAt + calmIntervalMs - now : 0;
    this.#lastDrawnAt = now;
    if (pause > 0) setTimeout(() => this.#acknowledge(picture), pause);
    else this.#acknowledge(picture);
  }

  pointer({ x, y, kind, button, buttons, clickCount, modifiers }: Action<'pointer'>): void {
    const place = { x: x / this.#zoom, y: y / this.#zoom };
    const event = { type: kind, ...place, button, buttons, clickCount, modifiers };
    this.#dispatch('Input.dispatchMouseEvent', event, kind !== 'mouseMoved');
  }

  wheel({ x, y, deltaX, deltaY, modifiers }: Action<'wheel'>): void {
    const place = { x: x / this.#zoom, y: y / this.#zoom };
    const event = { type: 'mouseWheel', ...place, deltaX, deltaY, modifiers };
    this.#dispatch('Input.dispatchMouseEvent', event);
  }

  key(input: Action<'key'>): void {
    const { kind, key, code, keyCode, location, text, isRepeat, modifiers } = input;
    this.#dispatch('Input.dispatchKeyEvent', {
      type: kind === 'up' ? 'keyUp' : text === undefined ? 'rawKeyDown' : 'keyDown',
      key,
      code,
      windowsVirtualKeyCode: keyCode,
      location,
      isKeypad: location === 3,
      text,
      autoRepeat: isRepeat,
      modifiers,
      commands: kind === 'down' ? editingCommands(input) : [],
    });
  }

  /** Runs an editing command at the site's focus, as its shortcut would. */
  edit(command: 'copy' | 'cut' | 'paste' | 'selectAll'): void {
    const common = { key: 'F24', code: 'F24', windowsVirtualKeyCode: 135 };
    this.#dispatch('Input.dispatchKeyEvent', {
      type: 'rawKeyDown',
      ...common,
      commands: [command],
    });
    this.#dispatch('Input.dispatchKeyEvent', { type: 'keyUp', ...common });
  }

  compose(text: string): void {
    const end = text.length;
    const composition = { text, selectionStart: end, selectionEnd: end };
    this.#dispatch('Input.imeSetComposition', composition);
  }

  insert(text: string): void {
    this.#dispatch('Input.insertText', { text });
  }

  dispose(): void {
    this.#stop();
    this.#view = undefined;
    clearTimeout(this.#inputTimer);
    clearTimeout(this.#pictureTimer);
  }

  #dispatch(method: string, event: object, isInput = true): void {
    if (isInput) this.#lastInputAt = performance.now();
    const taken = this.#target.send(method, event).catch(ignoreGone);
    // One event at a time is watched, because a site takes them in order.
    if (!isInput || this.#inputTimer) return;
    this.#inputTimer = setTimeout(this.#onInputTimeout, inputTimeoutMs).unref();
    void taken.finally(() => {
      clearTimeout(this.#inputTimer);
      this.#inputTimer = undefined;
    });
  }

  #acknowledge(sessionId: number): void {
    this.#target.send('Page.screencastFrameAck', { sessionId }).catch(ignoreGone);
  }

  /** The site of a minimised window learns that it is hidden, so that its animations pause. */
  async #settleWindow(): Promise<void> {
    const state = this.#view || this.#captures > 0 ? 'normal' : 'minimized';
    if (state === this.#windowState) return;
    await this.#setWindowState(state);
    this.#windowState = state;
  }

  async #settleScreencast(): Promise<void> {
    const size = this.#view?.size;
    const wanted = size ? [size.width, size.height, size.scale, this.#zoom].join() : '';
    if (wanted === this.#screencast) return;
    this.#screencast = wanted;
    clearTimeout(this.#pictureTimer);
    // A running screencast keeps its old size.
    await this.#target.send('Page.stopScreencast');
    if (size) await this.#startScreencast(size);
  }

  async #startScreencast({ width, height, scale }: DisplaySize): Promise<void> {
    // A site that stands still would stay invisible without its first picture.
    this.#pictureTimer = setTimeout(() => {
      this.#screencast = '';
      this.settle().catch(ignoreGone);
    }, firstPictureTimeoutMs).unref();
    const resized = this.#target.send('Emulation.setDeviceMetricsOverride', {
      width: Math.max(1, Math.round(width / this.#zoom)),
      height: Math.max(1, Math.round(height / this.#zoom)),
      deviceScaleFactor: scale * this.#zoom,
      mobile: false,
    });
    // The browser drops a picture that it takes while the site changes its size. A site that hangs does not answer.
    await waitAtMost(resizeTimeoutMs, resized);
    await this.#target.send('Page.startScreencast', {
      format: 'jpeg',
      quality: 85,
      maxWidth: Math.ceil(width * scale),
      maxHeight: Math.ceil(height * scale),
    });
  }
}

const commandKeys: Record<string, string | undefined> = {
  KeyA: 'selectAll',
  KeyC: 'copy',
  KeyX: 'cut',
  KeyV: 'paste',
  KeyZ: 'undo',
  KeyY: 'redo',
};

/** The browser leaves the editing shortcuts to its window, which guests do not have. */
function editingCommands({ code, modifiers }: Action<'key'>): string[] {
  const isControl = modifiers === 2 || modifiers === 4;
  const isRedo = code === 'KeyZ' && (modifiers === 10 || modifiers === 12);
  const command = isRedo ? 'redo' : isControl && commandKeys[code];
  return command ? [command] : [];
}
