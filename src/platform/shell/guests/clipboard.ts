import { Emitter } from '#shared/async/emitter.ts';
import type { ClipboardContent } from '../api.ts';
import type { GuestTarget } from './target.ts';

interface WireContent {
  text?: string;
  html?: string;
  /** The image in base64. */
  image?: string;
}

/** Runs in our own page beside the guests. They share one clipboard, which is not the system's. */
function watchClipboard(report: (message: string) => void): void {
  const clipboard = navigator.clipboard;
  async function encode(image: Blob): Promise<string> {
    const bytes = new Uint8Array(await image.arrayBuffer());
    return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
  }
  async function tell(): Promise<void> {
    const content: WireContent = {};
    for (const item of await clipboard.read()) {
      for (const type of item.types) {
        const blob = await item.getType(type);
        if (type === 'text/plain') content.text = await blob.text();
        if (type === 'text/html') content.html = await blob.text();
        if (type === 'image/png') content.image = await encode(blob);
      }
    }
    report(JSON.stringify(content));
  }
  clipboard.addEventListener('clipboardchange', () => void tell());
}

async function writeClipboard({ text, html, image }: WireContent): Promise<void> {
  const formats: Record<string, Blob> = {};
  if (text !== undefined) formats['text/plain'] = new Blob([text], { type: 'text/plain' });
  if (html !== undefined) formats['text/html'] = new Blob([html], { type: 'text/html' });
  if (image !== undefined) {
    const bytes = Uint8Array.from(atob(image), (letter) => letter.charCodeAt(0));
    formats['image/png'] = new Blob([bytes], { type: 'image/png' });
  }
  await navigator.clipboard.write([new ClipboardItem(formats)]);
}

const binding = 'reportCopied';

/** Reads and writes the clipboard of the guests' browser. */
export class GuestClipboard {
  readonly #target: GuestTarget;
  readonly #copied = new Emitter<ClipboardContent>();
  /** The text of a paste whose change the browser has not reported yet. */
  #pasted: string | undefined;

  readonly onCopied = this.#copied.on;

  constructor(target: GuestTarget) {
    this.#target = target;
  }

  async start(): Promise<void> {
    this.#target.on<{ name: string; payload: string }>('Runtime.bindingCalled', (call) => {
      if (call.name === binding) this.#receive(call.payload);
    });
    await this.#target.send('Runtime.addBinding', { name: binding });
    await this.#run(String.raw`(${watchClipboard})(globalThis.${binding})`);
  }

  async write({ text, html, image }: ClipboardContent): Promise<void> {
    const encoded = image && Buffer.from(image).toString('base64');
    const content = JSON.stringify({ text, html, image: encoded } satisfies WireContent);
    this.#pasted = text;
    await this.#run(String.raw`(${writeClipboard})(${content})`);
  }

  #receive(payload: string): void {
    const { text, html, image } = JSON.parse(payload) as WireContent;
    const isPasted = text !== undefined && text === this.#pasted;
    // From now on, the same text is what the user has copied in the page.
    this.#pasted = undefined;
    if (isPasted) return;
    this.#copied.emit({ text, html, image: image ? Buffer.from(image, 'base64') : undefined });
  }

  async #run(call: string): Promise<void> {
    const script = `(() => { const __name = (value) => value; return ${call}; })()`;
    await this.#target.evaluate(script, { userGesture: true });
  }
}
