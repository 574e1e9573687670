import type { UtilityModelClient } from '#main/lib/agent-engines/model-gateway/utility-model-client.ts';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { ChatCreation } from '#main/lib/chat-sessions/lifecycle/chat-creation.ts';
import type { ChatDeletion } from '#main/lib/chat-sessions/lifecycle/chat-deletion.ts';
import type { ChatForks } from '#main/lib/chat-sessions/lifecycle/chat-forks.ts';
import { AgentExecutionConversations } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { deskComponentBinding } from '#main/lib/data/chats/managed-conversations.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { hasKeptText } from '#main/lib/data/drafts/kept-texts.ts';
import type { AppLinks } from '#main/lib/desktop/deep-links/routes.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { OpenedTask } from '#shared/apps/alerts.ts';
import { AgentCapabilityError, type SessionReference } from '#shared/apps/errors.ts';
import { nameOfApp } from '#shared/apps/app-name.ts';
import { type AsyncDispose, disposeAll } from '#shared/async/disposable.ts';
import { nameOfAgentInputEdit } from '#shared/chats/kept-texts.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createReminderCapability } from '../../capabilities/session-capabilities.ts';
import { createInstallationRevision, createInstalledOwnerId } from '../../constants.ts';
import { AppAgentAccess, type AuthorizeApp } from '../../host/app-agent-access.ts';
import type { AppAgentParticipant, AppHostService } from '../../host/app-host-service.ts';
import { AppSkillPackageStore, type PublicSkill } from '../../host/app-skill-store.ts';
import { createSkillCapability } from '../../host/skill-capability.ts';
import type { InstalledApp } from '../../host/installed-app.ts';
import type { AppCapability } from '../../host/runtime-source.ts';
import { type HostIdentityLease, runWithHostIdentityLease } from '../../identity/host-identity.ts';
import type { CaptureSession } from '../../host/desk-component-runtime.ts';
import { captureNkappSessionContext } from '../../views/session-views.ts';
import { createContentCapability } from '../content/content-capability.ts';
import { provideFormSessions } from '../../views/form-owners.ts';
import { provideViewSessions } from '../../views/operations/app-sessions.ts';
import { AppAgentDatabaseManager } from '../database/database-manager.ts';
import { AgentDefinitionRepository } from '../definitions/definition-repository.ts';
import type { AgentSpec } from '../definitions/agent-spec.ts';
import { AppTaskForks } from '../forks/task-forks.ts';
import { AgentOwner } from '../owner/agent-owner.ts';
import { createInstalledAgentHooks, registerAgentHooks } from '../policy/agent-hooks.ts';
import {
  type AgentPolicyDeps,
  readMentionableCapabilities,
  registerAgentPolicies,
} from '../policy/agent-policies.ts';
import { followActiveSession, type ViewedConversation } from '../presentation/active-session.ts';
import { ResponsePruner } from '../responses/response-pruner.ts';
import {
  connectAgentPresentation,
  openAgentPresentation,
} from '../presentation/connect-presentation.ts';
import { prefillMessage } from '../presentation/message-box.ts';
import { provideAgentConversationView } from '../presentation/conversation-view.ts';
import { recordUserTurns } from '../presentation/user-turns.ts';
import { AgentInputQueues } from '../presentation/input-queues.ts';
import { InputQueueEditor } from '../responses/input-queue-editor.ts';
import { AgentResponseService } from '../responses/response-service.ts';
import {
  type AppSchedules,
  connectSchedules,
  type ScheduleEnvironment,
} from '../schedules/connect-schedules.ts';
import { isScheduledRunBinding } from '../schedules/scheduled-runs.ts';
import { connectTaskSessions, openTaskSessions } from '../sessions/tasks/connect-tasks.ts';
import { serveTaskSessions } from '../sessions/tasks/task-capability.ts';
import { SessionCreationRepository } from '../sessions/own-agent/session-store.ts';
import { AppSessionManagement } from '../sessions/management/app-sessions.ts';
import { readSessionTitle } from '../sessions/management/session-management.ts';
import { createSessionsCapability } from '../sessions/management/sessions-capability.ts';
import { createAgentCapability } from './agent-capability.ts';
import { AgentCapabilityRuntime } from './agent-capability-runtime.ts';
import { createDefinitionSource } from './agent-definitions.ts';

type OwnerDeps = ConstructorParameters<typeof AgentOwner>[0];

