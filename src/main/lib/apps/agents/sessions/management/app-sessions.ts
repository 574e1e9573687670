import type { UtilityModelClient } from '#main/lib/agent-engines/model-gateway/utility-model-client.ts';
import { isInTrash } from '#main/lib/data/chats/chat-records.ts';
import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { onConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { deskComponentBinding } from '#main/lib/data/chats/managed-conversations.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { renameSubChat } from '#main/lib/data/chats/update-chats.ts';
import { getSessionUnread } from '#main/lib/desktop/unread/session-unread.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { containsWords } from '#shared/messages/search-snippet.ts';
import type { AppAgentDatabases } from '../../database/database-manager.ts';
import type { RequestLimit } from '../../request-limit.ts';
import { createNativeSessionKeywordSearch } from './tasks/content-search.ts';
import {
  batchUpdateDeskManagement,
  type NativeDeskSessionManagementRepository,
} from './tasks/task-management.ts';
import { SessionManagementModelClient } from './model-client.ts';
import {
  assertDistinctSessions,
  readDraftReferences,
  readListQuery,
  readSessionUpdate,
  type SessionManagementUpdate,
} from './requests.ts';
import {
  type FoundSession,
  type SessionScope,
  SessionIntelligenceService,
} from './session-intelligence.ts';
import type {
  ManagedSessions,
  ManagementEntry,
  ManagementUpdateResult,
} from './managed-sessions.ts';
import { SessionManagementRepository } from './session-management.ts';
import { AppSessionIndex } from './session-index.ts';

interface Deps {
  readonly databases: AppAgentDatabases;
  readonly models: Pick<UtilityModelClient, 'query'>;
  readonly limit: RequestLimit;
  /** The sessions that applications have opened in tasks. */
  readonly tasks?: NativeDeskSessionManagementRepository;
  readonly onChanged: (session: { readonly appId: string; readonly sessionId: string }) => void;
  /** Runs the work for the identity whose applications these are. */
  readonly runAsOwner: (work: () => void) => void;
}

interface Invocation {
  readonly signal?: AbortSignal;
}

/** The conversations of all applications, as lists show them. */
export class AppSessionManagement {
  readonly #deps: Deps;
  readonly #intelligence: SessionIntelligenceService;
  readonly #stopFollowing: Dispose;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#intelligence = new SessionIntelligenceService({
      models: new SessionManagementModelClient(deps.models),
      limit: deps.limit,
    });
    // The user can also rename, archive, read and delete conversations in the window.
    this.#stopFollowing = onConversationChanged(({ chatId }) =>
      deps.runAsOwner(() => {
        const session = this.#findSession(chatId);
        if (session) deps.onChanged(session);
      }),
    );
  }

  /** Returns the conversations of one application. `assertCurrent` throws once it may no longer manage them. */
  nkappManagement(creator: AppScope, assertCurrent: () => void): NkappManagement {
    return new NkappManagement(creator, { ...this.#deps, assertCurrent }, this.#intelligence);
  }

  /** Cancels what models are asked about conversations. */
  dispose(): Promise<void> {
    this.#stopFollowing();
    return this.#intelligence.dispose();
  }

  /** Returns the session of an application that runs in a task, or undefined for the user's own tasks. */
  #findSession(chatId: string): { readonly appId: string; readonly sessionId: string } | undefined {
    const chat = getChatRow(chatId);
    const { appId, appSessionId } = agentExecutionOwner.read(chat) ?? {};
    if (typeof appId === 'string') return { appId, sessionId: String(appSessionId) };
    if (deskComponentBinding.read(chat) === undefined) return undefined;
    return this.#deps.tasks?.byChatId(chatId);
  }
}

/** Lists, changes, summarises and searches the conversations of one application. */
class NkappManagement {
  readonly #creator: AppScope;
  readonly #deps: Deps & { readonly assertCurrent: () => void };
  readonly #intelligence: SessionIntelligenceService;

  constructor(
    creator: AppScope,
    deps: Deps & { readonly assertCurrent: () => void },
    intelligence: SessionIntelligenceService,
  ) {
    this.#creator = creator;
    this.#deps = deps;
    this.#intelligence = intelligence;
  }

