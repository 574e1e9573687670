import { t } from '#main/lib/desktop/language.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import { toTrimmedText } from '#shared/json.ts';
import type {
  ChannelConfig,
  PairingRecord,
  PairingRemovalAnswer,
} from '../framework/plugins/channel-plugin.ts';
import type { TeamsGatewayApi } from './gateway/gateway-api.ts';

/** The gateway also knows which person writes to which computer, and has to forget it first. */
export async function beforeRemovePairing(
  { record, config }: { record: PairingRecord; config: ChannelConfig },
  api: Pick<TeamsGatewayApi, 'unbindFromTeamsGateway'>,
  instanceId: string,
): Promise<PairingRemovalAnswer> {
  if (record.conversationType === 'group') return { action: 'removeLocal' };
  try {
    const { removed } = await api.unbindFromTeamsGateway({
      aadObjectId: record.bindingKey.replace(/^direct:/, ''),
      botAppId: toTrimmedText(config.appId),
      tenantId: toTrimmedText(config.credentialTenantId) || toTrimmedText(config.tenantId),
      instanceId,
    });
    return { action: 'removeLocal', gatewayRemoved: removed };
  } catch (error) {
    const reason = errorMessage(error);
    if (hasErrorCode(error, 'TEAMS_BINDING_CONFLICT')) {
      return { action: 'removeLocal', gatewayConflict: true, reason };
    }
    return { action: 'blockRemoval', error: t('channels.teams.unbind.gatewayFailed'), reason };
  }
}
