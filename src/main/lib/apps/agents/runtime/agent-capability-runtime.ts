import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AgentCapabilityError, type SessionReference } from '#shared/apps/errors.ts';
import type { WorkerIdentity } from '#platform/app-runtime/protocol.ts';
import { createInstalledOwnerId } from '../../constants.ts';
import type { AgentRegistrationOrigin } from '../../host/invocation-context.ts';
import { AgentCapabilityBridge, type BridgeDeps } from '../bridge/capability-bridge.ts';
import type { AppAgentDatabases } from '../database/database-manager.ts';
import type { AssembledAgentDefinition } from '../definitions/assemble-spec.ts';
import type { AgentAcceptanceSnapshot, AgentBinding } from '../response-model.ts';
import type { AppAgentSession } from '../sessions/own-agent/agent-sessions.ts';
import { assertSameAgent } from '../sessions/own-agent/session-store.ts';
import type { OpenTaskSessions } from '../sessions/tasks/connect-tasks.ts';
import type { AppCaller } from '../sessions/tasks/app-caller.ts';
import { nameNewSession } from '../sessions/management/session-management.ts';
import { AgentSessionCommands, type CreatedSessionKind } from './session-commands.ts';
import type { TaskSessionRequest } from '../sessions/tasks/task-creation.ts';
import type { TaskSession } from '../sessions/tasks/task-sessions.ts';

const contextReadTimeoutMs = 5000;

interface SessionTarget {
  readonly appId: string;
  readonly appSessionId: string;
}

interface DefinitionRequest {
  readonly purpose: 'preview' | 'create' | 'refresh';
  readonly kind: CreatedSessionKind;
  readonly state: unknown;
  readonly sessionId?: string;
}

/** Describes the agents of installed applications by asking their code. */
export interface AgentDefinitionSource {
  resolveDefinition: (
    appId: string,
    request: DefinitionRequest,
    signal?: AbortSignal,
  ) => Promise<AssembledAgentDefinition | undefined>;
  /** Throws unless the version of the application is installed that has described the agent. */
  assertDefinitionCurrent: (definition: Pick<AssembledAgentDefinition, 'origin'>) => void;
}

/** The agent that a session has accepted, with what the application keeps there. */
interface AgentSessionContext {
  readonly definition: AssembledAgentDefinition;
  readonly kind: CreatedSessionKind;
  readonly state: unknown;
}

interface Deps extends Pick<
  BridgeDeps,
  'definitions' | 'sessions' | 'responses' | 'principal' | 'track'
> {
  readonly databases: AppAgentDatabases;
  readonly source: AgentDefinitionSource;
  /** Keeps an application from ending as idle meanwhile. */
  readonly keepRunning: (appId: string, work: () => Promise<void>) => void;
  /** Throws if an agent names a skill that its application does not have. */
  readonly resolveSkills: (appId: string, agentId: string, capabilities: never) => Promise<unknown>;
  /** The tasks that applications open for the user. */
  readonly tasks: Pick<OpenTaskSessions, 'creation' | 'sessions' | 'turns'>;
}

export interface SessionRequest {
  readonly clientRequestId: string;
  readonly state: unknown;
  readonly title?: string;
  /** Names an agent that the worker has registered. By default the main agent answers. */
  readonly agentHandleId?: string;
}

