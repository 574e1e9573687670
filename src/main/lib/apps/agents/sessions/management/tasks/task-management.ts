import * as z from 'zod';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { getSessionUnread } from '#main/lib/desktop/unread/session-unread.ts';
import { markLocalContentRead } from '#main/lib/desktop-presence/unread/read-content.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { errorMessage } from '#shared/errors.ts';
import { type ConversationSession, NativeSessionManagementService } from '../native-sessions.ts';
import { invalidRequest, readRequest } from '../../../capability-requests.ts';
import {
  assertDistinctSessions,
  type ManagementChange,
  type ManagementView,
  managementViews,
  wholeNumber,
} from '../requests.ts';
import {
  applyUpdates,
  type ManagedSessions,
  type ManagementEntry,
  type ManagementUpdateResult,
} from '../managed-sessions.ts';

const maxUpdates = 100;

const log = createCategoryLogger('SessionUnread');

/** The sessions that applications have opened in tasks of their own. */
export interface TaskSessions {
  readonly retrieve: (
    creator: AppScope,
    sessionId: string,
  ) => { readonly target: { readonly chatId: string; readonly subChatId: string } } | null;
  /** Returns also sessions whose tasks are in the trash, which `retrieve` does not find. */
  readonly listIds: (creator: AppScope) => readonly string[];
  readonly persistentSessionForParent: (chatId: string) => { readonly sessionId: string } | null;
  readonly creatorFor: (sessionId: string) => AppScope | null;
}

interface Deps {
  readonly sessions: TaskSessions;
  readonly readResponses: ManagementDeps['readResponses'];
  readonly conversations: ManagementDeps['conversations'];
  readonly onChanged: ManagementDeps['onChanged'];
  readonly isUnread?: ManagementDeps['isUnread'];
  readonly markContentRead?: typeof markLocalContentRead;
}

type ManagementDeps = ConstructorParameters<typeof NativeSessionManagementService<AppScope>>[0];

/** How applications list the sessions that they have opened. No operation reaches those of another application. */
export class NativeDeskSessionManagementRepository {
  readonly #sessions: TaskSessions;
  readonly #management: NativeSessionManagementService<AppScope>;
  readonly #markContentRead: typeof markLocalContentRead;

