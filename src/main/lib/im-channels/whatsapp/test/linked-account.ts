import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createWhatsAppPlugin } from '../plugin.ts';
import { WhatsAppAuthFiles } from '../auth/auth-files.ts';
import { WhatsAppAuth } from '../auth/auth-state.ts';
import type { RuntimeDeps } from '../runtime.ts';
import { WhatsAppStandIn } from './whatsapp-stand-in.ts';

/** Turns every byte over, which is enough to see that a file is not plain text. */
const flip = (bytes: Uint8Array): Buffer => Buffer.from(bytes.map((byte) => byte ^ 0xff));

export const testEncryption = {
  isEncryptionAvailable: () => true,
  encryptString: (text: string) => flip(Buffer.from(text)),
  decryptString: (bytes: Uint8Array) => flip(bytes).toString(),
};

/** Returns the credentials of an identity in a new directory. */
export async function createTestAuth({ isShared = false, encryption = testEncryption } = {}) {
  const root = temporaryDirectory();
  const files = new WhatsAppAuthFiles({
    getChannelAuthDirectory: () => root,
    encryption,
    sharedDirectory: isShared ? root : '',
  });
  const auth = new WhatsAppAuth({ files, log: silentLogger, queueTimeoutMs: 2000 });
  return { root, files, auth, authDir: files.getAuthDir() };
}

/** Returns the plugin with an account that is linked to a WhatsApp on this machine. */
export async function createLinkedAccount(deps: Partial<RuntimeDeps> = {}) {
  const whatsapp = new WhatsAppStandIn();
  const account = await createTestAuth();
  await account.auth.saveCreds(account.authDir, whatsapp.creds, whatsapp.library);
  const config = { enabled: true, linked: true };
  const plugin = createWhatsAppPlugin({
    readConfig: () => config,
    library: whatsapp.library,
    auth: account.auth,
    resolveProxyAgent: async () => undefined,
    onProxyChanged: () => () => {},
    takeEarlyMessages: () => [],
    settleMs: 50,
    ...deps,
  });
  return { ...account, whatsapp, plugin, config };
}
