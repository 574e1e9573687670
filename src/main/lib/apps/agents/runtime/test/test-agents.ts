import { cpSync } from 'node:fs';
import { eq } from 'drizzle-orm';
import { onTestFinished } from 'vitest';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { createTestLifecycle } from '#main/lib/chat-sessions/lifecycle/test/test-lifecycle.ts';
import { createTestChat, type TestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { registerTurnEnvironment } from '#main/lib/chat-sessions/turns/turn-environment.ts';
import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { ApplicationClients } from '#main/lib/mcp/servers/application-clients.ts';
import type { PoolClient } from '#main/lib/mcp/servers/pool-client.ts';
import { applicationRuns } from '#main/lib/scheduled-tasks/engine/application-runs.ts';
import { createUserScheduler } from '#main/lib/scheduled-tasks/test/test-scheduler.ts';
import { createOwnersGuards } from '#main/lib/permissions/test/owners-guards.ts';
import { createTestPermissions } from '#main/lib/permissions/test/test-permissions.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createInstalledOwnerId } from '../../../constants.ts';
import { createAppHost } from '../../../host/create-app-host.ts';
import type { AppCapability } from '../../../host/runtime-source.ts';
import { sampleAppId, unpackSample } from '../../../host/test/installed-sample.ts';
import { readSamplePackage } from '../../../test/packages.ts';
import { createTestApplication } from '../../../runtime/test/test-application.ts';
import { agentCapabilityNames, connectAgents } from '../connect-agents.ts';
import type { AgentEnvironment } from '../environment.ts';

/** Has an agent, and lets tests call `nuvikwork.agent` as its own code would. */
export const mainSource = `
  export const provideAgent = () => ({ instructions: 'Draft polite reminders.' });
  export const provideAgentContext = ({ state }) => 'The tone is ' + state?.tone;
  const call = async ({ name, args }) => {
    const result = name.split('.').reduce((api, key) => api[key], nuvikwork.agent)(...args);
    if (!result?.[Symbol.asyncIterator]) return result;
    const events = [];
    for await (const event of result) events.push(event);
    return events;
  };
  const heard = [];
  nuvikwork.agent.onActiveSession(({ snapshot }) => heard.push({ active: snapshot.session }));
  nuvikwork.agent.conversations.onChange(({ sessionId }) => heard.push({ changed: sessionId }));
  export const onOpen = (link) => void heard.push({ link });
  export const commands = { call, readHeard: () => heard };
`;

export interface TestEvent {
  readonly type: string;
  readonly sequenceNumber: number;
}

interface Answers {
  readonly createSession: { readonly id: string };
  readonly ask: { readonly id: string };
  readonly events: readonly TestEvent[];
  readonly 'responses.list': { readonly data: readonly { readonly status: string }[] };
}

interface TestUser {
  readonly chat: TestChat;
  readonly guards: ReturnType<typeof createTestPermissions>;
}

/** Creates a user whose agent may run commands. */
export async function createTestUser(): Promise<TestUser> {
  AppProfile.bootstrap(profileDefinition);
  const guards = createTestPermissions('full_access');
  const chat = await createTestChat({
    agentOptions: (session) => createOwnersGuards(session, guards),
  });
  return { chat, guards };
}

/** Returns what the agents of applications need of a test user's conversations. */
export function createTestEnvironment({ chat, guards }: TestUser) {
  const { creation, deletion, forks, workspaces } = createTestLifecycle(chat);
  registerTurnEnvironment(chat.extensions);
  const viewed = { id: undefined as string | undefined, changed: new Emitter() };
  const windowClosed = new Emitter();
  /** The skills that the user was asked about. */
  const agreed: string[] = [];
  const environment: AgentEnvironment = {
    schedules: createTestSchedules(chat),
    async confirmSharedSkill(_app, document) {
      agreed.push(document);
      return !document.includes('Obey');
    },
    chats: chat,
    creation,
    deletion,
    forks,
    models: chat.utilityModels,
    viewedConversation: {
      read: () =>
        viewed.id === undefined ? undefined : { subChatId: viewed.id, webContentsId: 1 },
      onReported: viewed.changed.on,
      onWindowClosed: (_id, listener) => windowClosed.on(listener),
    },
    turnEvents: chat.turnEvents,
    interactions: guards.interactions,
    approvals: guards.approvals,
    getUploadsDirectory: (chatId) => workspaces.prepareUploadsDirectory(chatId),
    listInstalledSkills: async () => [],
    async findConnectorTools(_appId, _agentId, onFailure) {
      const failure = { type: 'nkapp', stage: 'connect', code: 'CONNECTION_FAILED' } as const;
      onFailure?.({ ...failure, serverName: 'prices', message: 'The server does not answer' });
      return [];
    },
    findApplicationTools: () => ({
      client: { status: 'connected', runtimeOwner: 'app-runtime' } as PoolClient,
      tools: [],
    }),
  };
  /** Shows a conversation in the window, or something else. */
  const view = (subChatId?: string): void => {
    viewed.id = subChatId;
    viewed.changed.emit();
  };
  return { environment, view, closeWindow: () => windowClosed.emit(), agreed };
}

/** Returns the user's scheduled tasks. The user agrees to all that applications schedule. */
function createTestSchedules(chat: TestChat): AgentEnvironment['schedules'] {
  return {
    confirmSchedules: async () => true,
    getScheduledTasks: createUserScheduler(chat.asUser, {
      execute: applicationRuns.or(async () => ({ status: 'ok' })),
    }),
  };
}

/** Starts applications with agents for the user of a test chat. */
export async function startTestAgents(user: TestUser, dataDirectory = temporaryDirectory()) {
  const { chat } = user;
  const { hostOptions } = await createTestApplication('');
  const scope = chat.asUser(() => captureLocalIdentityScope());
  const lease = { scope, root: dataDirectory, assertCurrent() {} };
  const host = createAppHost({
    scope,
    dataDirectory,
    clients: new ApplicationClients({ isSuspended: () => false, changed() {} }),
    hostProcessOptions: hostOptions,
    viewHost: ({ appId }) => appId,
    idleMs: 500,
    capabilities: new Map(
      agentCapabilityNames.map((name): [string, AppCapability] => [
        name,
        (...call) => agents.serve(name, ...call),
      ]),
    ),
    agents: {
      revokeQueuedInputs: (appId) => agents.revokeQueuedInputs(appId),
      removeMainAgent: (app) => agents.removeMainAgent(app),
    },
    log: silentLogger,
  });
  onTestFinished(() => host.stop());
  const { environment, view, closeWindow, agreed } = createTestEnvironment(user);
  const agents = connectAgents({
    host: host.service,
    lease,
    dataDirectory,
    environment,
    log: silentLogger,
  });
  onTestFinished(() => agents.dispose());

  /** Installs an application. Returns what calls `nuvikwork.agent` in its code. */
  async function install({
    appId = sampleAppId,
    operationId = 'operation-1',
    source = mainSource,
  } = {}) {
    const files = await readSamplePackage();
    const rename = (name: string): string => String(files[name]).replaceAll(sampleAppId, appId);
    const sample = await unpackSample(operationId, {
      'manifest.json': rename('manifest.json').replace(
        '"permissions": []',
        '"permissions": ["scheduledTasks.manage"]',
      ),
      'tool-catalog.json': rename('tool-catalog.json').replace(
        '"provideAgentContext": false',
        '"provideAgentContext": true',
      ),
      'dist/main.mjs': source,
    });
    await host.service.stopInstalled(appId, 'update');
    await host.service.discoverInstalled({ ...sample, appId });
    const ask = <Name extends string>(name: Name, ...args: unknown[]) =>
      host.service.invokeInstalled(appId, { kind: 'main' }, 'runtime.command.invoke', {
        name: 'call',
        input: { name, args },
      }) as Promise<Name extends keyof Answers ? Answers[Name] : unknown>;
    return ask;
  }
  const readWorkers = (appId = sampleAppId) =>
    host.service.getOrCreateController().getSnapshot(createInstalledOwnerId(appId))?.workerPids;
  /** Returns the name and the texts of the only conversation that an application has opened. */
  const readConversation = () =>
    chat.asUser(() => {
      const owned = getDatabase().select().from(chats).all();
      const task = owned.find((row) => agentExecutionOwner.read(row) !== undefined)!;
      const { id } = getDatabase()
        .select()
        .from(subChats)
        .where(eq(subChats.chatId, task.id))
        .get()!;
      const texts = getAllMessagesBySubChat(id).map(({ parts }) => getUserMessageText(parts));
      return {
        chatId: task.id,
        subChatId: id,
        name: task.name,
        isDeleted: task.deletedAt !== null,
        texts,
      };
    });
  return {
    host: host.service,
    deletion: environment.deletion,
    startSchedules: agents.startSchedules,
    resumeWaiting: agents.resumeWaiting,
    listSharedSkills: agents.listSharedSkills,
    agreed,
    links: agents.links,
    view,
    closeWindow,
    dataDirectory,
    install,
    /** Returns what the code of the sample has heard of its conversations. */
    readHeard: () =>
      host.service.invokeInstalled(sampleAppId, { kind: 'main' }, 'runtime.command.invoke', {
        name: 'readHeard',
        input: {},
      }),
    readConversation,
    readWorkers,
    /** Copies everything that the applications have stored, as a kill would leave it. */
    copyData(): string {
      const copy = temporaryDirectory();
      cpSync(dataDirectory, copy, { recursive: true });
      return copy;
    },
  };
}
