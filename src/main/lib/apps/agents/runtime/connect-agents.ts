import type { UtilityModelClient } from '#main/lib/agent-engines/model-gateway/utility-model-client.ts';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { ChatCreation } from '#main/lib/chat-sessions/lifecycle/chat-creation.ts';
import type { ChatDeletion } from '#main/lib/chat-sessions/lifecycle/chat-deletion.ts';
import type { ChatForks } from '#main/lib/chat-sessions/lifecycle/chat-forks.ts';
import { AgentExecutionConversations } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { type AsyncDispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createReminderCapability } from '../../capabilities/session-capabilities.ts';
import { createInstalledOwnerId } from '../../constants.ts';
import { AppAgentAccess, type AuthorizeApp } from '../../host/app-agent-access.ts';
import type { AppAgentParticipant, AppHostService } from '../../host/app-host-service.ts';
import { AppSkillPackageStore } from '../../host/app-skill-store.ts';
import type { InstalledApp } from '../../host/installed-app.ts';
import type { AppCapability } from '../../host/runtime-source.ts';
import { type HostIdentityLease, runWithHostIdentityLease } from '../../identity/host-identity.ts';
import { createContentCapability } from '../content/content-capability.ts';
import { provideFormSessions } from '../../views/form-owners.ts';
import { provideSessionTasks } from '../../views/operations/app-sessions.ts';
import { AppAgentDatabaseManager } from '../database/database-manager.ts';
import { AgentDefinitionRepository } from '../definitions/definition-repository.ts';
import type { AgentSpec } from '../definitions/agent-spec.ts';
import { AgentOwner } from '../owner/agent-owner.ts';
import { createInstalledAgentHooks, registerAgentHooks } from '../policy/agent-hooks.ts';
import { type AgentPolicyDeps, registerAgentPolicies } from '../policy/agent-policies.ts';
import { ResponsePruner } from '../responses/response-pruner.ts';
import {
  connectAgentPresentation,
  openAgentPresentation,
} from '../presentation/connect-presentation.ts';
import { AgentResponseService } from '../responses/response-service.ts';
import {
  type AppSchedules,
  connectSchedules,
  type ScheduleEnvironment,
} from '../schedules/connect-schedules.ts';
import { isScheduledRunBinding } from '../schedules/scheduled-runs.ts';
import { connectDeskSessions, openDeskSessions } from '../sessions/desk/connect-desk.ts';
import { serveDeskSessions } from '../sessions/desk/desk-capability.ts';
import { SessionCreationRepository } from '../sessions/dock/session-store.ts';
import { AppSessionManagement } from '../sessions/management/app-sessions.ts';
import { createSessionsCapability } from '../sessions/management/sessions-capability.ts';
import { createAgentCapability } from './agent-capability.ts';
import { AgentCapabilityRuntime } from './agent-capability-runtime.ts';
import { createDefinitionSource } from './agent-definitions.ts';

type OwnerDeps = ConstructorParameters<typeof AgentOwner>[0];

/** The conversations of the user, in which the agents of applications work. */
export interface AgentEnvironment
  extends
    Omit<OwnerDeps, 'chats' | 'log'>,
    Pick<AgentPolicyDeps, 'listInstalledSkills' | 'findApplicationTools'> {
  readonly chats: Pick<ChatSessions, 'submitter' | 'sessions' | 'queue' | 'extensions'>;
  readonly creation: Pick<ChatCreation, 'createChat'>;
  readonly forks: Pick<ChatForks, 'forkConversationFromMessage' | 'registerDeskForks'>;
  readonly deletion: Pick<ChatDeletion, 'moveToTrash' | 'permanentlyDeleteChatWithCleanup'>;
  readonly schedules: ScheduleEnvironment;
  /** Summarises and finds conversations. */
  readonly models: Pick<UtilityModelClient, 'query'>;
}

interface Deps {
  readonly host: AppHostService;
  readonly lease: HostIdentityLease;
  readonly dataDirectory: string;
  readonly environment: AgentEnvironment;
  readonly authorize?: AuthorizeApp;
  readonly log: CategoryLogger;
}

