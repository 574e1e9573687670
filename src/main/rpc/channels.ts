import { disposeAll } from '#shared/async/disposable.ts';
import { t } from '#main/lib/desktop/language.ts';
import {
  imChannelAvailability,
  onAvailabilityChanged,
  refreshEnterpriseIMPolicies,
} from '#main/lib/im-channels/framework/availability/current-availability.ts';
import { identityChannelConfigRepository } from '#main/lib/im-channels/framework/configuration/channel-storage.ts';
import {
  channelChanges,
  loadedChannels,
} from '#main/lib/im-channels/framework/identity/loaded-channels.ts';
import { lacksServers } from '#main/lib/im-channels/missing-servers.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CHANNEL_IDS, type ChannelStatus } from '#shared/im-channels/channels.ts';
import { channelSchema } from '#shared/im-channels/pairing.ts';
import { assertChannelAvailable } from './channels/channel-procedure.ts';
import { dorpaProcedures } from './channels/dorpa.ts';
import { feishuProcedures } from './channels/feishu.ts';
import { msteamsProcedures } from './channels/msteams.ts';
import { slackProcedures } from './channels/slack.ts';
import { tambloProcedures } from './channels/tamblo.ts';
import { wecomProcedures } from './channels/wecom.ts';
import { weixinProcedures } from './channels/weixin.ts';
import { whatsappProcedures } from './channels/whatsapp.ts';
import { identityProcedure, router } from './trpc.ts';

interface ChannelState {
  status: ChannelStatus;
  /** Why the channel is not connected, ready to be shown. */
  error?: string;
  isEnabled: boolean;
}

/** The code of the channels loads with the first procedure that needs it. */
const loadChannels = async () =>
  (await import('#main/lib/im-channels/im-channels.ts')).getImChannels();

async function readStates(): Promise<Record<string, ChannelState>> {
  const { facade } = await loadChannels();
  const errors = facade.getChannelErrors();
  const flags = facade.getEnabledFlags();
  const states = Object.entries(facade.getAllStatuses()).map(([id, status]) => [
    id,
    { status, isEnabled: flags[id] === true, ...(errors[id] && { error: errors[id] }) },
  ]);
  return Object.fromEntries(states) as Record<string, ChannelState>;
}

/** Procedures for the chat platforms. The settings of each platform are in a file of their own. */
export const channelRouter = router({
  /** Returns the state of every channel, or nothing while none is set up. */
  getAllStatuses: identityProcedure.query(
    async ({ ctx }): Promise<Record<string, ChannelState>> => {
      const stored = identityChannelConfigRepository.listChannelIds(ctx.scope.identityKey);
      if (stored.length === 0 && !loadedChannels.current) return {};
      return readStates();
    },
  ),
  /** Returns the same if a channel is in use. Otherwise it loads no code and returns nothing. */
  getStatusesInUse: identityProcedure.query(async (): Promise<Record<string, ChannelState>> =>
    loadedChannels.current ? readStates() : {},
  ),
  /** Signals that a channel's status or settings, or what the organisation allows, have changed. */
  statusChanges: identityProcedure.subscription(({ signal }) =>
    eventStream<void>((listener) => {
      const subscriptions = [
        channelChanges.on(() => listener()),
        onAvailabilityChanged(() => listener()),
      ];
      return () => disposeAll(subscriptions);
    }, signal),
  ),
  /** Returns the channels that the user had connected in an earlier version, and has to connect again. */
  listMigrationPending: identityProcedure.query(({ ctx }) =>
    identityChannelConfigRepository.listPendingChannelIds(ctx.scope.identityKey),
  ),
  getHiddenChannels: identityProcedure.query(() =>
    Array.from(imChannelAvailability.getHiddenChannels()),
  ),
  /** Returns what the organisation's policies allow, and which channels cannot run. */
  getAvailability: identityProcedure.query(() => {
    const reasons = CHANNEL_IDS.flatMap((id) => {
      const reason = lacksServers(id)
        ? 'no-servers'
        : imChannelAvailability.getIMChannelUnavailableReason(id);
      return reason ? [[id, t(`channels.unavailable.${reason}`)]] : [];
    });
    return {
      ...imChannelAvailability.getIMChannelAvailabilityState(),
      /** Why a channel cannot run, ready to be shown. */
      reasons: Object.fromEntries(reasons) as Record<string, string>,
      /** The channels whose servers this package does not know. Nobody can set them up. */
      withoutServers: CHANNEL_IDS.filter(lacksServers) as string[],
    };
  }),
  /** Asks for the organisation's latest policies, which arrive later. */
  refreshAvailability: identityProcedure.mutation(() => {
    refreshEnterpriseIMPolicies('page');
  }),
  /** Returns the status afterwards, because a channel that is switched off stays so. */
  restart: identityProcedure
    .input(channelSchema)
    .mutation(async ({ input: { channelId } }): Promise<ChannelStatus> => {
      assertChannelAvailable(channelId);
      const { channelManager } = await loadChannels();
      await channelManager.restartChannel(channelId, 'user');
      return channelManager.getStatus(channelId);
    }),
  /** Disconnects the channel and removes its settings. */
  delete: identityProcedure
    .input(channelSchema)
    .mutation(async ({ input }) =>
      (await loadChannels()).channelManager.deleteConfig(input.channelId),
    ),
  ...dorpaProcedures,
  ...feishuProcedures,
  ...msteamsProcedures,
  ...slackProcedures,
  ...tambloProcedures,
  ...wecomProcedures,
  ...weixinProcedures,
  ...whatsappProcedures,
});
