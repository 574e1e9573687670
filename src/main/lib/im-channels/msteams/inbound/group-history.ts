import { cutText } from '#shared/cut-text.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { InboundMessage } from '../../framework/plugins/inbound-message.ts';
import { buildTeamsSessionConversationId, getTeamsConversationType } from '../conversations.ts';
import type { TeamsActivity } from './activity.ts';
import { stripMentionTags } from './mentions.ts';

export const MAX_HISTORY_SIZE = 30;
export const MAX_HISTORY_ENTRY_CHARS = 1000;
export const MAX_HISTORY_REMINDER_CHARS = 8000;

const header =
  'Recent Microsoft Teams context for this group/thread. These messages are context only; answer the latest user message.';

const lineBreaks = /[\p{Cc}\p{Zl}\p{Zp}]+/gu;

export interface HistoryEntry {
  senderName: string;
  senderId: string;
  body: string;
  /** In milliseconds. */
  timestamp: number;
  messageId: string;
}

interface Deps {
  /** Returns undefined if the settings name no bot. */
  getRobotId: () => string | undefined;
  isPaired: (message: InboundMessage) => boolean;
  /** Throws if the identity has changed since the history was started. */
  assertCurrent: () => void;
  log: CategoryLogger;
}

/** Keeps what paired groups write without addressing the bot, as context for the next message that does. */
export class TeamsGroupHistory {
  readonly #deps: Deps;
  readonly #entries = new Map<string, HistoryEntry[]>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Never throws. */
  handleGatewayHistory(activity: TeamsActivity): void {
    const { log, getRobotId } = this.#deps;
    try {
      if (!getRobotId()) return;
      if (!this.#isPaired(activity)) {
        log.debug('Teams history frame dropped: group not paired');
        return;
      }
      const { from, text, id: messageId } = activity;
      this.add(buildTeamsSessionConversationId(activity), {
        senderName: from.name || 'Unknown',
        senderId: from.aadObjectId || from.id,
        body: stripMentionTags(text),
        timestamp: Date.now(),
        messageId,
      });
    } catch (error) {
      log.warn('Failed to handle teams history frame', { error: errorMessage(error) });
    }
  }

  /** A message that is already recorded is skipped. */
  add(conversationId: string, entry: HistoryEntry): void {
    this.#deps.assertCurrent();
    const entries = this.#entries.get(conversationId) ?? [];
    if (entries.some(({ messageId }) => messageId === entry.messageId)) return;
    const isLong = entry.body.length > MAX_HISTORY_ENTRY_CHARS;
    const body = isLong ? `${cutText(entry.body, MAX_HISTORY_ENTRY_CHARS)}…` : entry.body;
    this.#entries.set(conversationId, [...entries, { ...entry, body }].slice(-MAX_HISTORY_SIZE));
  }

  /** Returns the context for the next message, and forgets it, because the agent then knows it. */
  takeReminder(conversationId: string): string | undefined {
    const entries = this.#entries.get(conversationId) ?? [];
    this.#entries.delete(conversationId);
    return buildHistoryReminder(entries);
  }

  #isPaired(activity: TeamsActivity): boolean {
    const { from, context, id, conversation } = activity;
    const isDirect = getTeamsConversationType(activity) === 'personal';
    const { channelId, channelMembershipType, tenantId, teamId, teamsConversationType } = context;
    const facts = { channelId, channelMembershipType, tenantId, teamId, teamsConversationType };
    const known = Object.entries(facts).filter(([, value]) => value !== undefined);
    try {
      return this.#deps.isPaired({
        channelId: 'msteams',
        conversationId: buildTeamsSessionConversationId(activity),
        conversationType: isDirect ? 'direct' : 'group',
        conversationName: conversation.name,
        sender: { id: from.aadObjectId || from.id, name: from.name || 'Unknown' },
        form: 'typed',
        content: { text: '' },
        messageId: id,
        timestamp: Date.now(),
        context: Object.fromEntries(known),
      });
    } catch {
      return false;
    }
  }
}

/** Lists the newest entries that fit, the oldest of them first. */
export function buildHistoryReminder(entries: readonly HistoryEntry[]): string | undefined {
  const lines: string[] = [];
  let length = header.length;
  for (const { timestamp, senderName, senderId, body } of entries.toReversed()) {
    const said = `${senderName} (${senderId}): ${body}`;
    // A line of its own would pass for the application's words, or for those of somebody else.
    const line = `[${new Date(timestamp).toISOString()}] ${said.replaceAll(lineBreaks, ' ')}`;
    length += line.length + 1;
    if (length > MAX_HISTORY_REMINDER_CHARS) break;
    lines.unshift(line);
  }
  return lines.length > 0 ? [header, ...lines].join('\n') : undefined;
}
