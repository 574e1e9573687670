import { afterEach, expect, test, vi } from 'vitest';
import type { InstalledAppEntry } from '#shared/apps/views.ts';
import { nkappInstalledDeskComponentCatalog } from '../../views/app-catalogs.ts';
import type { SendOptions } from '../../views/page-requests.ts';
import { prefillMessage } from './message-box.ts';

const app = { appId: 'crm', installationId: 'i' };

function publish(installationRevision: string): void {
  const entry = { ...app, installationRevision, enabled: true, available: true };
  nkappInstalledDeskComponentCatalog.publish([entry as InstalledAppEntry]);
}

afterEach(() => nkappInstalledDeskComponentCatalog.markPending());

test('an application writes into the message box of its own conversation, while that is open', async () => {
  publish('one');
  const session = { kind: 'desk', sessionId: 'own', appId: 'crm' } as const;
  let subChatId = 'conversation';
  const send = vi.fn<(request: object, options: SendOptions) => Promise<unknown>>();
  const prefill = (sessionId: string) =>
    prefillMessage(
      app,
      { sessionId, text: 'Hi' },
      { assertCurrent() {} },
      {
        bindings: {
          reference: (id) => (id === 'own' ? session : { ...session, appId: 'other' }),
          identity: () => ({ chatId: 'chat', subChatId: 'conversation' }),
        },
        viewed: { read: () => ({ subChatId, webContentsId: 7 }) },
        requests: { send },
      },
    );
  await prefill('own');
  const [request, options] = send.mock.calls[0]!;
  expect(request).toMatchObject({ subChatId: 'conversation', payload: { text: 'Hi' } });
  expect(options.webContentsId).toBe(7);
  // Until the window takes the text, the user may go elsewhere, or update the application.
  publish('two');
  expect(options.assertCurrent).toThrow('installation changed');
  publish('one');
  subChatId = 'elsewhere';
  expect(options.assertCurrent).toThrow('target changed');

  await expect(prefill('own')).rejects.toMatchObject({ code: 'NO_ACTIVE_APP_CONTEXT' });
  await expect(prefill('foreign')).rejects.toMatchObject({ code: 'SESSION_NOT_FOUND' });
  expect(send).toHaveBeenCalledOnce();
});
