import { and, inArray, isNull, ne, sql } from 'drizzle-orm';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { activeNativeChatConditions } from '#main/lib/data/chats/chat-lists.ts';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { chatIdentityCondition } from '#main/lib/data/ownership.ts';
import { localProjects } from '#main/lib/data/projects/schema.ts';
import { jsonDigest } from '#main/lib/system/json-digest.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { CodedError } from '#shared/errors.ts';
import type { CloudScopeSnapshot } from '../connection/cloud-context.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    automationExecutions: 'IDENTITY_CHANGED';
  }
}

/** What automations have run on one computer. */
export interface DesktopExecutions {
  scope: CloudScope;
  deviceId: string;
  items: DesktopExecution[];
}

export interface DesktopExecution {
  /** The id of the chat on that computer. */
  sessionId: string;
  ruleId: string;
  ruleName?: string;
}

export interface MentionableChat {
  chatId: string;
  chatName: string | null;
  runAt: number;
  chatUpdatedAt: Date | null;
}

export interface MentionGroup {
  taskId: string;
  taskName: string;
  items: MentionableChat[];
}

const chatsPerQuery = 400;

/** Returns a digest of the identity that owns automations, or null while it is not certain. */
export function getAutomationOwner(accounts = getAuthManagerV2()): string | null {
  const user = accounts.getUser();
  const hasIdentity = accounts.getLocalIdentityStatus().scope !== undefined;
  if (!user || !hasIdentity || !accounts.isAuthenticated() || !accounts.isIdentityCalibrated())
    return null;
  const { id, isBiz, orgId, teamId } = user;
  const team = isBiz ? teamId : null;
  return jsonDigest([id, isBiz ? 'biz' : 'c', orgId, team, getCurrentSessionNamespace()]);
}

/** Adds where the executions of this computer are found. */
export function projectDesktopAutomationSessionGroups(groups: DesktopExecutions) {
  const ids = groups.items.map(({ sessionId }) => sessionId);
  const rows = readInParts(ids, (part) =>
    getDatabase()
      .select({ id: chats.id, localProjectId: localProjects.id, name: localProjects.name })
      .from(chats)
      .innerJoin(localProjects, sql`${localProjects.id} = ${chats.localProjectId}`)
      .where(and(chatIdentityCondition(), isNull(localProjects.deletedAt), hasId(part)))
      .all(),
  );
  const projects = new Map(rows.map(({ id, ...project }) => [id.toLowerCase(), project]));
  return {
    ...groups,
    sessionNamespace: getCurrentSessionNamespace(),
    items: groups.items.map((item) => {
      const project = projects.get(item.sessionId.toLowerCase());
      if (!project) return item;
      return { ...item, localProjectId: project.localProjectId, localProjectName: project.name };
    }),
  };
}

/** Returns those of the chats that a message on this computer can mention. */
export function getMentionableExecutionChats(sessionIds: readonly string[]): MentionableChat[] {
  const { id, name, createdAt, updatedAt } = chats;
  return readInParts(sessionIds, (part) =>
    getDatabase()
      .select({ id, name, createdAt, updatedAt })
      .from(chats)
      .where(and(...activeNativeChatConditions(), ne(chats.chatType, 'im'), hasId(part)))
      .all(),
  ).map((row) => ({
    chatId: row.id,
    chatName: row.name,
    runAt: row.createdAt?.getTime() ?? 0,
    chatUpdatedAt: row.updatedAt,
  }));
}

/** Groups the chats by the rule that started them. Leaves out those that belong to several rules. */
export function projectDesktopAutomationMentionGroups({
  items,
}: Pick<DesktopExecutions, 'items'>): MentionGroup[] {
  const found = getMentionableExecutionChats(items.map(({ sessionId }) => sessionId));
  const chatsById = new Map(found.map((chat) => [chat.chatId.toLowerCase(), chat]));
  const rulesByChat = new Map<string, Set<string>>();
  for (const { sessionId, ruleId } of items) {
    const id = sessionId.toLowerCase();
    rulesByChat.set(id, (rulesByChat.get(id) ?? new Set()).add(ruleId));
  }
  const groups = new Map<string, MentionGroup>();
  for (const { sessionId, ruleId, ruleName } of items) {
    const id = sessionId.toLowerCase();
    const chat = chatsById.get(id);
    if (!chat || rulesByChat.get(id)!.size > 1) continue;
    // A chat that ran twice is listed once.
    chatsById.delete(id);
    const taskId = `automation/${ruleId}`;
    const group = groups.get(ruleId) ?? { taskId, taskName: ruleName || ruleId, items: [] };
    group.items.push(chat);
    groups.set(ruleId, group);
  }
  for (const { items: members } of groups.values())
    members.sort((a, b) => b.runAt - a.runAt || (a.chatId < b.chatId ? -1 : 1));
  return [...groups.values()];
}

interface ConversationDeps {
  context: () => CloudScopeSnapshot;
  getGatewayDeviceId: () => Promise<string>;
}

/** Finds the chat of an execution, if it ran on this computer. Throws `IDENTITY_CHANGED` if the caller's is not active. */
export async function resolveAutomationDesktopConversation(
  sessionId: string,
  deviceId: string,
  scope: CloudScope,
  { context, getGatewayDeviceId }: ConversationDeps,
): Promise<{ kind: 'missing' } | { kind: 'local'; chatId: string }> {
  const namespace = getCurrentSessionNamespace();
  const assertCurrent = (): void => {
    const { ready, scope: current } = context();
    const isSame = sameCloudScope(scope, current) && getCurrentSessionNamespace() === namespace;
    if (!ready || !isSame) throw new CodedError('IDENTITY_CHANGED');
  };
  assertCurrent();
  const ownId = await getGatewayDeviceId();
  assertCurrent();
  const [chat] = ownId === deviceId ? getMentionableExecutionChats([sessionId]) : [];
  return chat ? { kind: 'local', chatId: chat.chatId } : { kind: 'missing' };
}

function hasId(ids: readonly string[]) {
  return inArray(sql`lower(${chats.id})`, [...ids]);
}

function readInParts<Row>(ids: readonly string[], read: (part: readonly string[]) => Row[]): Row[] {
  const unique = [...new Set(ids.map((id) => id.toLowerCase()))];
  const parts = Array.from({ length: Math.ceil(unique.length / chatsPerQuery) }, (_, index) =>
    unique.slice(index * chatsPerQuery, (index + 1) * chatsPerQuery),
  );
  return parts.flatMap(read);
}