/** The conversations of the user, in which the agents of applications work. */
export interface AgentEnvironment
  extends
    Omit<OwnerDeps, 'chats' | 'log'>,
    Pick<AgentPolicyDeps, 'listInstalledSkills' | 'findApplicationTools' | 'findConnectorTools'> {
  readonly chats: Pick<ChatSessions, 'submitter' | 'sessions' | 'queue' | 'extensions'>;
  readonly creation: Pick<ChatCreation, 'createChat'>;
  readonly forks: Pick<ChatForks, 'forkConversationFromMessage' | 'registerDeskForks'>;
  readonly deletion: Pick<ChatDeletion, 'moveToTrash' | 'permanentlyDeleteChatWithCleanup'>;
  readonly schedules: ScheduleEnvironment;
  /** Asks the user whether their own agent may have a skill of an application. */
  readonly confirmSharedSkill: (app: InstalledApp, document: string) => Promise<boolean>;
  readonly viewedConversation: ViewedConversation;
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
  'skills',
] as const;

type Opened = ReturnType<typeof openAgents>;

const linkTimeoutMs = 30_000;

/** Connects the agents of an identity's applications. Their databases are opened at the first use. */
export function connectAgents(deps: Deps): AppAgentParticipant & {
  /** Serves one of `agentCapabilityNames` to the code of applications. */
  readonly serve: (
    name: (typeof agentCapabilityNames)[number],
    ...call: Parameters<AppCapability>
  ) => unknown;
  readonly startSchedules: AppSchedules['start'];
  /** Lets the agents of installed applications go on with what was waiting when the program ended. */
  readonly resumeWaiting: () => void;
  readonly links: AppLinks;
  readonly captureSession: CaptureSession;
  /** Returns the skills that the user's own agent has from an application. */
  readonly listSharedSkills: (appId: string) => Promise<readonly PublicSkill[]>;
  readonly dispose: AsyncDispose;
} {
  const { host, lease, environment, log } = deps;
  let opened: Opened | undefined;
  const skills = new AppSkillPackageStore({
    dataDirectory: deps.dataDirectory,
    readManagedSkills: host.readManagedSkillSource,
  });
  const open = (): Opened => (opened ??= openAgents(deps, skills));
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
  const tasks = connectTaskSessions({ extensions, assertContribution }, () => open().tasks);
  const isInstalled = (appId: string): boolean => host.findInstalled(appId) !== undefined;
  const access = new AppAgentAccess({ host, authorize: deps.authorize });
  const describeRevision = ({ appId, operationId }: InstalledApp) => ({
    appId,
    installationRevision: createInstallationRevision(operationId),
  });
  const policyDeps: AgentPolicyDeps = {
    findTaskSession: tasks.findTaskSession,
    findAgent: (request) => open().findAgent(request),
    nameApp(appId) {
      const app = host.findInstalled(appId);
      return app ? nameOfApp(app.manifest, getLanguage()) : appId;
    },
    provideContext: (request) => open().readContext(request),
    reportConnectorFailure: (...failure) => open().reportConnectorFailure(...failure),
    skills,
    listInstalledSkills: environment.listInstalledSkills,
    findApplicationTools: environment.findApplicationTools,
    ...(environment.findConnectorTools && {
      findConnectorTools: environment.findConnectorTools,
    }),
  };
  const disposals = [
    followActiveSession({
      viewed: environment.viewedConversation,
      findSession: (subChatId) =>
        runWithHostIdentityLease(lease, () => {
          if (!belongsToApplication(subChatId)) return undefined;
          const { appId, ...session } = open().tasks.bindings.fromNative(subChatId) ?? {};
          return appId === undefined ? undefined : { ...(session as SessionReference), appId };
        }),
      onMainStarted: (listener) =>
        host.onWorkerEvent(({ event }) => {
          if (event.type !== 'worker.ready' || event.identity.role !== 'app') return;
          listener(event.identity.appId);
        }),
      notify(appId, session) {
        const app = host.findInstalled(appId);
        if (!app) return;
        const snapshot = { session };
        access.notifyActiveAgentSession(describeRevision(app), snapshot).catch((error: unknown) => {
          log.debug('Failed to name the open session', { appId, error: errorMessage(error) });
        });
      },
    }),
    recordUserTurns({
      ...environment,
      isInstalled,
      runAsOwner(work) {
        const fail = (error: unknown): void => {
          const fields = { error: errorMessage(error) };
          log.warn("Failed to keep the record of an agent's conversation", fields);
        };
        runWithHostIdentityLease(lease, async () => work()).catch(fail);
      },
      openAgents: open,
    }),
    connectAgentPresentation({ extensions, forks, isInstalled, log }, () => open().presentation),
    provideAgentConversationView({
      watchInputs: (...view) => open().inputQueues.watch(...view),
      changeInputs: (...change) => open().inputQueues.change(...change),
      readMentionable: (conversation) => readMentionableCapabilities(conversation, policyDeps),
    }),
    provideViewSessions({
      findTask: (appId, sessionId) =>
        runWithHostIdentityLease(lease, () => open().findTask(appId, sessionId)),
      findSession: (appId, subChatId) =>
        runWithHostIdentityLease(lease, () => {
          const session = open().tasks.bindings.fromNative(subChatId);
          if (session?.appId !== appId) return undefined;
          return { kind: session.kind, sessionId: session.sessionId };
        }),
    }),
    provideFormSessions(({ sessionId: appSessionId, ...owner }) =>
      open().runtime.assertSessionAvailableForPresentation({ ...owner, appSessionId }),
    ),
    tasks.dispose,
    forks.registerDeskForks(
      new AppTaskForks(() => ({ ...open().tasks, chats: forks }), isInstalled),
    ),
    registerAgentPolicies(extensions, policyDeps),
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
    resumeWaiting() {
      for (const { appId } of host.listInstalled()) {
        const resume = async (): Promise<void> => open().resumeResponses(appId);
        runWithHostIdentityLease(lease, resume).catch((error: unknown) => {
          const fields = { appId, error: errorMessage(error) };
          log.warn('Failed to resume the agents of an application', fields);
        });
      }
    },
    listSharedSkills: (appId) => skills.listPublic(appId),
    async captureSession(appId, context) {
      if (!belongsToApplication(context.chat.id)) return {};
      const { bindings } = open().tasks;
      return captureNkappSessionContext(appId, context, {
        findBoundSession: (subChatId) => bindings.findByChat(subChatId),
        async resolveIdentity(caller, session) {
          const known = session && bindings.reference(session.sessionId);
          if (known?.appId !== caller) return undefined;
          const { kind, sessionId } = known;
          return { kind, sessionId, boundSubChatId: bindings.identity(known)?.subChatId };
        },
      });
    },
    links: {
      findTaskId: (appId, sessionId) =>
        host.findInstalled(appId) &&
        runWithHostIdentityLease(lease, () => open().findTask(appId, sessionId)?.chatId),
      async open({ appId, sessionId, ...request }) {
        const app = host.findInstalled(appId);
        if (!app) return;
        host.assertUserEntry(appId);
        const { installationId } = app;
        const target = { ...describeRevision(app), installationId, request, sessionId };
        try {
          await access.openInstalled(target, AbortSignal.timeout(linkTimeoutMs));
        } catch (error) {
          // Most applications have nothing to add to what the window shows.
          if (!hasErrorCode(error, 'TARGET_NOT_FOUND')) throw error;
        }
      },
    },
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

/** Tells from the task alone whether an application has opened it, or works there with its agent. */
function belongsToApplication(subChatId: string): boolean {
  const chat = getSubChatById(subChatId)?.chat;
  return (agentExecutionOwner.read(chat) ?? deskComponentBinding.read(chat)) !== undefined;
}

function openAgents(
  { host, lease, dataDirectory, environment, authorize, log }: Deps,
  skills: AppSkillPackageStore,
) {
  const { chats, creation, deletion, forks, models } = environment;
  const databases = new AppAgentDatabaseManager({
    dataDirectory,
    assertCurrent: lease.assertCurrent,
    mayCreate: (appId) => host.findInstalled(appId) !== undefined,
    log,
  });
  const definitions = new AgentDefinitionRepository(databases);
  const sessions = new SessionCreationRepository({ databases });
  const source = createDefinitionSource(host);
  const stopPruning = new ResponsePruner(databases).start(log);
  const owner = new AgentOwner({ ...environment, chats, log });
  const conversations = new AgentExecutionConversations({
    createChat: (chat) => creation.createChat(chat),
  });
  const tasks = openTaskSessions({ databases, definitions: sessions, conversations, environment });
  const responses = new AgentResponseService({
    databases: { forApp: (appId) => databases.forApp(appId) },
    owner,
    ensureConversation({ appId, appSessionId, agent }) {
      const title = readSessionTitle(databases.forApp(appId), appSessionId);
      return conversations.ensure({ appId, appSessionId, agent, title });
    },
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
    isCorrected(inputId) {
      try {
        const name = nameOfAgentInputEdit(inputId);
        return runWithHostIdentityLease(lease, () => hasKeptText(name));
      } catch {
        // The user has left, or is switching accounts. What started now would be cut off.
        return true;
      }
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
    tasks: {
      create: (...creation) => tasks.creation.create(...creation),
      hasCreation: (...creation) => tasks.creation.hasCreation(...creation),
      retrieve: (...session) => tasks.sessions.retrieve(...session),
      requireRevision: (...revision) => tasks.sessions.requireRevision(...revision),
      acceptAgent: (...agent) => tasks.sessions.acceptAgent(...agent),
      findResponseSession(appId, responseId) {
        const sessionId = tasks.turns.findSessionId(appId, responseId);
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
    tasks: tasks.sessions,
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
  /** Lets the application read the lists of its conversations again. */
  const announceConversation = ({ appId, sessionId }: { appId: string; sessionId: string }): void =>
    host.announce(appId, 'runtime.conversation.changed', { sessionId });
  const stopAnnouncing = [
    sessions.onChanged(announceConversation),
    tasks.sessions.onChanged(announceConversation),
    responses.onChanged(({ appId, appSessionId: sessionId }) =>
      announceConversation({ appId, sessionId }),
    ),
  ];
  const management = new AppSessionManagement({
    databases,
    models,
    tasks: tasks.management,
    onChanged: announceConversation,
    runAsOwner: (work) => runWithHostIdentityLease(lease, work),
  });
  const isCurrent = (app: InstalledApp): boolean => host.isCurrent(app);
  const serveOwnAgent = createAgentCapability({
    runtime,
    sessions,
    forks: presentation.forks,
    isCurrent,
    prefillMessage: (...request) =>
      prefillMessage(...request, {
        bindings: tasks.bindings,
        viewed: environment.viewedConversation,
      }),
    findConversation,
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
  const serveAgent = serveTaskSessions(
    {
      ...tasks,
      createSession: (...request) => runtime.createDeskSession(...request),
      refreshAgent: (...request) => runtime.refreshTaskSessionAgent(...request),
      forks: new AppTaskForks(() => ({ ...tasks, chats: forks })),
      getBridge: (appId) =>
        runtime.getOrCreateBridge({ ownerId: createInstalledOwnerId(appId), appId }),
      isCurrent,
    },
    serveOwnAgent,
  );
  const serveReminders = createReminderCapability({
    reminders: tasks.reminders,
    requireSession(appId, { kind, sessionId }) {
      if (tasks.bindings.isDeskSessionOf(appId, sessionId)) return { kind: 'desk', sessionId };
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
      skills: createSkillCapability({
        store: skills,
        confirmSharing: environment.confirmSharedSkill,
        isCurrent: (app) => host.isCurrent(app),
      }),
      reminders: serveReminders,
      sessions: createSessionsCapability(
        management,
        ({ appId, installationId }) => host.findInstalled(appId)?.installationId === installationId,
      ),
    },
    presentation,
    inputQueues: new AgentInputQueues({
      editor: new InputQueueEditor(responses),
      findSession(subChatId) {
        const { kind, appId, sessionId: appSessionId } = tasks.bindings.fromNative(subChatId) ?? {};
        // The requests in a task that an application has opened wait in the task's own queue.
        if (kind !== 'agentDock' || appId === undefined) return undefined;
        return { appId, appSessionId: appSessionId! };
      },
      assertUsable(appId) {
        if (host.findInstalled(appId)) return;
        throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The application is not available');
      },
    }),
    newConversations: presentation.newConversations,
    databases,
    sessions,
    conversations,
    responses,
    principal,
    tasks,
    runtime,
    reportConnectorFailure: (...failure: Parameters<AgentOwner['reportConnectorFailure']>) =>
      owner.reportConnectorFailure(...failure),
    /** Returns what the application wants its agent to know in the next turn. */
    readContext: (request: Parameters<AgentPolicyDeps['provideContext']>[0]) =>
      access.provideAssistantAgentContext(request),
    findAgent({ ownerRunId, ...session }: Parameters<AgentPolicyDeps['findAgent']>[0]) {
      const reference = { kind: 'agentDock', sessionId: session.appSessionId } as const;
      const accepted = owner.toolScopes.resolveActive(reference, ownerRunId)?.spec;
      return (accepted as AgentSpec | undefined) ?? sessions.definitionFor(session)?.spec;
    },
    /** Returns the task in which a session of the application runs. */
    findTask(appId: string, sessionId: string): OpenedTask | undefined {
      const { reference, target } = tasks.bindings.findBinding(sessionId, false) ?? {};
      if (!target || reference?.appId !== appId || reference.kind === 'native') return undefined;
      return { chatId: target.chatId, kind: reference.kind };
    },
    resumeResponses(appId: string): void {
      if (databases.find(appId)) responses.ensureLifecycleLoaded(appId);
    },
    async endResponses(appId: string): Promise<void> {
      await tasks.turns.revokeQueuedInputs(appId);
      await responses.endApplication(appId);
    },
    closeDatabase(appId: string): void {
      tasks.turns.releaseApplication(appId);
      databases.release(appId);
    },
    async dispose(): Promise<void> {
      await responses.dispose();
      await runtime.dispose();
      stopPruning();
      disposeAll(stopAnnouncing);
      await management.dispose();
      presentation.dispose();
      owner.dispose();
      tasks.dispose();
      databases.close();
    },
  };
}
