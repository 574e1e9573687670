import { fail, succeed } from '#main/lib/capabilities/capability.ts';
import type {
  ImChannelServices,
  SenderRequest,
} from '#main/lib/app-connectors/self-control/families/channels/im-channel-services.ts';
import { t } from '#main/lib/desktop/language.ts';
import { errorMessage } from '#shared/errors.ts';
import type { PendingPairingRequest } from '#shared/im-channels/pairing.ts';
import { FeishuRegistrationClient } from './feishu/settings/registration-client.ts';
import { maskSecret } from './framework/configuration/config-facet.ts';
import { computeBindingKey } from './framework/sessions/binding-keys.ts';
import { getImChannels } from './im-channels.ts';
import {
  pollRegistration,
  startRegistration,
  tambloRegistrationBegin,
  tambloRegistrationInit,
  tambloRegistrationPoll,
} from './tamblo/registration/registration-client.ts';
import { refreshWecomMcpProvider } from './wecom/mcp/wecom-mcp.ts';
import { weixinLogin } from './weixin/qr-login.ts';

const qrChannels = ['tamblo', 'tamblo-global', 'feishu', 'lark', 'weixin', 'wecom-bot'];

/** Offers the channels to the agent's own tool for settings. */
export function createSelfControlServices(): ImChannelServices {
  const {
    channelManager,
    availability,
    inbound,
    registrations: registrationCodes,
  } = getImChannels();
  const { pairingManager } = inbound;
  const channelIds = channelManager.getRegisteredIds();
  const feishu = new FeishuRegistrationClient();

  function approve(channelId: string, { conversationId = '', senderId = '' }: SenderRequest) {
    const request = pairingManager.findPendingRequest(channelId, conversationId, senderId);
    if (!request) return fail('There is no pending request of this sender');
    try {
      inbound.approvePendingRequest(channelId, request.bindingKey, request);
      return succeed(`Paired "${request.conversationName}" with ${channelId}`);
    } catch (error) {
      return fail(errorMessage(error));
    }
  }

  return {
    listChannelIds: () => channelIds,
    QR_SUPPORTED_CHANNELS: new Set(qrChannels),
    PAIRING_SUPPORTED_CHANNELS: new Set(
      channelIds.filter((id) =>
        channelManager.getPlugin(id)?.security.supportedAccessPolicies.includes('pairing'),
      ),
    ),
    isChannelHidden: (channelId) => availability.getHiddenChannels().has(channelId),
    getHiddenChannelError: (channelId) => `Channel "${channelId}" is not available`,
    rejectPolicyDeniedAction(channelId) {
      const reason = availability.getIMChannelUnavailableReason(channelId);
      return reason && fail(t(`channels.unavailable.${reason}`));
    },
    channelManager: {
      getPlugin: (channelId) => channelManager.getPlugin(channelId),
      restartChannel: (channelId) => channelManager.restartChannel(channelId, 'agent'),
      getStatus: (channelId) => channelManager.getStatus(channelId),
      getConfig: (channelId) => channelManager.getConfig(channelId),
      saveConfig: (channelId, config) => channelManager.saveConfig(channelId, config),
    },
    pairingManager: {
      findPendingBindingKey: (...request) => pairingManager.findPendingBindingKey(...request),
      findPendingName: (...request) => nameAdmitted(pairingManager.findPendingRequest(...request)),
      computeBindingKey: (conversationType, ...ids) =>
        computeBindingKey(conversationType === 'group' ? 'group' : 'direct', ...ids),
      removePendingRequest: (...request) => pairingManager.removePendingRequest(...request),
      broadcastPendingPairingUpdated: () => pairingManager.broadcastPendingPairingUpdated(),
      async generatePairingCode(channelId) {
        const { code, expiresAt } = pairingManager.generateCode(channelId);
        const until = new Date(expiresAt).toISOString();
        return succeed(`The pairing code ${code} works once, until ${until}`, { code, expiresAt });
      },
      approvePendingRequest: async (...request) => approve(...request),
    },
    registrationCodes,
    registrations: {
      tambloRegistrationInit,
      tambloRegistrationBegin,
      tambloRegistrationPoll,
      startRegistration,
      pollRegistration,
      feishuRegistrationInit: feishu.feishuRegistrationInit,
      feishuRegistrationBegin: feishu.feishuRegistrationBegin,
      feishuRegistrationPoll: feishu.feishuRegistrationPoll,
    },
    weixin: weixinLogin,
    maskString: maskSecret,
    refreshWecomMcpProvider,
  };
}

/** Says who could write to the agent after the approval of a request. */
export function nameAdmitted(
  request?: Pick<PendingPairingRequest, 'conversationType' | 'conversationName'>,
): string {
  const { conversationType, conversationName: name = '' } = request ?? {};
  return conversationType === 'group' ? t('devizovev-connector.channels.group', { name }) : name;
}