/** The way to the agents of all applications of one identity, and to their sessions. */
export class AgentCapabilityRuntime {
  readonly #deps: Deps;
  readonly #bridges = new Map<string, AgentCapabilityBridge>();
  readonly #commands = new AgentSessionCommands();
  #generation = 0;
  #isDisposed = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the bridge for the code that runs under the owner id, which always belongs to one application. */
  getOrCreateBridge({
    ownerId,
    appId,
  }: {
    readonly ownerId: string;
    readonly appId: string;
  }): AgentCapabilityBridge {
    this.#assertAvailable();
    const known = this.#bridges.get(ownerId);
    if (known?.appId === appId) return known;
    if (known) throw new Error(`Agent capability owner configuration changed: ${ownerId}`);
    const { source } = this.#deps;
    const bridge = new AgentCapabilityBridge(appId, ownerId, {
      ...this.#deps,
      keepRunning: (work) => this.#deps.keepRunning(appId, work),
      nextGeneration: () => (this.#generation += 1),
      async resolveMainAgent(signal) {
        const request = { purpose: 'preview', kind: 'agentDock', state: null } as const;
        const main = await source.resolveDefinition(appId, request, signal);
        if (main) source.assertDefinitionCurrent(main);
        return main;
      },
      updateSessionAgent: ({ runtimeOrigin }, appSessionId) =>
        this.#updateSessionAgent({ appId, appSessionId }, runtimeOrigin),
    });
    this.#bridges.set(ownerId, bridge);
    return bridge;
  }

  /** Creates a session in which the application's agent answers. A repeated request gets the same session. */
  async createSession(
    { clientRequestId, state, title, agentHandleId }: SessionRequest,
    caller: AgentRegistrationOrigin,
    assertCurrent: () => void,
  ): Promise<AppAgentSession> {
    const { sessions, source, databases } = this.#deps;
    const { appId, installationId } = caller.runtimeOrigin;
    const bridge = this.getOrCreateBridge({ ownerId: createInstalledOwnerId(appId), appId });
    const registered =
      agentHandleId === undefined ? undefined : await bridge.agents.require(agentHandleId, caller);
    const parameters = { state, title: title ?? null, agent: registered?.digest ?? null };
    const requestDigest = canonicalJsonDigest(parameters);
    const create = async (): Promise<AppAgentSession> => {
      const known = sessions.replayCreation(appId, clientRequestId, requestDigest);
      if (known) return known;
      const request = { purpose: 'create', kind: 'agentDock', state } as const;
      const definition = registered ?? (await source.resolveDefinition(appId, request));
      const assertDefinitionCurrent = (): void => {
        assertCurrent();
        if (definition) source.assertDefinitionCurrent(definition);
      };
      return sessions.createBound(
        { clientRequestId, state },
        { appId, assertCurrent: assertDefinitionCurrent },
        { requestDigest, installationId, ...(definition && { definition }) },
      );
    };
    const session = await this.#commands.createSession(
      { kind: 'agentDock', clientRequestId },
      { ...this.#creationContext(appId, assertCurrent), create },
    );
    if (title !== undefined) nameNewSession(databases.forApp(appId), session.id, title);
    return session;
  }

  /** Opens a task for the user. A repeated request gets the same one. */
  createDeskSession(caller: AppCaller, request: TaskSessionRequest): Promise<TaskSession> {
    const { appId, assertCurrent } = caller;
    const create = () => this.#deps.tasks.creation.create(caller, request, assertCurrent);
    const { clientRequestId } = request;
    return this.#commands.createSession(
      { kind: 'desk', clientRequestId },
      { ...this.#creationContext(appId, assertCurrent), create },
    );
  }

  /** Returns the session that holds a response. */
  resolveResponseSession(appId: string, responseId: string): SessionReference {
    this.#assertAvailable();
    const { responses, tasks } = this.#deps;
    const sessionId = responses.findAppSession(appId, responseId);
    const taskSessionId = tasks.turns.findSessionId(appId, responseId);
    if (sessionId !== undefined && taskSessionId !== undefined) {
      const message = 'Response identity has multiple resource owners';
      throw new AgentCapabilityError('STORAGE_CORRUPTED', message);
    }
    if (sessionId !== undefined) return { kind: 'agentDock', sessionId };
    if (taskSessionId !== undefined) return { kind: 'desk', sessionId: taskSessionId };
    const message = 'Agent Response was not found';
    throw new AgentCapabilityError('RESPONSE_NOT_FOUND', message, { param: 'responseId' });
  }

  /** Returns the agent that a session has accepted, with what the application keeps there. */
  readAppSessionAgentContext(target: SessionTarget): AgentSessionContext | undefined {
    this.#assertAvailable();
    const { sessions, tasks } = this.#deps;
    const definition = sessions.definitionFor(target);
    if (!definition) return undefined;
    const deadlineAt = Date.now() + contextReadTimeoutMs;
    const session =
      sessions.retrieve({ ...target, deadlineAt }) ??
      tasks.sessions.retrieve(definition.origin, target.appSessionId)?.session;
    if (!session) throw new AgentCapabilityError('SESSION_NOT_FOUND', 'Session not found');
    return { definition, kind: session.kind, state: session.state };
  }

  /** Gives a session the agent of the installed version. */
  refreshAppSessionAgent({
    installationId,
    operationId,
    ...target
  }: SessionTarget & { readonly installationId: string; readonly operationId: string }) {
    this.#assertAvailable();
    const { sessions, source } = this.#deps;
    const { appId, appSessionId: sessionId } = target;
    return sessions.refreshAgent(target, {
      resolve: (state) => this.#describeAgent(appId, { kind: 'agentDock', state, sessionId }),
      assertDefinitionCurrent: source.assertDefinitionCurrent,
      assertOriginCurrent: () =>
        source.assertDefinitionCurrent({ origin: { appId, installationId, operationId } }),
    });
  }

  /** Has the application's own agent answer in a task from now on, as the installed version describes it. */
  async refreshTaskSessionAgent(
    caller: AppCaller,
    revision: { readonly sessionId: string; readonly expectedRevision: number },
  ): Promise<TaskSession> {
    this.#assertAvailable();
    const { tasks, source } = this.#deps;
    const { sessionId } = revision;
    const { state } = tasks.sessions.requireRevision(caller, revision).session;
    const definition = await this.#describeAgent(caller.appId, { kind: 'desk', state, sessionId });
    return tasks.sessions.acceptAgent(caller, revision, definition, () => {
      caller.assertCurrent();
      source.assertDefinitionCurrent(definition);
    });
  }

  /** Throws unless the session still belongs to the agent, in whatever version. */
  async assertSessionAvailableForPresentation({
    agent,
    ...target
  }: SessionTarget & { readonly agent: AgentAcceptanceSnapshot }): Promise<void> {
    this.#assertAvailable();
    await this.#deps.sessions.withExisting(target, (session) =>
      assertSameAgent(session.agent, agent),
    );
  }

