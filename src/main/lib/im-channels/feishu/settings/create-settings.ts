import { captureDataOwner, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ChannelRegistrations } from '../../framework/configuration/registrations.ts';
import type { ChannelManager } from '../../framework/runtime/channel-manager.ts';
import { FeishuChannelConfigurationService } from './channel-configuration-service.ts';
import { FeishuRegistration } from './registration.ts';
import { FeishuRegistrationClient } from './registration-client.ts';

/** Returns what pages need to set the channels up. */
export function createFeishuSettings({
  channelManager,
  registrations,
}: {
  channelManager: ChannelManager;
  registrations: ChannelRegistrations;
}): {
  settings: FeishuChannelConfigurationService;
  registration: FeishuRegistration;
} {
  const settings = new FeishuChannelConfigurationService({
    channelManager,
    captureOwner: () => captureDataOwner(getChatIdentityScope()),
  });
  const client = new FeishuRegistrationClient();
  return { settings, registration: new FeishuRegistration({ client, settings, registrations }) };
}
