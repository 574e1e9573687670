import type { GuestViewAction, GuestViewEvent, GuestViewState } from '#shared/guest-view.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { Channel } from '#shared/rpc/channel.ts';

export type SendAction = (action: GuestViewAction) => void;

interface Listeners {
  canvas: HTMLCanvasElement;
  onState: (state: GuestViewState | null) => void;
  onCursor: (cursor: string) => void;
  onCaret: (place: { x: number; y: number; height: number }) => void;
}

let lastView = 0;

/** Connects one view to the shell. It draws the pictures and puts what the user copies on the clipboard. */
export class GuestConnection {
  readonly #view = ++lastView;
  readonly #listeners: Listeners;
  readonly #channel: Channel;
  readonly #stop: Dispose;
  #lastPicture = 0;

  constructor(listeners: Listeners, channel = window.shell.channel('guests')) {
    this.#listeners = listeners;
    this.#channel = channel;
    this.#stop = channel.listen((message) => this.#receive(message as GuestViewEvent));
  }

  readonly send: SendAction = (action) => this.#channel.post({ ...action, view: this.#view });

  close(): void {
    this.send({ type: 'hide' });
    this.#stop();
  }

  #receive(event: GuestViewEvent): void {
    if (event.view !== this.#view) return;
    if (event.type === 'picture') void this.#draw(event.image, event.picture);
    else if (event.type === 'state') this.#listeners.onState(event.state);
    else if (event.type === 'cursor') this.#listeners.onCursor(event.cursor);
    else if (event.type === 'caret') this.#listeners.onCaret(event);
    else void copy(event);
  }

  async #draw(image: Uint8Array<ArrayBuffer>, picture: number): Promise<void> {
    const order = ++this.#lastPicture;
    const { canvas } = this.#listeners;
    const bitmap = await createImageBitmap(new Blob([image], { type: 'image/jpeg' }));
    // Two pictures can be on their way, and the second one may be decoded first.
    if (order >= this.#lastPicture) {
      canvas.width = bitmap.width;
      canvas.height = bitmap.height;
      canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(bitmap);
    }
    this.send({ type: 'drawn', picture });
  }
}

async function copy(
  content: Pick<Extract<GuestViewEvent, { type: 'copied' }>, 'text' | 'html' | 'image'>,
): Promise<void> {
  const formats = Object.entries({
    'text/plain': content.text,
    'text/html': content.html,
    'image/png': content.image,
  }).flatMap(([type, value]) => (value ? [[type, new Blob([value], { type })] as const] : []));
  if (formats.length === 0) return;
  try {
    await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(formats))]);
  } catch {
    // The user has moved on to another window, whose clipboard we must not change.
  }
}
