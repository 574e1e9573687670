import type { ImChannels } from '../../im-channels.ts';
import { FeishuChannelConfigurationService } from './channel-configuration-service.ts';
import { FeishuRegistration } from './registration.ts';
import { FeishuRegistrationClient } from './registration-client.ts';

/** Returns what pages need to set the channels up. */
export function createFeishuSettings({
  channelManager,
  registrations,
}: Pick<ImChannels, 'channelManager' | 'registrations'>): {
  settings: FeishuChannelConfigurationService;
  registration: FeishuRegistration;
} {
  const settings = new FeishuChannelConfigurationService({ channelManager });
  const client = new FeishuRegistrationClient();
  return { settings, registration: new FeishuRegistration({ client, settings, registrations }) };
}
