import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { diagramFrameAddress } from '#shared/files/viewed-files.ts';
import type { DiagramAnswer, DiagramRequest } from './messages.ts';

type Drawing = NonNullable<DiagramAnswer['drawing']>;

const timeoutMs = 10_000;
const idleMs = 30_000;
const turns = new KeyedMutex();

let frame: HTMLIFrameElement | undefined;
let idleTimer: ReturnType<typeof setTimeout> | undefined;
let lastId = 0;

/** Draws a diagram in a frame that has a process of its own. Throws if it is invalid, or takes too long. */
export function drawInFrame(request: Omit<DiagramRequest, 'id'>): Promise<Drawing> {
  return turns.run('frame', async () => {
    clearTimeout(idleTimer);
    try {
      frame ??= await openFrame();
      const { drawing } = await ask(frame, { ...request, id: ++lastId });
      if (!drawing) throw new Error('The diagram is invalid');
      return drawing;
    } finally {
      idleTimer = setTimeout(closeFrame, idleMs);
    }
  });
}

async function openFrame(): Promise<HTMLIFrameElement> {
  const opened = document.createElement('iframe');
  opened.src = window.shell?.toPageAddress(diagramFrameAddress) ?? diagramFrameAddress;
  opened.setAttribute('sandbox', 'allow-scripts allow-same-origin');
  opened.inert = true;
  // The frame needs a layout, because texts are measured in it.
  opened.style.cssText =
    'position:fixed;inset:0;width:100vw;height:100vh;opacity:0;z-index:-1;pointer-events:none';
  const ready = receive(opened, undefined);
  document.body.append(opened);
  frame = opened;
  await ready;
  return opened;
}

function ask(target: HTMLIFrameElement, request: DiagramRequest): Promise<DiagramAnswer> {
  const answer = receive(target, request.id);
  target.contentWindow?.postMessage(request, new URL(target.src).origin);
  return answer;
}

/** Removing the frame ends its process, whatever it is doing. */
function receive(from: HTMLIFrameElement, id: number | undefined): Promise<DiagramAnswer> {
  return new Promise((resolve, reject) => {
    const stop = new AbortController();
    const timer = setTimeout(() => {
      stop.abort();
      closeFrame();
      reject(new Error('The diagram takes too long'));
    }, timeoutMs);
    const take = ({ source, data }: MessageEvent<DiagramAnswer>): void => {
      if (source !== from.contentWindow || data.id !== id) return;
      clearTimeout(timer);
      stop.abort();
      resolve(data);
    };
    addEventListener('message', take, { signal: stop.signal });
  });
}

function closeFrame(): void {
  frame?.remove();
  frame = undefined;
}
