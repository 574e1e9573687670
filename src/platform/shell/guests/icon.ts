import { toHarmlessAddress } from '#platform/reader-process/shown-pictures.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { GuestState } from './guest-state.ts';
import type { GuestTarget } from './target.ts';

interface Resource {
  resource: { success: boolean; httpStatusCode?: number; stream?: string; headers?: object };
}

interface Chunk {
  data: string;
  base64Encoded?: boolean;
  eof: boolean;
}

interface Deps {
  state: GuestState;
  getTarget: () => GuestTarget | undefined;
  /** Runs a script in our own page beside the guests. */
  runTool: (script: string) => Promise<unknown>;
}

const maxLength = 512 * 1024;
/** Twice the size in which tabs show it, for sharp screens. */
const size = 32;

/**
 * Turns the icon that a site names into a small picture. If our pages loaded the site's address themselves, it could
 * lead them to the servers of this machine.
 */
export class GuestIcon {
  readonly #deps: Deps;
  readonly #drawn = new Emitter<string | null>();

  /** Fires with the picture as a data address, or null if the site has none. */
  readonly onDrawn = this.#drawn.on;

  constructor(deps: Deps) {
    this.#deps = deps;
    deps.state.iconFound.on((url) => void this.#show(url));
  }

  async #show(url: string | null): Promise<void> {
    const { state } = this.#deps;
    const picture = url === null ? null : await this.#draw(url).catch(() => null);
    if (state.icon === url) this.#drawn.emit(picture);
  }

  async #draw(url: string): Promise<string | null> {
    const target = this.#deps.getTarget();
    const found = url.startsWith('data:') ? url : target && (await download(target, url));
    const source = found && (await toHarmlessAddress(found));
    if (!source) return null;
    const script = `(${String(drawPicture)})(${JSON.stringify(source)}, ${size})`;
    return (await this.#deps.runTool(script)) as string;
  }
}

/** Loads the resource as the site would, and returns it as a data address. */
async function download(target: GuestTarget, url: string): Promise<string | undefined> {
  const { resource } = await target.send<Resource>('Network.loadNetworkResource', {
    frameId: target.targetId,
    url,
    options: { disableCache: false, includeCredentials: true },
  });
  const { stream: handle, httpStatusCode: status = 0, headers = {} } = resource;
  if (!handle) return undefined;
  try {
    if (status >= 400) return undefined;
    const chunks: Buffer[] = [];
    for (let length = 0, isEnd = false; !isEnd;) {
      const { data, base64Encoded, eof } = await target.send<Chunk>('IO.read', { handle });
      const chunk = Buffer.from(data, base64Encoded ? 'base64' : 'utf8');
      length += chunk.length;
      if (length > maxLength) return undefined;
      chunks.push(chunk);
      isEnd = eof;
    }
    // Browsers recognise every other kind of picture by its content.
    const isVector = /image\/svg/i.test(JSON.stringify(headers));
    const type = isVector ? 'image/svg+xml' : 'image/png';
    return `data:${type};base64,${Buffer.concat(chunks).toString('base64')}`;
  } finally {
    await target.send('IO.close', { handle });
  }
}

/** This function is serialised, so it may reference nothing but its arguments. */
async function drawPicture(source: string, length: number): Promise<string> {
  const image = new Image();
  image.src = source;
  await image.decode();
  const canvas = document.createElement('canvas');
  canvas.width = length;
  canvas.height = length;
  canvas.getContext('2d')!.drawImage(image, 0, 0, length, length);
  return canvas.toDataURL();
}
