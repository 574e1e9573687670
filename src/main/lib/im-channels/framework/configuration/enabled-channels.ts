import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { IdentityChannelConfigRepository } from './config-repository.ts';

/** Returns whether the identity has a channel that should run. */
export function hasEnabledChannel(
  configs: Pick<IdentityChannelConfigRepository, 'listChannelIds' | 'read'>,
  identityKey: string,
  log: CategoryLogger,
): boolean {
  return configs.listChannelIds(identityKey).some((channelId) => {
    try {
      return configs.read(identityKey, channelId)?.enabled === true;
    } catch (error) {
      // The keyring may be locked. The channel is started, and tries again until it can read its settings.
      log.warn('Failed to read the settings of a channel', {
        channelId,
        error: errorMessage(error),
      });
      return true;
    }
  });
}
