import { and, eq, isNull } from 'drizzle-orm';
import * as z from 'zod';
import type { NativeConversationRepository } from '#main/lib/data/chats/agent-conversations/native-conversations.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase, prepared } from '#main/lib/data/db/database.ts';
import { chatIdentityCondition } from '#main/lib/data/ownership.ts';
import { updateNativeChatManagement } from '#main/lib/data/sidebar/operations/chat-management.ts';
import { readLayout } from '#main/lib/data/sidebar/sidebar-layout.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { AgentResponse } from '../../response-model.ts';
import { type ManagementChange, readSessionUpdate } from './requests.ts';
import type { ManagementEntry } from './managed-sessions.ts';
import {
  assertSummarizes,
  describeActivity,
  digestResponses,
  prepareDeskSessionSummary,
  readSessionSummary,
  readStoredSummary,
  type SessionActivity,
  type SessionSummary,
  summarizedResponses,
  type SummarySource,
} from './summaries.ts';

/** A session that an application has in a task of the user's. */
export interface ConversationSession {
  readonly kind: 'native' | 'desk';
  readonly sessionId: string;
  readonly chatId: string;
  readonly subChatId: string;
}

interface Deps<Context> {
  /** Returns a session that the caller may use. Throws if there is none. */
  readonly requireSession: (context: Context, sessionId: string) => ConversationSession;
  /** Returns the latest responses of the agent, the oldest of them first. */
  readonly readResponses: (session: ConversationSession, count: number) => readonly AgentResponse[];
  readonly conversations: Pick<NativeConversationRepository, 'updateHostManagement' | 'pinned'>;
  readonly onChanged: (session: ConversationSession) => void;
  /** Tests whether a task has an answer that the user has not read. */
  readonly isUnread: (chatId: string) => boolean;
}

const readVersionSchema = z.string().min(1).max(512);

interface ManagementRecord {
  readonly readActivityVersion?: string;
  readonly summary?: SessionSummary;
}

type Turn = Pick<
  AgentResponse,
  'id' | 'status' | 'latestSequenceNumber' | 'input' | 'output' | 'pendingInteraction'
>;

/** Lists and changes the sessions that applications have in tasks. Their names, pins and archive are those of the tasks. */
export class NativeSessionManagementService<Context> {
  readonly #deps: Deps<Context>;

  constructor(deps: Deps<Context>) {
    this.#deps = deps;
  }

  retrieve(context: Context, sessionId: string): ManagementEntry {
    return this.#toEntry(this.#capture(context, sessionId));
  }

  update(context: Context, request: unknown): ManagementEntry {
    return this.apply(context, readSessionUpdate(request));
  }

  /** Renames, pins or archives the task, if it is still as the caller saw it. */
  apply(
    context: Context,
    { sessionId, expectedRevision, ...change }: ManagementChange,
  ): ManagementEntry {
    const { session, chat, layoutRevision } = this.#capture(context, sessionId);
    if (chat.version + layoutRevision !== expectedRevision) {
      const message = 'Native Session management revision changed';
      throw new AgentCapabilityError('REVISION_CONFLICT', message);
    }
    // A task that is in the archive keeps the time at which it got there.
    const isSame = change.archived === (chat.archivedAt !== null);
    const effective = isSame ? { ...change, archived: undefined } : change;
    updateNativeChatManagement(session, effective, {
      version: chat.version,
      layoutRevision,
      beforeCommit: () => void this.#deps.requireSession(context, sessionId),
    });
    return this.#publish(context, session);
  }