  index(): AppSessionIndex {
    this.#deps.assertCurrent();
    return new AppSessionIndex(this.#deps.databases.forApp(this.#creator.appId));
  }

  list(query: unknown = {}, drafts?: unknown): ReturnType<SessionManagementRepository['list']> {
    return this.#sessions().list(readListQuery(query), readDraftReferences(drafts));
  }

  retrieve(sessionId: string): ManagementEntry | null {
    return this.#owner(sessionId).retrieve(sessionId);
  }

  /** Lists the tasks that the application has opened for the user. */
  listTasks(query?: unknown): ReturnType<NativeDeskSessionManagementRepository['list']> {
    this.#deps.assertCurrent();
    return this.#deps.tasks?.list(this.#creator, query) ?? { data: [], hasMore: false };
  }

  /** Renames, pins or archives sessions. Their conversations get the new names too. */
  batchUpdate(updates: readonly unknown[]): readonly ManagementUpdateResult[] {
    const checked = updates.map(readSessionUpdate);
    assertDistinctSessions(checked);
    const { tasks } = this.#deps;
    const isTask = ({ sessionId }: SessionManagementUpdate): boolean =>
      Boolean(tasks?.retrieve(this.#creator, sessionId));
    const ofTasks = checked.filter(isTask);
    const sessions = checked.filter((update) => !ofTasks.includes(update));
    const results = [
      ...this.#updateSessions(sessions),
      ...(tasks && ofTasks.length > 0
        ? batchUpdateDeskManagement({ updates: ofTasks }, this.#creator, tasks).results
        : []),
    ];
    const bySession = new Map(results.map((result) => [result.sessionId, result]));
    return checked.map(({ sessionId }) => bySession.get(sessionId)!);
  }

  #updateSessions(updates: readonly SessionManagementUpdate[]): readonly ManagementUpdateResult[] {
    const sessions = this.#sessions();
    return sessions.batchUpdate(updates).map((result, index) => {
      const { sessionId, title } = updates[index]!;
      if (!result.entry || title === undefined) return result;
      const [{ subChatId } = {}] = sessions.listConversations(sessionId);
      // The user may have deleted the conversation, but not the session.
      if (subChatId && !isInTrash(subChatId)) {
        renameSubChat({ id: subChatId, name: title.trim(), source: 'nkapp' });
      }
      return { ...result, entry: sessions.retrieve(sessionId) };
    });
  }

  markRead(sessionId: string, activityVersion: string): ManagementEntry {
    return this.#owner(sessionId).markRead(sessionId, activityVersion);
  }

  /** Has a model bring the summary of a session up to date. */
  summarize(sessionId: string, invocation: Invocation = {}): Promise<void> {
    return this.#intelligence.summarizeInScope(this.#scope(), { sessionId }, invocation);
  }

  search(
    request: Parameters<SessionIntelligenceService['searchInScope']>[1],
    invocation: Invocation = {},
  ): Promise<readonly FoundSession[]> {
    return this.#intelligence.searchInScope(this.#scope(), request, invocation);
  }

  /** Finds sessions that nobody has used for long. */
  recommend(
    request: Parameters<SessionIntelligenceService['recommendFromFacts']>[1],
    limit: number,
    signal?: AbortSignal,
  ): ReturnType<SessionIntelligenceService['recommendFromFacts']> {
    return this.#intelligence.recommendFromFacts(this.#scope(), request, limit, signal);
  }

  /** Finds the words in the names of sessions and in what was said there. */
  keyword({
    query,
    limit,
  }: {
    readonly query: string;
    readonly limit: number;
  }): readonly FoundSession[] {
    const sessions = this.#sessions().listConversations();
    const tasks = this.#deps.tasks?.listConversations(this.#creator) ?? [];
    const all = [...sessions, ...tasks];
    const hits = searchConversations(undefined, query, all);
    const named = all.filter(({ title }) => title !== null && containsWords(title, query));
    const ids = new Set([...named.map(({ id }) => id), ...hits.keys()]);
    return [...ids].slice(0, limit).flatMap((id) => {
      const session = this.retrieve(id);
      return session ? { session, snippet: hits.get(id)?.snippet ?? null } : [];
    });
  }

  #scope(): SessionScope {
    return {
      key: this.#creator.appId,
      store: {
        list: (query) => this.list(query),
        listTasks: () => this.listTasks({ view: 'all', limit: 100 }).data,
        readSummarySource: (sessionId) => this.#owner(sessionId).readSummarySource(sessionId),
        saveSummary: (sessionId, ...summary) =>
          this.#owner(sessionId).saveSummary(sessionId, ...summary),
      },
      searchKeyword: (request) => this.keyword(request),
    };
  }

  #sessions(): SessionManagementRepository {
    const { databases, assertCurrent, onChanged } = this.#deps;
    assertCurrent();
    const { appId } = this.#creator;
    return new SessionManagementRepository(databases.forApp(appId), appId, {
      onChanged: (sessionId) => onChanged({ appId, sessionId }),
      readChatName(chatId) {
        const { name, deletedAt } = getChatRow(chatId) ?? {};
        return (!deletedAt && name) || undefined;
      },
      getUnreadChatIds: getSessionUnread().getUnreadChatIds,
    });
  }

  /** Returns what manages a session: it runs in a task, or belongs to the application's own agent. */
  #owner(sessionId: string): ManagedSessions {
    const sessions = this.#sessions();
    const tasks = this.#deps.tasks?.forCreator(this.#creator);
    return tasks?.retrieve(sessionId) ? tasks : sessions;
  }
}

const searchConversations = createNativeSessionKeywordSearch<
  undefined,
  { readonly id: string; readonly chatId: string | null }
>((_context, { chatId }) => chatId ?? undefined);
