import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { identitySafeStorage } from '#main/auth/credential/identity-safe-storage.ts';
import { deleteSettingsByPrefix } from '#main/lib/data/settings/settings.ts';
import { builtinPlugins } from '#main/lib/im-channels/builtin-plugins.ts';
import { readSharedSecrets } from '#main/lib/im-channels/credentials/channel-credentials.ts';
import { identityChannelConfigRepository as configs } from '#main/lib/im-channels/framework/configuration/channel-storage.ts';
import { loadedChannels } from '#main/lib/im-channels/framework/identity/loaded-channels.ts';
import type { ChannelPluginDefinition } from '#main/lib/im-channels/framework/plugins/channel-plugin.ts';
import { getImChannels } from '#main/lib/im-channels/im-channels.ts';
import { channelPairings } from '#main/lib/im-channels/schema.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { IdentityClaim, OpenClaimComponent } from '../component.ts';
import { hasTable } from '../old-settings.ts';
import { createSealedDigest } from '../sealed-digest.ts';
import { type ChannelClaim, decideChannelClaim } from './claim-channel.ts';

const log = createCategoryLogger('Claims');
const settingPrefix = 'channel:';

const toSourceKey = (channelId: string): string => `channels/${channelId}`;

type ClaimedChannel = { channelId: string } & ChannelClaim;

/** Takes over the chat apps through which the user's agent is reached. Some have to be connected again. */
export const openChannelsComponent: OpenClaimComponent = async (claim) => {
  if (!claim.isClaimant) return null;
  const { identityKey } = claim;
  const channels = await readChannels(claim);
  if (channels.length === 0) return null;
  const digest = createSealedDigest();
  const items = channels.map((channel) => ({
    sourceKey: toSourceKey(channel.channelId),
    digest: digest('config' in channel ? channel.config : null),
  }));
  return {
    items,
    copiedBytes: 0,
    async prepare() {
      for (const channel of channels) await stageSecrets(claim, channel);
      claim.advance(items.length);
    },
    verify: async () => [],
    commit() {
      for (const channel of channels) {
        const { channelId } = channel;
        // One that was connected in the account already stays as it is.
        if (configs.getRevision(identityKey, channelId) > 0) continue;
        if (channel.kind === 'claimed') {
          configs.write(identityKey, channelId, channel.config);
          copyPairings(claim, channelId, channel.robotId);
        } else configs.markPending(identityKey, channelId);
      }
      // The old settings hold secrets as text. The user's own copy of the old data is not ours to change.
      if (claim.isDirect) deleteSettingsByPrefix(settingPrefix);
      return items;
    },
    published() {
      const isInUse = channels.some((channel) => 'config' in channel && channel.config.enabled);
      if (isInUse) startChannels(identityKey);
    },
  };
};

async function readChannels(claim: IdentityClaim): Promise<ClaimedChannel[]> {
  const { database, roots } = claim.source;
  if (!hasTable(database, 'app_settings')) return [];
  const rows = database
    .prepare<[string], { channelId: string; value: string }>(
      `SELECT SUBSTR(key, ${settingPrefix.length + 1}) AS channelId, value FROM app_settings
       WHERE key GLOB ? ORDER BY key`,
    )
    .all(`${settingPrefix}*`);
  const plugins = createPlugins();
  const channels: ClaimedChannel[] = [];
  for (const row of rows) {
    // A bot answers for one account only.
    if (claim.wasClaimed('channels', toSourceKey(row.channelId))) continue;
    const decision = await decideChannelClaim(row, {
      findPlugin: (channelId) => plugins.find(({ id }) => id === channelId),
      readSecrets: (channelId) => readSharedSecrets(roots.userData, channelId),
    });
    claim.assertCurrent();
    channels.push({ channelId: row.channelId, ...decision });
  }
  return channels;
}

/** Creates the plugins without starting a channel, as asking the running ones would. */
function createPlugins(): ChannelPluginDefinition[] {
  const services = {
    get channelManager() {
      return getImChannels().channelManager;
    },
    get pairingManager() {
      return getImChannels().pairingManager;
    },
  };
  return builtinPlugins.map((create) => create(services));
}

async function stageSecrets(claim: IdentityClaim, channel: ClaimedChannel): Promise<void> {
  const isConnected = configs.getRevision(claim.identityKey, channel.channelId) > 0;
  if (channel.kind !== 'claimed' || isConnected) return;
  const directory = path.join(claim.directory('channel-auth'), channel.channelId);
  for (const [name, secret] of channel.secrets) {
    const bytes = identitySafeStorage.encryptString(secret);
    const staged = claim.stage(path.join(directory, name));
    await writeFile(staged, bytes, { mode: 0o600, flag: 'wx', flush: true });
  }
}

/** The people who could write to the agent still can. */
function copyPairings(
  { source, database, identityKey }: IdentityClaim,
  channelId: string,
  robotId: string | null,
): void {
  if (robotId === null || !hasTable(source.database, 'im_channel_pairings')) return;
  const rows = source.database
    .prepare<[string, string], Pairing>(
      `SELECT binding_key AS bindingKey, conversation_type AS conversationType, subject_name AS subjectName,
         sender_staff_id AS senderStaffId FROM im_channel_pairings WHERE channel_id = ? AND robot_id = ?`,
    )
    .all(channelId, robotId);
  for (const row of rows) {
    const pairing = { ...row, identityKey, channelId, robotId };
    database.insert(channelPairings).values(pairing).onConflictDoNothing().run();
  }
}

type Pairing = Pick<
  typeof channelPairings.$inferInsert,
  'bindingKey' | 'conversationType' | 'subjectName' | 'senderStaffId'
>;

/** Connects the channels at once if their identity is signed in. Otherwise they are connected at its next sign-in. */
function startChannels(identityKey: string): void {
  const { activeScope, current } = loadedChannels;
  if (activeScope?.identityKey !== identityKey) return;
  if (!current) {
    getImChannels();
    return;
  }
  current.activate(activeScope).catch((error: unknown) => {
    log.warn('Failed to start the claimed channels', { error: errorMessage(error) });
  });
}
