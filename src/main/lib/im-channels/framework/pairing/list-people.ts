import type { PairingEntry } from '#shared/im-channels/pairing.ts';
import type { ChannelAccess } from '../runtime/channel-manager.ts';
import type { SqliteImChatSessionRepository } from '../sessions/im-chat-repository.ts';
import { accountKeyOf } from './own-accounts.ts';
import type { PairingManager } from './pairing-manager.ts';

interface Deps {
  channels: Pick<ChannelAccess, 'getPlugin'>;
  pairingManager: Pick<PairingManager, 'listOwnAccounts' | 'listPairings' | 'resolveAccessPolicy'>;
  repository: Pick<SqliteImChatSessionRepository, 'listActiveImChats'>;
}

/** Enough for users to find their own account, which is among the latest once they have written. */
const maxUnpaired = 20;

/**
 * Lists the people and groups whom the user has approved and, on channels that answer everybody, the people who have
 * written most recently.
 */
export function listPeople(deps: Deps, wantedId?: string): PairingEntry[] {
  const { pairingManager } = deps;
  const ownKeys = new Map<string, readonly string[]>();
  const describe = (entry: Omit<PairingEntry, 'isOwnAccount'>): PairingEntry => {
    const { channelId, bindingKey } = entry;
    // Reading them decrypts the channel's state.
    const own = ownKeys.get(channelId) ?? pairingManager.listOwnAccounts(channelId);
    ownKeys.set(channelId, own);
    return { ...entry, isOwnAccount: own.includes(bindingKey) };
  };
  const paired = pairingManager.listPairings(wantedId).map((pairing) => {
    const { id, channelId, bindingKey, conversationType, subjectName, createdAt } = pairing;
    const entry = { id, channelId, bindingKey, conversationType, subjectName, createdAt };
    return describe({ ...entry, isPaired: true });
  });
  const known = new Set(paired.map(keyOf));
  const others: PairingEntry[] = [];
  for (const sender of listSenders(deps, wantedId)) {
    if (known.has(keyOf(sender))) continue;
    known.add(keyOf(sender));
    const entry = describe(sender);
    if (others.length < maxUnpaired || entry.isOwnAccount) others.push(entry);
  }
  return [...paired, ...others];
}

/** Lists who has a direct conversation on a channel that answers everybody, the latest first. */
function listSenders(
  { channels, pairingManager, repository }: Deps,
  wantedId?: string,
): Omit<PairingEntry, 'isOwnAccount'>[] {
  const isOpen = (channelId: string): boolean => {
    const { security } = channels.getPlugin(channelId) ?? {};
    const hasOthers = security !== undefined && !security.belongsToOnePerson;
    return hasOthers && pairingManager.resolveAccessPolicy(channelId) === 'open';
  };
  return repository.listActiveImChats(wantedId).flatMap(({ id, name, ext, createdAt }) => {
    const { channelPlatform: channelId, conversationType, fromId, channelData } = ext;
    if (!channelId || !fromId || conversationType !== 'direct' || !isOpen(channelId)) return [];
    const { senderStaffId } = channelData ?? {};
    const staffId = typeof senderStaffId === 'string' ? senderStaffId : undefined;
    const bindingKey = accountKeyOf({ id: fromId, staffId });
    const subjectName = ext.subjectName || name || fromId;
    const entry = { id, channelId, bindingKey, conversationType, subjectName, createdAt };
    return [{ ...entry, isPaired: false }];
  });
}

function keyOf({ channelId, bindingKey }: Pick<PairingEntry, 'channelId' | 'bindingKey'>): string {
  return JSON.stringify([channelId, bindingKey]);
}
