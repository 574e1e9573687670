import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertChatIdentityAccess, assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { publishConversationFact } from '#main/lib/data/session-history/conversation-facts.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Page, ShellWindow } from '#platform/shell/api.ts';
import { shortId } from '#shared/bound-logger.ts';
import type {
  ChatMessagesInvalidated,
  ChatWindowPayloads,
} from '#shared/chat-session/window-events.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

const log = createCategoryLogger('ChatBroadcast');

export interface BroadcastWindow extends Pick<ShellWindow, 'role' | 'isClosed'> {
  page: Pick<Page, 'send' | 'address' | 'isLoading'>;
}

interface Deps {
  listWindows: () => readonly BroadcastWindow[];
}

/** The fields of a payload that say which conversations it is about. */
interface Subject {
  chatId?: string;
  subChatId?: string;
  subChatIds?: string[];
  all?: boolean;
}

/**
 * Sends conversation events to the windows. The current identity must own what an event is about, and each
 * event names that identity, so that pages can drop the events of another one.
 */
export class ChatWindowBroadcast {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns true if at least one window was sent the event. */
  broadcastToAllWindows<Channel extends keyof ChatWindowPayloads>(
    channel: Channel,
    payload: ChatWindowPayloads[Channel],
    windows: readonly BroadcastWindow[] = this.#deps.listWindows(),
    skip: (window: BroadcastWindow) => boolean = () => false,
  ): boolean {
    const subject: Subject = payload;
    if (subject.all) throw new LocalIdentityError('IDENTITY_ACCESS_DENIED');
    const event = { ...payload, identityScope: authorize(subject) };
    const recipients = windows.filter((window) => !skip(window));
    return send(recipients, channel, event);
  }

  /** Sends a feature's own event about a task or conversation to every window. */
  broadcastChatSessionUiEvent(channel: string, payload: Subject & Record<string, unknown>): void {
    send(this.#deps.listWindows(), channel, { ...payload, identityScope: authorize(payload) });
  }

  broadcastTitleUpdated(chatId: string, subChatId: string, title: string): void {
    // The title is the user's own text, so it stays out of the log.
    log.debug('Broadcasting title updated', { chat: shortId(chatId) });
    this.broadcastToAllWindows('chat:title-updated', { chatId, subChatId, title });
  }

  /** Tells pages and other observers to read the messages of these conversations again. */
  broadcastChatMessagesInvalidated(payload: ChatMessagesInvalidated): void {
    const { reason, all } = payload;
    const subChatIds = [...new Set(payload.subChatIds)].filter((id) => id !== '');
    if (!all && subChatIds.length === 0) return;
    const subChatCount = subChatIds.length;
    log.info('Broadcasting chat messages invalidation', { reason, all, subChatCount });
    // The broadcast checks ownership, so it comes before the observers are told.
    this.broadcastToAllWindows('chat:messages-invalidated', { ...payload, subChatIds });
    for (const id of subChatIds)
      publishConversationFact(id, () => ({ kind: 'invalidated', code: reason }));
  }
}

function authorize({ chatId, subChatId, subChatIds = [] }: Subject): LocalIdentityScope {
  const identityScope = getChatIdentityScope();
  assertLocalIdentityScope(identityScope);
  if (subChatId) assertSubChatIdentityAccess(subChatId, getChatIdentityScope(), chatId);
  else if (chatId) assertChatIdentityAccess(chatId);
  for (const id of subChatIds) assertSubChatIdentityAccess(id);
  return identityScope;
}

function send(windows: readonly BroadcastWindow[], channel: string, event: object): boolean {
  let delivered = false;
  for (const { isClosed, page } of windows) {
    if (isClosed) continue;
    try {
      page.send(channel, event);
      delivered = true;
    } catch (error) {
      log.debug('Failed to send an event to a window', { channel, error: errorMessage(error) });
    }
  }
  return delivered;
}

export const chatWindowBroadcast = new ChatWindowBroadcast({
  listWindows: () => getShell().windows.all(),
});