  constructor({
    sessions,
    isUnread = (chatId) => getSessionUnread().getUnreadChatIds().has(chatId),
    markContentRead = markLocalContentRead,
    ...deps
  }: Deps) {
    this.#sessions = sessions;
    this.#markContentRead = markContentRead;
    this.#management = new NativeSessionManagementService({
      ...deps,
      isUnread,
      requireSession: (creator, sessionId) => {
        const session = this.#find(creator, sessionId);
        if (session) return session;
        const options = { param: 'sessionId' };
        throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Desk Session not found', options);
      },
    });
  }

  /** Returns the session whose conversation runs in a task, even if that is in the trash. */
  byChatId(chatId: string): { readonly appId: string; readonly sessionId: string } | undefined {
    const sessionId = this.#sessions.persistentSessionForParent(chatId)?.sessionId;
    const creator = sessionId === undefined ? null : this.#sessions.creatorFor(sessionId);
    return creator ? { appId: creator.appId, sessionId: sessionId! } : undefined;
  }

  retrieve(creator: AppScope, sessionId: string): ManagementEntry | null {
    return this.#find(creator, sessionId) ? this.#management.retrieve(creator, sessionId) : null;
  }

  /** Lists the sessions of a view: the pinned ones first, then the latest used. */
  list(
    creator: AppScope,
    request?: unknown,
  ): { readonly data: readonly ManagementEntry[]; readonly hasMore: boolean } {
    const { limit, view } = validateDeskManagementList(request);
    const order = (a: ManagementEntry, b: ManagementEntry): number =>
      Number(b.pinned) - Number(a.pinned) || (a.lastActivityAt < b.lastActivityAt ? 1 : -1);
    const listed = this.#sessions
      .listIds(creator)
      .flatMap((id) => this.retrieve(creator, id) ?? [])
      .filter(viewFilters[view])
      .toSorted(order);
    return { data: listed.slice(0, limit), hasMore: listed.length > limit };
  }

  /** Returns all sessions by name, with the tasks in which their conversations run. */
  listConversations(
    creator: AppScope,
  ): readonly { readonly id: string; readonly title: string | null; readonly chatId: string }[] {
    return this.#sessions.listIds(creator).flatMap((id) => {
      const chatId = this.#find(creator, id)?.chatId;
      return chatId === undefined ? [] : { id, chatId, title: getChatRow(chatId)?.name ?? null };
    });
  }

  update(creator: AppScope, update: ManagementChange): ManagementEntry {
    return this.#management.apply(creator, assertDeskManagementUpdate(update));
  }

  /** Marks the latest response as read, also in the sidebar. Does nothing if the session has gone on since. */
  markRead(
    creator: AppScope,
    receipt: { readonly sessionId: string; readonly activityVersion: string },
  ): ManagementEntry {
    const { sessionId, activityVersion } = receipt;
    const entry = this.#management.markRead(creator, receipt);
    const { activity } = entry;
    if (activity?.version !== activityVersion || activity.unread) return entry;
    try {
      const { chatId, subChatId } = this.#find(creator, sessionId)!;
      const messageIds = [...this.#management.readLatestMessageIds(creator, sessionId)];
      this.#markContentRead({ chatId, subChatId, messageIds });
    } catch (error) {
      const details = { sessionId, error: errorMessage(error) };
      log.warn('Native read persisted; remote receipt deferred', details);
    }
    return entry;
  }

  /** Returns the sessions of one application. */
  forCreator(creator: AppScope): ManagedSessions {
    return {
      retrieve: (sessionId) => this.retrieve(creator, sessionId),
      markRead: (sessionId, activityVersion) =>
        this.markRead(creator, { sessionId, activityVersion }),
      readSummarySource: (sessionId) => this.#management.readSummarySource(creator, sessionId),
      saveSummary: (...summary) => this.#management.saveSummary(creator, ...summary),
    };
  }

  #find(creator: AppScope, sessionId: string): ConversationSession | undefined {
    const { chatId, subChatId } = this.#sessions.retrieve(creator, sessionId)?.target ?? {};
    if (chatId === undefined || subChatId === undefined) return undefined;
    return { kind: 'desk', sessionId, chatId, subChatId };
  }
}

const viewFilters: Record<ManagementView, (entry: ManagementEntry) => boolean> = {
  recent: ({ archivedAt }) => archivedAt === null,
  attention: ({ archivedAt, activity }) => archivedAt === null && Boolean(activity?.attention),
  pinned: ({ archivedAt, pinned }) => archivedAt === null && pinned,
  archived: ({ archivedAt }) => archivedAt !== null,
  all: () => true,
};

const updateSchema = z.strictObject({
  sessionId: z.string().min(1),
  expectedRevision: wholeNumber(0, undefined, 'Invalid management revision'),
  title: z.string('Invalid title').max(200, 'Invalid title').nullish(),
  archived: z.boolean('Invalid management flags').optional(),
  pinned: z.boolean('Invalid management flags').optional(),
});

export function assertDeskManagementUpdate(update: unknown): ManagementChange {
  return readRequest(updateSchema, update);
}

const listSchema = z.object({
  agentId: z.undefined('Desk list does not accept an application Agent filter').optional(),
  limit: wholeNumber(1, 100, 'Invalid management page limit').default(30),
  view: z.enum(managementViews, 'Invalid management view').default('recent'),
});

export function validateDeskManagementList(request: unknown = {}): {
  readonly limit: number;
  readonly view: ManagementView;
} {
  const { limit, view } = readRequest(listSchema, request);
  return { limit, view };
}

/** Checks all updates, and then applies those whose session is still as the caller saw it. */
export function batchUpdateDeskManagement(
  { updates }: { readonly updates: unknown },
  creator: AppScope,
  repository: Pick<NativeDeskSessionManagementRepository, 'retrieve' | 'update'>,
): { readonly results: readonly ManagementUpdateResult[] } {
  if (!Array.isArray(updates) || updates.length === 0 || updates.length > maxUpdates) {
    throw invalidRequest('Invalid management batch');
  }
  const checked = updates.map(assertDeskManagementUpdate);
  assertDistinctSessions(checked);
  const results = applyUpdates(
    checked,
    (sessionId) => repository.retrieve(creator, sessionId),
    (update) => repository.update(creator, update),
  );
  return { results };
}
