import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { createIdentityEncryptionProvider } from '#main/lib/mcp/connectors/connector-encryption.ts';
import { IdentityChannelConfigRepository } from './config-repository.ts';
import { ChannelStateRepository } from './state-repository.ts';

const encryption = createIdentityEncryptionProvider(() => getShell().secrets);

export const identityChannelConfigRepository = new IdentityChannelConfigRepository(encryption);

export const channelStateRepository = new ChannelStateRepository({
  encryption,
  log: createCategoryLogger('ImChannels'),
});
