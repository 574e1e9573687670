import Database from '#platform/system/sqlite.ts';
import { silentLogger } from '#shared/logger.ts';
import { initializeSchema } from '../../database/agent-database.ts';
import { RequestLimit } from '../../request-limit.ts';
import type { AgentResponseContext } from '../response-access.ts';
import { AgentResponseService } from '../response-service.ts';
import { TestOwner } from './test-owner.ts';

export const appId = 'example.notes';

const binding = {
  appId,
  runtimeInstanceId: `nkapp:${appId}`,
  generation: 1,
  principal: { type: 'user', id: 'ada' },
};

/** The application's code, as it asks in one of its sessions. */
export function contextOf(appSessionId: string, generation = 1): AgentResponseContext {
  return { binding: { ...binding, generation }, agent: { source: 'host' }, appSessionId };
}

export function openDatabase(content?: Buffer): Database.Database {
  const database = content ? new Database(content) : new Database(':memory:');
  database.pragma('foreign_keys = ON');
  if (!content) initializeSchema(database, appId);
  return database;
}

/** Starts the service on a database, as the application does after a restart. */
export function startResponses(
  database = openDatabase(),
  owner = new TestOwner(),
  isCorrected: (inputId: string) => boolean = () => false,
) {
  const service = new AgentResponseService({
    databases: { forApp: () => database },
    owner,
    ensureConversation: ({ appSessionId }) =>
      Promise.resolve({
        chatId: `chat-${appSessionId}`,
        subChatId: `sub-${appSessionId}`,
        cwd: '/',
      }),
    readAgentSpec: () => ({ capabilities: {} }),
    resolveSkills: () => Promise.resolve({ skills: [], hostSkills: undefined }),
    assertBindingUsable: () => {},
    assertAppActive: () => {},
    isCorrected,
    log: silentLogger,
    limit: new RequestLimit(),
  });
  return { service, owner, database };
}

/** Reads a response's events up to its end, or up to the given number of them. */
export async function readEvents(
  service: AgentResponseService,
  context: AgentResponseContext,
  responseId: string,
  { startingAfter = 0, count = Infinity, includePreview = false } = {},
) {
  const events = [];
  for await (const event of service.stream(context, responseId, {
    startingAfter,
    includePreview,
  })) {
    events.push(event);
    if (events.length === count) break;
  }
  return events;
}
