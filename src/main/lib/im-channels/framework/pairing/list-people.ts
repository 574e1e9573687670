import { getChatWithDetails } from '#main/lib/data/chats/read-chats.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { cutText } from '#shared/cut-text.ts';
import type { PairingEntry } from '#shared/im-channels/pairing.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { ChannelAccess } from '../runtime/channel-manager.ts';
import type { SqliteImChatSessionRepository } from '../sessions/im-chat-repository.ts';
import { accountKeyOf } from './own-accounts.ts';
import type { PairingManager } from './pairing-manager.ts';

interface Deps {
  channels: Pick<ChannelAccess, 'getPlugin'>;
  pairingManager: Pick<PairingManager, 'listOwnAccounts' | 'listPairings' | 'resolveAccessPolicy'>;
  repository: Pick<SqliteImChatSessionRepository, 'listActiveImChats'>;
}

type Sender = Omit<PairingEntry, 'isOwnAccount'>;

/** Enough for users to find their own account, which is among the latest once they have written. */
const maxUnpaired = 20;
const maxWordsLength = 200;

/**
 * Lists the people and groups whom the user has approved and, on channels that answer everybody, the people who have
 * written most recently.
 */
export function listPeople(deps: Deps, wantedId?: string): PairingEntry[] {
  const { pairingManager } = deps;
  const senders = listSenders(deps, wantedId);
  const ownKeys = new Map<string, readonly string[]>();
  const describe = (entry: Sender): PairingEntry => {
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
  const isOpen = ({ channelId }: Sender): boolean =>
    pairingManager.resolveAccessPolicy(channelId) === 'open';
  const known = new Set(paired.map(keyOf));
  const others: PairingEntry[] = [];
  for (const sender of senders) {
    if (known.has(keyOf(sender)) || !isOpen(sender)) continue;
    known.add(keyOf(sender));
    const entry = describe(sender);
    if (others.length < maxUnpaired || entry.isOwnAccount) others.push(entry);
  }
  const chatIds = new Map(senders.toReversed().map((sender) => [keyOf(sender), sender.id]));
  return [...paired, ...others].map((entry) => ({
    ...entry,
    latestWords: findLatestWords(chatIds.get(keyOf(entry))),
  }));
}

/** Lists who has a direct conversation with the agent, the latest first. */
function listSenders({ channels, repository }: Deps, wantedId?: string): Sender[] {
  const hasOthers = (channelId: string): boolean =>
    channels.getPlugin(channelId)?.security.belongsToOnePerson === false;
  return repository.listActiveImChats(wantedId).flatMap(({ id, name, ext, createdAt }) => {
    const { channelPlatform: channelId, conversationType, fromId, channelData } = ext;
    if (!channelId || !fromId || conversationType !== 'direct' || !hasOthers(channelId)) return [];
    const { senderStaffId } = channelData ?? {};
    const staffId = typeof senderStaffId === 'string' ? senderStaffId : undefined;
    const bindingKey = accountKeyOf({ id: fromId, staffId });
    const subjectName = ext.subjectName || name || fromId;
    const entry = { id, channelId, bindingKey, conversationType, subjectName, createdAt };
    return [{ ...entry, isPaired: false }];
  });
}

function findLatestWords(chatId: string | undefined): string | undefined {
  const conversations = chatId === undefined ? [] : (getChatWithDetails(chatId)?.subChats ?? []);
  for (const { id: subChatId } of conversations) {
    const { messages } = readRecentMessages({ subChatId, limit: 10, contentOf: ['user'] });
    const latest = messages.findLast(({ role }) => role === 'user');
    if (latest) return cutText(getUserMessageText(latest.parts), maxWordsLength);
  }
  return undefined;
}

function keyOf({ channelId, bindingKey }: Pick<PairingEntry, 'channelId' | 'bindingKey'>): string {
  return JSON.stringify([channelId, bindingKey]);
}