/** What the host does for the code of applications that works with agents. */
export const agentCapabilityNames = [
  'agent',
  'content',
  'reminders',
  'scheduledTasks',
  'sessions',
] as const;

type Opened = ReturnType<typeof openAgents>;

/** Connects the agents of an identity's applications. Their databases are opened at the first use. */
export function connectAgents(deps: Deps): AppAgentParticipant & {
  /** Serves one of `agentCapabilityNames` to the code of applications. */
  readonly serve: (
    name: (typeof agentCapabilityNames)[number],
    ...call: Parameters<AppCapability>
  ) => unknown;
  readonly startSchedules: AppSchedules['start'];
  readonly dispose: AsyncDispose;
} {
  const { host, lease, environment, log } = deps;
  let opened: Opened | undefined;
  const open = (): Opened => (opened ??= openAgents(deps));
  const report = (error: unknown): void => {
    log.warn('Failed to end the agents of an application', { error: errorMessage(error) });
  };
  const end = (work: (agents: Opened) => Promise<void>): void => {
    if (opened) runWithHostIdentityLease(lease, () => work(opened!)).catch(report);
  };
  const { forks, chats } = environment;
  const { extensions } = chats;
  const schedules = connectSchedules({
    host,
    lease,
    databases: { forApp: (appId) => open().databases.forApp(appId) },
    environment: environment.schedules,
    extensions,
    openAgents: () => open(),
    log,
  });
  const assertContribution = (appId: string): void => {
    if (host.findInstalled(appId)) return;
    const message = 'The application of this task is not available';
    throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
  };
  const tasks = connectDeskSessions({ extensions, assertContribution }, () => open().desk);
  const disposals = [
    connectAgentPresentation({ extensions, forks, log }, () => open().presentation),
    provideSessionTasks((appId, sessionId) =>
      runWithHostIdentityLease(lease, () => open().findTaskId(appId, sessionId)),
    ),
    provideFormSessions(({ sessionId: appSessionId, ...owner }) =>
      open().runtime.assertSessionAvailableForPresentation({ ...owner, appSessionId }),
    ),
    tasks.dispose,
    registerAgentPolicies(extensions, {
      findDeskSession: tasks.findDeskSession,
      findAgent: (request) => open().findAgent(request),
      provideContext: (request) => open().readContext(request),
      skills: { resolve: (...request) => open().skills.resolve(...request) },
      listInstalledSkills: environment.listInstalledSkills,
      findApplicationTools: environment.findApplicationTools,
    }),
    registerAgentHooks(extensions, createInstalledAgentHooks(host)),
    host.onWorkerEvent(({ event }) => {
      if (event.type !== 'worker.exit') return;
      end(({ runtime }) => runtime.invalidateWorker(event.identity));
    }),
    host.onRuntimeChanged(({ app, isRunning }) => {
      if (!isRunning) end(({ runtime }) => runtime.invalidateApplication(app.appId));
    }),
  ];
  return {
    serve: (name, ...call) =>
      runWithHostIdentityLease(lease, () =>
        name === 'scheduledTasks' ? schedules.serve(...call) : open().capabilities[name](...call),
      ),
    startSchedules: schedules.start,
    async revokeQueuedInputs(appId) {
      const agents = opened;
      if (!agents) return;
      await runWithHostIdentityLease(lease, () => agents.endResponses(appId)).catch(report);
    },
    removeMainAgent: ({ appId }) => opened?.closeDatabase(appId),
    async dispose() {
      disposeAll(disposals);
      await opened?.dispose();
    },
  };
}

