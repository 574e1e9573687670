import { markLocalContentRead } from '#main/lib/desktop-presence/unread/read-content.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { NativeDeskSessionManagementRepository } from './desk-management.ts';

interface DeskActivity {
  readonly sessionId: string;
  readonly subChatId: string;
  /** Names what the user sees of the latest response. */
  readonly activityVersion: string;
  readonly responseId: string;
  readonly unread: boolean;
}

interface DeskHost {
  readonly management: Pick<
    NativeDeskSessionManagementRepository,
    'byChatId' | 'retrieve' | 'markRead' | 'readLatestMessageIds'
  >;
  /** Tells the task lists that an application's session was read. */
  readonly onRead: (change: {
    readonly chatId: string;
    readonly subChatId: string;
    readonly unread: boolean;
  }) => void;
  readonly log: Pick<CategoryLogger, 'warn'>;
  readonly markContentRead?: typeof markLocalContentRead;
}

/** Returns what the agent last did in a task that an application has opened, or null for other tasks. */
export function getDeskSessionActivity(chatId: string, host?: DeskHost): DeskActivity | null {
  const session = host?.management.byChatId(chatId);
  return session ? readActivity(session, host!) : null;
}

/** Marks a task that an application has opened as read, for the application and in the sidebar. */
export function markDeskSessionRead(
  receipt: {
    readonly chatId: string;
    readonly subChatId: string;
    readonly activityVersion: string;
  },
  host?: DeskHost,
): DeskActivity | null {
  const { chatId, subChatId, activityVersion } = receipt;
  const session = host?.management.byChatId(chatId);
  if (!host || !session) return null;
  if (session.subChatId !== subChatId) {
    const message = 'Desk activity belongs to another Native SubChat';
    throw new AgentCapabilityError('SESSION_NOT_FOUND', message);
  }
  const { creator, sessionId } = session;
  host.management.markRead(creator, { sessionId, activityVersion });
  const activity = readActivity(session, host);
  if (activity?.activityVersion === activityVersion && !activity.unread) {
    const { markContentRead = markLocalContentRead, log, management } = host;
    try {
      const messageIds = [...management.readLatestMessageIds(creator, sessionId)];
      markContentRead({ chatId, subChatId, messageIds });
    } catch (error) {
      const details = { chatId, error: errorMessage(error) };
      log.warn('Native read persisted; remote receipt deferred', details);
    }
  }
  host.onRead({ chatId, subChatId, unread: activity?.unread ?? false });
  return activity;
}

function readActivity(
  session: {
    readonly creator: AppScope;
    readonly sessionId: string;
    readonly subChatId: string;
  },
  { management }: DeskHost,
): DeskActivity | null {
  const { creator, sessionId, subChatId } = session;
  const { activity } = management.retrieve(creator, sessionId) ?? {};
  if (!activity) return null;
  const { version: activityVersion, responseId, unread } = activity;
  return { sessionId, subChatId, activityVersion, responseId, unread };
}
