import * as z from 'zod';
import { desktopApiIpc, type DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import type { SystemClipboardService } from '#main/lib/files/applications/system-clipboard.ts';
import type { Clipboard, ClipboardContent } from '#platform/shell/api.ts';

interface Deps {
  ipc: Pick<DesktopApiIpc, 'handle'>;
  clipboard: () => Clipboard;
  loadService: () => Promise<Pick<SystemClipboardService, 'readFileReferences' | 'writeImage'>>;
}

/** Serves the system clipboard to pages. */
export function registerClipboardHandlers(deps: Deps = createDeps()): void {
  const { ipc, clipboard, loadService } = deps;
  const noArguments = z.tuple([]);
  const oneText = z.tuple([z.string()]);
  ipc.handle('clipboard:read-text', noArguments, async () => (await clipboard().read()).text ?? '');
  ipc.handle(
    'clipboard:available-formats',
    noArguments,
    async () => (await clipboard().formats.list()) ?? listFormats(await clipboard().read()),
  );
  ipc.handle('clipboard:read-file-references', noArguments, async () =>
    (await loadService()).readFileReferences(),
  );
  ipc.handle('clipboard:read-image', noArguments, async () => {
    const { image } = await clipboard().read();
    return image?.length ? `data:image/png;base64,${toBase64(image)}` : null;
  });
  ipc.handle('clipboard:write-image', oneText, async (_from, dataUrl) =>
    (await loadService()).writeImage(dataUrl),
  );
  ipc.handle('clipboard:paste', noArguments, async ({ page }) => {
    await page.evaluate(createPasteScript(await clipboard().read()));
  });
  registerClipboardTextWriteHandler(deps);
  ipc.handle(
    'clipboard:write-rich-text',
    z.custom<[string, string]>(Array.isArray),
    (_from, text, html) => {
      if (typeof text !== 'string' || typeof html !== 'string') {
        throw new TypeError('Clipboard rich text payload must be strings');
      }
      return clipboard().write({ text, html });
    },
  );
}

function registerClipboardTextWriteHandler({ ipc, clipboard }: Deps): void {
  ipc.handle('clipboard:write', z.tuple([z.string()]), (_from, text) =>
    clipboard().write({ text }),
  );
}

function listFormats({ text, html, image }: ClipboardContent): string[] {
  const formats = { 'text/plain': text, 'text/html': html, 'image/png': image };
  return Object.entries(formats).flatMap(([name, value]) => (value === undefined ? [] : [name]));
}

/** Sends a paste event first, as the browser does, so that the page can turn an image into an attachment. */
function createPasteScript({ text = '', html = '', image }: ClipboardContent): string {
  const content = JSON.stringify({ text, html, image: image ? toBase64(image) : '' });
  return `(({ text, html, image }) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', text);
    if (html) clipboardData.setData('text/html', html);
    if (image) {
      const bytes = Uint8Array.from(atob(image), (letter) => letter.charCodeAt(0));
      clipboardData.items.add(new File([bytes], 'image.png', { type: 'image/png' }));
    }
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    const target = document.activeElement ?? document.body;
    if (target.dispatchEvent(event) && text) document.execCommand('insertText', false, text);
  })(${content})`;
}

function toBase64(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString('base64');
}

function createDeps(): Deps {
  return {
    ipc: desktopApiIpc,
    clipboard: () => getShell().clipboard,
    loadService: async () =>
      (await import('#main/lib/files/applications/system-clipboard.ts')).getSystemClipboard(),
  };
}
