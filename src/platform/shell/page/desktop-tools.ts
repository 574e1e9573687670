import type { ClipboardContent, PageShell } from '../api.ts';
import type { MessageRequest } from './message-dialog.ts';

// Reads the clipboard. The functions in this file are serialised for pages and may reference nothing outside
// themselves.

export async function readClipboard(): Promise<ClipboardContent> {
  const content: ClipboardContent = {};
  for (const item of await navigator.clipboard.read()) {
    const read = (type: string): Promise<Blob> | undefined =>
      item.types.includes(type) ? item.getType(type) : undefined;
    content.text ??= await (await read('text/plain'))?.text();
    content.html ??= await (await read('text/html'))?.text();
    const image = await read('image/png');
    if (image) content.image ??= new Uint8Array(await image.arrayBuffer());
  }
  return content;
}

export async function writeClipboard({ text, html, image }: ClipboardContent): Promise<void> {
  const forms: Record<string, Blob> = {};
  const add = (type: string, data: BlobPart): void => {
    forms[type] = new Blob([data], { type });
  };
  if (text !== undefined) add('text/plain', text);
  if (html !== undefined) add('text/html', html);
  if (image) add('image/png', image as BlobPart);
  await navigator.clipboard.write([new ClipboardItem(forms)]);
}

export interface NoticeRequest {
  id: string;
  title: string;
  body?: string;
  silent?: boolean;
}

export function showNotice(
  shell: PageShell,
  { id, title, body, silent }: NoticeRequest,
): Promise<'clicked' | 'closed' | 'unavailable'> {
  return new Promise((resolve) => {
    if (Notification.permission !== 'granted') {
      resolve('unavailable');
      return;
    }
    const notice = new Notification(title, { body, silent, tag: id });
    const stop = shell.on('~dismiss', (dismissed) => dismissed === id && notice.close());
    const settle = (outcome: 'clicked' | 'closed' | 'unavailable'): void => {
      stop();
      resolve(outcome);
    };
    notice.addEventListener('click', () => {
      window.focus();
      notice.close();
      settle('clicked');
    });
    notice.addEventListener('close', () => settle('closed'));
    notice.addEventListener('error', () => settle('unavailable'));
  });
}

export interface AddressRequest {
  url: string;
  popupSize?: { width: number; height: number };
  /** The prompt to show when a popup blocker requires a click. */
  question: { text: string; buttons: string[] };
}

/** Opens the URL in a new tab or a popup. The page's response headers isolate the two. */
export async function openAddress(
  ask: (request: MessageRequest) => Promise<number>,
  { url, popupSize, question }: AddressRequest,
): Promise<void> {
  const features = popupSize && `popup,width=${popupSize.width},height=${popupSize.height}`;
  if (window.open(url, '_blank', features)) return;
  const isWanted = (await ask({ ...question, isAlert: false, detail: url, cancel: 1 })) === 0;
  if (isWanted) window.open(url, '_blank', features);
}
