import { expect, onTestFinished } from 'vitest';
import {
  type AgentResponseEvent,
  isAgentResponseEvent,
} from '#shared/apps/agents/response-events.ts';
import { NUVIKWORK_RUNTIME_VERSION } from '#shared/apps/versions.ts';
import { textInput } from '../../../owner/run-input.ts';
import { createTestLifecycle } from '#main/lib/chat-sessions/lifecycle/test/test-lifecycle.ts';
import { createTestChat, type TestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { AgentExecutionConversations } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { registerTurnEnvironment } from '#main/lib/chat-sessions/turns/turn-environment.ts';
import { createOwnersGuards } from '#main/lib/permissions/test/owners-guards.ts';
import { createTestPermissions } from '#main/lib/permissions/test/test-permissions.ts';
import type { submitWithSensitiveCheck } from '#main/lib/security/sensitive-data.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { TestDatabases } from '../../../database/test/test-databases.ts';
import { registerAgentPolicies } from '../../../policy/agent-policies.ts';
import { RequestLimit } from '../../../request-limit.ts';
import { SessionCreationRepository } from '../../own-agent/session-store.ts';
import { connectTaskSessions, openTaskSessions } from '../connect-tasks.ts';
import type { TaskSessionRequest } from '../task-creation.ts';

export const appId = 'com.example.crm';
const request: TaskSessionRequest = {
  clientRequestId: 'open',
  state: { customer: 7 },
  contributionId: 'customers',
};

const protectKeys = (async (message, _sender, proceed) => {
  const userMessageParts = message.userMessageParts?.map((part) =>
    part.type === 'text' ? { ...part, text: part.text.replaceAll(/sk-\w+/g, 'TOKEN') } : part,
  );
  return proceed({ ...message, userMessageParts });
}) as typeof submitWithSensitiveCheck;

/** Returns the services of an application that has opened a conversation for the user. */
export async function openTask() {
  const permissions = createTestPermissions('full_access');
  const chat = await createTestChat({
    agentOptions: (session) => createOwnersGuards(session, permissions),
  });
  const databases = new TestDatabases();
  const services = connect(chat, databases, permissions);
  const caller = { appId, installationId: 'installation', assertCurrent() {} };
  const create = (more: Partial<TaskSessionRequest> = {}, by = caller) =>
    chat.asUser(() =>
      services.creation.create(by, { ...request, ...more }, () => by.assertCurrent()),
    );
  const { id } = await create();
  const record = chat.asUser(() => services.sessions.retrieve(caller, id))!;
  return { chat, databases, permissions, ...services, caller, create, ...record };
}

export function connect(
  chat: TestChat,
  databases: TestDatabases,
  { interactions, approvals }: ReturnType<typeof createTestPermissions>,
) {
  const { extensions, turnEvents } = chat;
  const { creation, deletion, forks: chatForks } = createTestLifecycle(chat);
  const getUploadsDirectory = async (): Promise<string> => chat.directory;
  const task = openTaskSessions({
    databases,
    limit: new RequestLimit(),
    definitions: new SessionCreationRepository({ databases }),
    conversations: new AgentExecutionConversations({
      createChat: (request) => creation.createChat(request),
    }),
    environment: {
      chats: chat,
      creation,
      deletion,
      turnEvents,
      interactions,
      approvals,
      getUploadsDirectory,
      checkMessage: protectKeys,
    },
  });
  onTestFinished(task.dispose);
  const unused = (): never => {
    throw new Error("Only an application's own agent needs this");
  };
  const offered = new Set([request.contributionId, appId]);
  AppProfile.bootstrap(profileDefinition);
  registerTurnEnvironment(extensions);
  const { findTaskSession } = connectTaskSessions(
    {
      extensions,
      assertContribution(_appId, contributionId) {
        if (offered.has(contributionId)) return;
        throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', 'The application is switched off');
      },
    },
    () => task,
  );
  registerAgentPolicies(extensions, {
    findTaskSession,
    findAgent: unused,
    nameApp: (appId) => appId,
    provideContext: unused,
    listInstalledSkills: async () => [],
    findApplicationTools: unused,
    skills: { resolve: unused },
  });
  return { ...task, offered, chatForks, deletion };
}

export type OpenedTask = Awaited<ReturnType<typeof openTask>>;

/** Sends a message to the task. Its text is its request id. */
export function send(
  { chat, turns, caller, session }: OpenedTask,
  text: string,
  more: object = {},
) {
  const message = { sessionId: session.id, clientRequestId: text, input: [textInput(text)] };
  return chat.asUser(() => turns.inputs.submit(caller, { mode: 'followup', ...message, ...more }));
}

/** Reads the events of a response until it has ended. */
export async function readResponse(
  { chat, turns, caller }: OpenedTask,
  id: string,
  startingAfter = 0,
) {
  const events: AgentResponseEvent[] = [];
  const stream = chat.asUser(() => turns.stream(caller, id, { startingAfter }));
  for await (const event of stream) events.push(event);
  expect(events.filter((event) => !isAgentResponseEvent(event, NUVIKWORK_RUNTIME_VERSION))).toEqual(
    [],
  );
  return events;
}
