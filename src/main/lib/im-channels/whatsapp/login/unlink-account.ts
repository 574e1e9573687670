import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ChannelConfig } from '../../framework/plugins/channel-plugin.ts';
import { getWhatsAppAuth } from '../account.ts';
import { resolveCurrentProxyAgent } from '../connection/current-network.ts';
import { activeLogin } from './active-login.ts';
import { loadInstalledLibrary } from '../start-runtime.ts';

const logoutTimeoutMs = 10_000;

/** Removes this computer from the account's linked devices if WhatsApp can be reached, and deletes the credentials. */
export async function unlinkAccount(config: ChannelConfig = {}): Promise<void> {
  activeLogin.current?.cancelWhatsAppLogin();
  const auth = getWhatsAppAuth();
  const authDir = auth.files.getAuthDir(config.accountId);
  if ((await auth.readAuthState(authDir)) === 'linked') {
    try {
      await withDeadline(logoutTimeoutMs, (signal) => logOut(authDir, signal));
    } catch (error) {
      const data = { error: errorMessage(error) };
      createCategoryLogger('Channel:whatsapp').warn('Failed to unlink from WhatsApp', data);
    }
  }
  await auth.clearAuthData(authDir);
}

async function logOut(authDir: string, signal: AbortSignal): Promise<void> {
  const library = await loadInstalledLibrary();
  const socket = library.connect({
    auth: await getWhatsAppAuth().useIdentityWhatsAppAuthState(authDir, library),
    agent: await resolveCurrentProxyAgent(),
    log: () => {},
  });
  try {
    await new Promise<void>((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason as Error), { once: true });
      socket.ev.on('connection.update', ({ connection, lastDisconnect }) => {
        if (connection === 'open') resolve();
        if (connection === 'close') reject(new Error(errorMessage(lastDisconnect?.error)));
      });
    });
    await socket.logout();
  } finally {
    await socket.end(undefined);
  }
}