  /** Throws `CAPABILITY_REVOKED` once the worker that the binding was made for has ended. */
  assertBindingUsable(binding: AgentBinding): void {
    const bridge = this.#bridges.get(binding.runtimeInstanceId);
    if (bridge) bridge.workers.assertBindingUsable(binding);
    else throw new AgentCapabilityError('CAPABILITY_REVOKED', 'The application is not connected');
  }

  /** Ends what a worker holds, because it has ended. */
  async invalidateWorker(worker: WorkerIdentity): Promise<void> {
    await this.#bridges.get(createInstalledOwnerId(worker.appId))?.workers.invalidateWorker(worker);
  }

  /** Ends what all workers of an application hold. */
  async invalidateApplication(appId: string): Promise<void> {
    await this.#bridges.get(createInstalledOwnerId(appId))?.workers.releaseAll();
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    await Promise.all(Array.from(this.#bridges.values(), (bridge) => bridge.workers.dispose()));
  }

  /** An update of the application may have removed tools that the agent of its earlier version needs. */
  async #updateSessionAgent(
    target: SessionTarget,
    { installationId, packageOperationId: operationId }: AgentRegistrationOrigin['runtimeOrigin'],
  ): Promise<void> {
    const definition = this.#deps.sessions.definitionFor(target);
    // The application itself updates the agents that it has registered.
    if (definition?.spec.id !== target.appId || definition.origin.operationId === operationId)
      return;
    await this.refreshAppSessionAgent({ ...target, installationId, operationId });
  }

  async #describeAgent(
    appId: string,
    session: Omit<DefinitionRequest, 'purpose'>,
  ): Promise<AssembledAgentDefinition> {
    const { source, resolveSkills } = this.#deps;
    const definition = await source.resolveDefinition(appId, { purpose: 'refresh', ...session });
    if (!definition) {
      const message = 'Main provider is unavailable';
      throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
    }
    const { id, capabilities } = definition.spec;
    await resolveSkills(appId, id, capabilities as never);
    return definition;
  }

  #creationContext(appId: string, assertCurrent: () => void) {
    const { sessions, tasks } = this.#deps;
    const hasCreation = (kind: CreatedSessionKind, id: string): boolean =>
      (kind === 'desk' ? tasks.creation : sessions).hasCreation(appId, id);
    return { appId, assertCurrent, hasCreation };
  }

  #assertAvailable(): void {
    if (!this.#isDisposed) return;
    const message = 'The agents of applications are unavailable';
    throw new AgentCapabilityError('RUNTIME_UNAVAILABLE', message);
  }
}
