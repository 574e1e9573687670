import type { WebClient } from '@slack/web-api';
import type { CategoryLogger } from '#shared/logger.ts';
import { collectSlackErrorDetails } from './error-details.ts';

type LookupClient = Pick<WebClient, 'users' | 'conversations'>;

interface CachedName {
  name: string;
  expiresAt: number;
}

export const SLACK_USER_CACHE_TTL_MS = 60 * 60_000;
export const SLACK_CHANNEL_NAME_TTL_MS = 10 * 60_000;
const failureTtlMs = 60_000;

/** A client belongs to one start of the channel, and so to one identity. */
const caches = new WeakMap<LookupClient, Map<string, CachedName>>();

/** Returns the name that the workspace shows for a user, or the id if there is none. */
export async function resolveSlackUserName(
  client: LookupClient,
  userId: string,
  logger: CategoryLogger,
): Promise<string> {
  if (!userId) return 'Slack User';
  const name = await readName(client, userId, SLACK_USER_CACHE_TTL_MS, async () => {
    try {
      const { user } = await client.users.info({ user: userId });
      const { profile } = user ?? {};
      const names = [
        profile?.display_name_normalized,
        profile?.display_name,
        profile?.real_name_normalized,
        profile?.real_name,
        user?.real_name,
        user?.name,
      ];
      return names.find(Boolean)?.trim() ?? '';
    } catch (error) {
      const details = collectSlackErrorDetails(error);
      logger.warn('Slack users.info failed, fallback to userId', { userId, details });
      return undefined;
    }
  });
  return name || userId;
}

/** Returns undefined for direct messages, which have no name, and if the name cannot be found out. */
export async function resolveSlackChannelName(
  client: LookupClient,
  channelId: string,
  logger: CategoryLogger,
): Promise<string | undefined> {
  if (!channelId || channelId.startsWith('D')) return undefined;
  const name = await readName(client, channelId, SLACK_CHANNEL_NAME_TTL_MS, async () => {
    try {
      const { channel } = await client.conversations.info({ channel: channelId });
      const own = (channel?.name_normalized || channel?.name || '').trim();
      return channel?.is_mpim || channelId.startsWith('M') ? listMembers(own) : own;
    } catch (error) {
      const details = collectSlackErrorDetails(error);
      logger.warn('Slack conversations.info failed, channel name unresolved', {
        channelId,
        details,
      });
      return undefined;
    }
  });
  return name || undefined;
}

/** A failed lookup returns undefined and is repeated after a while. */
async function readName(
  client: LookupClient,
  id: string,
  ttlMs: number,
  look: () => Promise<string | undefined>,
): Promise<string> {
  let cache = caches.get(client);
  if (!cache) caches.set(client, (cache = new Map()));
  const cached = cache.get(id);
  if (cached && cached.expiresAt > Date.now()) return cached.name;
  const name = await look();
  const expiresAt = Date.now() + (name === undefined ? failureTtlMs : ttlMs);
  cache.set(id, { name: name ?? '', expiresAt });
  return name ?? '';
}

/** Slack names a group conversation after its members, as in "mpdm-ann--bob--cem-1". */
function listMembers(name: string): string {
  const members = name
    .replace(/^mpdm-/, '')
    .replace(/-\d+$/, '')
    .split('--');
  return members
    .map((member) => member.trim())
    .filter(Boolean)
    .join(', ');
}