function openAgents({ host, lease, dataDirectory, environment, authorize, log }: Deps) {
  const { chats, creation, deletion, forks, models } = environment;
  const databases = new AppAgentDatabaseManager({
    dataDirectory,
    assertCurrent: lease.assertCurrent,
    mayCreate: (appId) => host.findInstalled(appId) !== undefined,
    log,
  });
  const definitions = new AgentDefinitionRepository(databases);
  const sessions = new SessionCreationRepository({ databases });
  const skills = new AppSkillPackageStore({
    dataDirectory,
    onChanged: () => {},
    readManagedSkills: host.readManagedSkillSource,
  });
  const source = createDefinitionSource(host);
  const stopPruning = new ResponsePruner(databases).start(log);
  const owner = new AgentOwner({ ...environment, chats, log });
  const conversations = new AgentExecutionConversations({
    createChat: (chat) => creation.createChat(chat),
  });
  const desk = openDeskSessions({ databases, definitions: sessions, conversations, environment });
  const readTitle = (appId: string, sessionId: string): string | undefined =>
    databases
      .forApp(appId)
      .prepare<[string], string | null>(
        'SELECT title FROM agent_session_management WHERE session_id = ?',
      )
      .pluck()
      .get(sessionId) ?? undefined;
  const responses = new AgentResponseService({
    databases: { forApp: (appId) => databases.forApp(appId) },
    owner,
    ensureConversation: ({ appId, appSessionId, agent }) =>
      conversations.ensure({ appId, appSessionId, agent, title: readTitle(appId, appSessionId) }),
    readAgentSpec(appId, { id: agentId, version: agentVersion, digest: agentDigest }) {
      const definition = definitions.resolve({ appId, agentId, agentVersion, agentDigest });
      if (definition) return definition.spec;
      throw new AgentCapabilityError('AGENT_HANDLE_REVOKED', 'The agent is no longer known');
    },
    resolveSkills: async (appId, agentId, capabilities) => {
      const { hostSkills, ...resolved } = await skills.resolve(
        appId,
        agentId,
        capabilities as never,
      );
      return { skills: resolved.skills, hostSkills };
    },
    assertBindingUsable(binding) {
      if (!isScheduledRunBinding(binding)) runtime.assertBindingUsable(binding);
    },
    assertAppActive(appId) {
      if (host.findInstalled(appId)) return;
      throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The application is not available');
    },
    log,
  });
  const principal = { type: 'user', id: lease.scope?.identityKey ?? 'local' };
  const runtime = new AgentCapabilityRuntime({
    databases,
    definitions,
    sessions,
    responses,
    source,
    resolveSkills: (...request) => skills.resolve(...request),
    // A failure means that the worker has ended.
    keepRunning: (appId, work) => void host.keepRunning(appId, work).catch(() => {}),
    principal,
    track({ operation, ...properties }) {
      const event = { module: 'nkapp', event_type: `nkapp_agent_${operation}`, properties };
      try {
        trackingService.trackEvent(event);
      } catch (error) {
        log.warn('Agent capability tracking record failed', { ...properties, operation, error });
      }
    },
    desk: {
      create: (...creation) => desk.sessions.create(...creation),
      hasCreation: (...creation) => desk.sessions.hasCreation(...creation),
      findResponseSession(appId, responseId) {
        const sessionId = desk.turns.findSessionId(appId, responseId);
        return sessionId === undefined ? undefined : { kind: 'desk', sessionId };
      },
    },
  });
  const access = new AppAgentAccess({
    host,
    authorize,
    agents: {
      ...source,
      publishMainAgent({ origin, spec, digest }) {
        const { operationId: packageOperationId, ...installation } = origin;
        return definitions.publishMain({ ...installation, packageOperationId, spec, digest });
      },
      clearMainAgent: (appId) => definitions.clearMain(appId),
      readSessionContext(appId, appSessionId) {
        const context = runtime.readAppSessionAgentContext({ appId, appSessionId });
        const app = host.findInstalled(appId);
        if (!context || !app) return undefined;
        // The installed code answers, also for an agent that an earlier version has described.
        const { installationId, operationId } = app;
        const callbacks = host.findComponent(appId)?.description.definitionCallbacks;
        const definition = {
          ...context.definition,
          origin: { appId, installationId, operationId },
          hasContext: callbacks?.provideAgentContext === true,
        };
        return { ...context, definition };
      },
    },
  });
  const presentation = openAgentPresentation({
    dataDirectory,
    databases,
    sessions,
    conversations,
    source,
    findInstalled: (appId) => host.findInstalled(appId),
    forks,
    deletion,
    log,
  });
  type Session = { readonly appId: string; readonly appSessionId: string };
  const findConversation = (session: Session) => {
    try {
      const { agent } = sessions.requireSession(session);
      return conversations.getExisting({ ...session, agent });
    } catch (error) {
      if (hasErrorCode(error, 'AGENT_CONVERSATION_NOT_FOUND')) return undefined;
      throw error;
    }
  };
  const management = new AppSessionManagement({
    databases,
    models,
    desk: desk.management,
    onChanged() {},
  });
  const isCurrent = (app: InstalledApp): boolean => host.isCurrent(app);
  const serveOwnAgent = createAgentCapability({
    runtime,
    sessions,
    isCurrent,
    prepareDeletion(session) {
      const conversation = findConversation(session);
      if (conversation && chats.sessions.isTaskRunning(conversation.subChatId)) {
        throw new AgentCapabilityError('SESSION_BUSY', 'The agent is working in this session');
      }
      return async () => {
        if (conversation) await deletion.moveToTrash([conversation.chatId]);
      };
    },
  });
  const serveAgent = serveDeskSessions(
    {
      ...desk,
      createSession: (...request) => runtime.createDeskSession(...request),
      getBridge: (appId) =>
        runtime.getOrCreateBridge({ ownerId: createInstalledOwnerId(appId), appId }),
      isCurrent,
    },
    serveOwnAgent,
  );
  const serveReminders = createReminderCapability({
    reminders: desk.reminders,
    requireSession(appId, { kind, sessionId }) {
      if (desk.bindings.isDeskSessionOf(appId, sessionId)) return { kind: 'desk', sessionId };
      if (kind !== 'native') sessions.assertExisting({ appId, appSessionId: sessionId });
      else throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Session not found');
      return { kind: 'agentDock', sessionId };
    },
    findPackageOperationId: (appId) => host.findInstalled(appId)?.operationId,
  });
  return {
    capabilities: {
      agent: serveAgent,
      content: createContentCapability(presentation.content),
      reminders: serveReminders,
      sessions: createSessionsCapability(
        management,
        ({ appId, installationId }) => host.findInstalled(appId)?.installationId === installationId,
      ),
    },
    presentation,
    newConversations: presentation.newConversations,
    databases,
    responses,
    principal,
    desk,
    runtime,
    skills,
    /** Returns what the application wants its agent to know in the next turn. */
    readContext: (request: Parameters<AgentPolicyDeps['provideContext']>[0]) =>
      access.provideAssistantAgentContext(request),
    findAgent({ ownerRunId, ...session }: Parameters<AgentPolicyDeps['findAgent']>[0]) {
      const reference = { kind: 'agentDock', sessionId: session.appSessionId } as const;
      const accepted = owner.toolScopes.resolveActive(reference, ownerRunId)?.spec;
      return (accepted as AgentSpec | undefined) ?? sessions.definitionFor(session)?.spec;
    },
    /** Returns the task in which a session of the application runs. */
    findTaskId(appId: string, sessionId: string): string | undefined {
      const { reference, target } = desk.bindings.findBinding(sessionId, false) ?? {};
      return reference?.appId === appId ? target?.chatId : undefined;
    },
    async endResponses(appId: string): Promise<void> {
      await desk.turns.revokeQueuedInputs(appId);
      await responses.endApplication(appId);
    },
    closeDatabase(appId: string): void {
      desk.turns.releaseApplication(appId);
      databases.release(appId);
    },
    async dispose(): Promise<void> {
      await responses.dispose();
      await runtime.dispose();
      stopPruning();
      await management.dispose();
      presentation.dispose();
      owner.dispose();
      desk.dispose();
      databases.close();
    },
  };
}
