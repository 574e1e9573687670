import { AgentExecutionConversations } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { disposeAll } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppSkillPackageStore } from '../../host/app-skill-store.ts';
import { runWithHostIdentityLease } from '../../identity/host-identity.ts';
import { AppAgentDatabaseManager } from '../database/database-manager.ts';
import { AgentDefinitionRepository } from '../definitions/definition-repository.ts';
import { AgentOwner } from '../owner/agent-owner.ts';
import { openAgentPresentation } from '../presentation/connect-presentation.ts';
import { createInputQueues } from '../presentation/input-queues.ts';
import { RequestLimit } from '../request-limit.ts';
import { ResponsePruner } from '../responses/response-pruner.ts';
import { AppSessionManagement } from '../sessions/management/app-sessions.ts';
import { SessionCreationRepository } from '../sessions/own-agent/session-store.ts';
import type { AgentResponseService } from '../responses/response-service.ts';
import { openTaskSessions, type OpenTaskSessions } from '../sessions/tasks/connect-tasks.ts';
import { AgentCapabilityRuntime } from './agent-capability-runtime.ts';
import { createAgentAccess, createDefinitionSource } from './agent-definitions.ts';
import type { AgentDeps } from './environment.ts';
import { openResponses } from './open-responses.ts';
import { createCapabilities } from './serve-capabilities.ts';

/** The agents of an identity's applications, with everything that is stored about them. */
export type OpenAgents = ReturnType<typeof openAgents>;

export function openAgents(deps: AgentDeps, skills: AppSkillPackageStore) {
  const { host, lease, dataDirectory, environment, log } = deps;
  const { chats, creation, deletion, forks } = environment;
  const databases = new AppAgentDatabaseManager({
    dataDirectory,
    assertCurrent: lease.assertCurrent,
    mayCreate: (appId) => host.findInstalled(appId) !== undefined,
    log,
  });
  const definitions = new AgentDefinitionRepository(databases);
  const sessions = new SessionCreationRepository({ databases });
  const conversations = new AgentExecutionConversations({
    createChat: (chat) => creation.createChat(chat),
  });
  const source = createDefinitionSource(host);
  const owner = new AgentOwner({ ...environment, chats, log });
  const limit = new RequestLimit();
  const tasks = openTaskSessions({
    databases,
    definitions: sessions,
    conversations,
    environment,
    limit,
  });
  const responses = openResponses(deps, {
    databases,
    definitions,
    conversations,
    skills,
    owner,
    limit,
    assertBindingUsable: (binding) => runtime.assertBindingUsable(binding),
  });
  const principal = { type: 'user', id: lease.scope?.identityKey ?? 'local' };
  const runtime = new AgentCapabilityRuntime({
    databases,
    definitions,
    sessions,
    responses,
    source,
    tasks,
    resolveSkills: (...request) => skills.resolve(...request),
    // A failure means that the worker has ended.
    keepRunning: (appId, work) => void host.keepRunning(appId, work).catch(() => {}),
    principal,
    track: createOperationTracker(log),
  });
  const presentation = openAgentPresentation({
    dataDirectory,
    databases,
    sessions,
    tasks: tasks.sessions,
    forks,
    deletion,
    conversations,
    source,
    findInstalled: (appId) => host.findInstalled(appId),
    log,
  });
  const stopPruning = new ResponsePruner(databases).start(log);
  const { management, ...lists } = openLists(deps, {
    databases,
    sessions,
    tasks,
    responses,
    limit,
  });
  const agents = { runtime, sessions, conversations, tasks, management, presentation, skills };
  return {
    ...agents,
    databases,
    owner,
    responses,
    principal,
    access: createAgentAccess(deps, { source, definitions, runtime }),
    capabilities: createCapabilities(deps, agents),
    newConversations: presentation.newConversations,
    inputQueues: createInputQueues({
      responses,
      bindings: tasks.bindings,
      isInstalled: (appId) => host.findInstalled(appId) !== undefined,
    }),
    async dispose(): Promise<void> {
      await responses.dispose();
      await runtime.dispose();
      stopPruning();
      await lists.dispose();
      presentation.dispose();
      owner.dispose();
      tasks.dispose();
      databases.close();
    },
  };
}

/** Returns how applications list their sessions, and tells them when that changes. */
function openLists(
  { host, lease, environment }: AgentDeps,
  {
    databases,
    sessions,
    tasks,
    responses,
    limit,
  }: {
    readonly databases: AppAgentDatabaseManager;
    readonly sessions: SessionCreationRepository;
    readonly tasks: OpenTaskSessions;
    readonly responses: AgentResponseService;
    readonly limit: RequestLimit;
  },
) {
  const announce = ({ appId, sessionId }: { appId: string; sessionId: string }): void =>
    host.announce(appId, 'runtime.conversation.changed', { sessionId });
  const disposals = [
    sessions.onChanged(announce),
    tasks.sessions.onChanged(announce),
    responses.onChanged(({ appId, appSessionId: sessionId }) => announce({ appId, sessionId })),
  ];
  const management = new AppSessionManagement({
    databases,
    models: environment.models,
    limit,
    tasks: tasks.management,
    onChanged: announce,
    runAsOwner: (work) => runWithHostIdentityLease(lease, work),
  });
  return {
    management,
    async dispose(): Promise<void> {
      disposeAll(disposals);
      await management.dispose();
    },
  };
}

type TrackOperation = ConstructorParameters<typeof AgentCapabilityRuntime>[0]['track'];

function createOperationTracker(log: CategoryLogger): TrackOperation {
  return ({ operation, ...properties }) => {
    const event = { module: 'nkapp', event_type: `nkapp_agent_${operation}`, properties };
    try {
      trackingService.trackEvent(event);
    } catch (error) {
      log.warn('Agent capability tracking record failed', { ...properties, operation, error });
    }
  };
}