  /** Records that the user has read the latest response, unless the session has gone on since. */
  markRead(
    context: Context,
    {
      sessionId,
      activityVersion,
    }: { readonly sessionId: string; readonly activityVersion: string },
  ): ManagementEntry {
    const { session } = this.#capture(context, sessionId);
    const isStored = this.#change(session, (record) => {
      const activity = this.#readActivity(this.#capture(context, sessionId));
      if (!activity?.unread || activity.version !== activityVersion) return null;
      return { ...record, readActivityVersion: activityVersion };
    });
    return isStored ? this.#publish(context, session) : this.retrieve(context, sessionId);
  }

  readSummarySource(context: Context, sessionId: string): SummarySource | null {
    const { session, record } = this.#capture(context, sessionId);
    const responses = this.#deps.readResponses(session, summarizedResponses);
    return prepareDeskSessionSummary(responses, () => record.summary ?? null);
  }

  /** Returns null, and stores nothing, if the session has gone on since the summary's source was read. */
  saveSummary(
    context: Context,
    sessionId: string,
    sourceVersion: string,
    summary: SessionSummary,
  ): ManagementEntry | null {
    const checked = readSessionSummary(summary);
    const { session } = this.#capture(context, sessionId);
    const isStored = this.#change(session, (record) => {
      const source = this.readSummarySource(context, sessionId);
      if (source?.sourceVersion !== sourceVersion) return null;
      assertSummarizes(checked, source, 'Native ');
      return { ...record, summary: checked };
    });
    return isStored ? this.#publish(context, session) : null;
  }

  /** Returns what a turn of the session asks of the user. */
  turnActivity(
    { record, isUnread }: Pick<Snapshot, 'record' | 'isUnread'>,
    turn: Turn,
  ): SessionActivity {
    const { id, status, latestSequenceNumber, input, output, pendingInteraction } = turn;
    const digest = canonicalJsonDigest([input, output]);
    const version = [id, latestSequenceNumber, digest].join(':');
    const response = { id, status, hasQuestion: pendingInteraction !== undefined };
    return describeActivity(response, version, isUnread ? record.readActivityVersion : version);
  }

  /** Returns the ids of the messages of the latest response. */
  readLatestMessageIds(context: Context, sessionId: string): readonly string[] {
    const { output = [] } = this.#capture(context, sessionId).responses.at(-1) ?? {};
    return output.flatMap(({ type, id }) => (type === 'message' ? id : []));
  }

  #capture(context: Context, sessionId: string) {
    const session = this.#deps.requireSession(context, sessionId);
    const row = getDatabase()
      .select({ chat: chats, ext: subChats.ext })
      .from(chats)
      .innerJoin(subChats, eq(subChats.chatId, chats.id))
      .where(
        and(
          eq(chats.id, session.chatId),
          eq(subChats.id, session.subChatId),
          isNull(chats.deletedAt),
          chatIdentityCondition(),
        ),
      )
      .get();
    if (!row) throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Native Session was not found');
    return {
      session,
      chat: row.chat,
      record: readRecord(readManagement(row.ext)),
      // While the agent answers, the response before says when it last finished.
      responses: this.#deps.readResponses(session, 2),
      layoutRevision: readLayout().revision,
      isUnread: this.#deps.isUnread(session.chatId),
    };
  }

  #change(
    { chatId, subChatId }: ConversationSession,
    update: (record: ManagementRecord) => ManagementRecord | null,
  ): boolean {
    return this.#deps.conversations.updateHostManagement(chatId, subChatId, (management) =>
      update(readRecord(management)),
    );
  }

  #publish(context: Context, session: ConversationSession): ManagementEntry {
    const entry = this.retrieve(context, session.sessionId);
    this.#deps.onChanged(session);
    return entry;
  }

  #readActivity(snapshot: Snapshot): SessionActivity | null {
    const latest = snapshot.responses.at(-1);
    return latest ? this.turnActivity(snapshot, latest) : null;
  }

  #toEntry(snapshot: Snapshot): ManagementEntry {
    const { session, chat, record, responses, layoutRevision } = snapshot;
    const { summary = null } = record;
    const isStale = ({ sourceVersion }: SessionSummary): boolean =>
      sourceVersion !== digestResponses(this.#deps.readResponses(session, summarizedResponses));
    const completedAt = responses.findLast((response) => response.completedAt)?.completedAt ?? null;
    const lastRound = chat.lastRoundStartedAt.toISOString();
    return {
      id: session.sessionId,
      kind: session.kind,
      agent: { source: 'host' },
      title: chat.name || null,
      status: chat.archivedAt ? 'archived' : 'active',
      createdAt: chat.createdAt.toISOString(),
      lastActivityAt: completedAt !== null && completedAt > lastRound ? completedAt : lastRound,
      lastResponseCompletedAt: completedAt,
      // Both numbers only grow, so the sum names one state of the two.
      managementRevision: chat.version + layoutRevision,
      pinned: this.#deps.conversations.pinned(chat.id),
      pinnedAt: null,
      archivedAt: chat.archivedAt?.toISOString() ?? null,
      summary,
      summaryStale: summary !== null && isStale(summary),
      activity: this.#readActivity(snapshot),
      hasContent: responses.length > 0 || hasMessages(session.subChatId),
    };
  }
}

interface Snapshot {
  readonly session: ConversationSession;
  readonly chat: typeof chats.$inferSelect;
  readonly record: ManagementRecord;
  readonly responses: readonly AgentResponse[];
  /** The revision of the sidebar's order, which holds the pins. */
  readonly layoutRevision: number;
  /** False once the user has read the answers in a window. */
  readonly isUnread: boolean;
}

function readManagement(ext: string | null): unknown {
  const fields = ext === null ? undefined : parseJson(ext);
  const session = isRecord(fields) ? fields.hostAgentSession : undefined;
  return isRecord(session) ? session.management : undefined;
}

function readRecord(management: unknown): ManagementRecord {
  if (!isRecord(management)) return {};
  const { readActivityVersion, summary } = management;
  const version = readVersionSchema.optional().safeParse(readActivityVersion);
  if (!version.success) {
    const message = 'Native Session activity receipt is invalid';
    throw new AgentCapabilityError('STORAGE_CORRUPTED', message);
  }
  return {
    ...(version.data !== undefined && { readActivityVersion: version.data }),
    ...(summary !== undefined && {
      summary: readStoredSummary(summary, 'Native Session summary is invalid'),
    }),
  };
}

function hasMessages(subChatId: string): boolean {
  const row = prepared('SELECT 1 FROM messages WHERE sub_chat_id = $subChatId LIMIT 1').get({
    subChatId,
  });
  return row !== undefined;
}
