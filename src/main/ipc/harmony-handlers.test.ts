import { expect, it } from 'vitest';
import type { HarmonyShareService } from '#main/lib/desktop/harmony/share/share-service.ts';
import { createDesktopApiTrustRegistry } from '#main/lib/desktop/ipc/desktop-api-trust.ts';
import { DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import type { Ipc, Page, Sender } from '#platform/shell/api.ts';
import { HARMONY_SHARE_IPC } from '#shared/desktop-api/channels.ts';
import { registerHarmonyShareHandlers } from './harmony-share-handlers.ts';

it('shares only files that the page may read', async () => {
  const handlers = new Map<string, (from: Sender, ...args: unknown[]) => unknown>();
  const trust = createDesktopApiTrustRegistry();
  const page = { id: 7 } as Page;
  trust.register(page, ['/index.html']);
  const prepared: unknown[] = [];
  const ipc = {
    handle(channel: string, handler: (from: Sender, ...args: unknown[]) => unknown) {
      handlers.set(channel, handler);
      return () => {};
    },
  } as unknown as Ipc;
  registerHarmonyShareHandlers({
    ipc: new DesktopApiIpc({ ipc: () => ipc, trust }),
    getShare: async () =>
      ({
        async prepareOutgoing(request: unknown, pageId: number) {
          prepared.push([request, pageId]);
          return { ok: true, transferId: 't' };
        },
      }) as unknown as HarmonyShareService,
    async authorizeFile(file) {
      if (file.startsWith('/secret')) throw new Error('Access denied');
      return `/real${file}`;
    },
  });
  const prepare = async (files: string[], address = '/index.html') =>
    handlers.get(HARMONY_SHARE_IPC.PREPARE_OUTGOING)!(
      { page, address, isCurrent: true } as Sender,
      { files },
    );
  expect(await prepare(['/a'])).toEqual({ ok: true, transferId: 't' });
  await expect(prepare(['/a', '/secret'])).rejects.toThrow('Access denied');
  await expect(prepare(['/a'], '/other.html')).rejects.toThrow('desktopApi access denied');
  await expect(prepare([])).rejects.toThrow('Too small');
  expect(prepared).toEqual([[{ files: ['/real/a'] }, 7]]);
});
