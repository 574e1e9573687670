import path from 'node:path';
import { identitySafeStorage } from '#main/auth/credential/identity-safe-storage.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { requireChannelScope } from '../framework/identity/channel-context.ts';
import { WhatsAppAuthFiles } from './auth/auth-files.ts';
import { WhatsAppAuth } from './auth/auth-state.ts';

let auth: WhatsAppAuth | undefined;

/** Returns the credentials of the linked accounts. Each call on them is for the identity that it runs for. */
export function getWhatsAppAuth(): WhatsAppAuth {
  auth ??= new WhatsAppAuth({
    files: new WhatsAppAuthFiles({
      getChannelAuthDirectory: () =>
        path.join(pathManager.getChannelAuthRoot(requireChannelScope().identityKey), 'whatsapp'),
      encryption: identitySafeStorage,
      sharedDirectory: path.join(pathManager.getSharedChannelAuthRoot(), 'whatsapp'),
    }),
    log: createCategoryLogger('Channel:whatsapp'),
  });
  return auth;
}
