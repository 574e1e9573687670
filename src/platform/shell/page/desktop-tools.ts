import type { ClipboardContent, PageShell } from '../api.ts';
import type { MessageRequest } from './message-dialog.ts';

// Pages run these functions as text: they may use nothing from outside.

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
  /** Asked when the browser lets no page open a tab without a click. */
  question: { text: string; buttons: string[] };
}

/** Opens a tab of its own. The page's headers keep the two apart. */
export async function openAddress(
  ask: (request: MessageRequest) => Promise<number>,
  { url, question }: AddressRequest,
): Promise<void> {
  if (window.open(url, '_blank')) return;
  const isWanted = (await ask({ ...question, isAlert: false, detail: url, cancel: 1 })) === 0;
  if (isWanted) window.open(url, '_blank');
}
