import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { CodedError } from '#shared/errors.ts';
import type { AssembledAgentDefinition } from '../agents/definitions/assemble-spec.ts';
import { createInstallationRevision } from '../constants.ts';
import type { AppHostService } from './app-host-service.ts';
import type { InstalledApp } from './installed-app.ts';

const maxContextLength = 65_536;

interface DefinitionRequest {
  readonly purpose: 'preview';
  readonly kind: 'agentDock';
  readonly state: null;
}

/** What the host needs of the agents and sessions of applications. */
export interface AppAgentRuntime {
  /** Returns undefined if the application has no agent of its own. */
  resolveDefinition: (
    appId: string,
    request: DefinitionRequest,
  ) => Promise<AssembledAgentDefinition | undefined>;
  /** Throws once another version of the application is installed. */
  assertDefinitionCurrent: (definition: AssembledAgentDefinition) => void;
  publishMainAgent: (definition: AssembledAgentDefinition) => object;
  clearMainAgent: (appId: string) => void;
  readSessionContext: (
    appId: string,
    appSessionId: string,
  ) =>
    | {
        readonly definition: AssembledAgentDefinition;
        readonly kind: 'agentDock' | 'desk';
        readonly state: unknown;
      }
    | undefined;
}

/** Asks the open platform whether the user still grants an application what it was installed with. */
export type AuthorizeApp = (
  app: InstalledApp,
  options: { readonly signal?: AbortSignal; readonly assertCurrent: () => void },
) => Promise<() => void>;

interface AccessDeps {
  readonly host: AppHostService;
  readonly agents?: AppAgentRuntime;
  readonly authorize?: AuthorizeApp;
}

/** Reaches the agents of installed applications, and the grants that they work under. */
export class AppAgentAccess {
  readonly #deps: AccessDeps;

  constructor(deps: AccessDeps) {
    this.#deps = deps;
  }

  /** Returns the agent of an application, or undefined if another version is installed. */
  async getMainAgent({
    appId,
    installationRevision,
  }: {
    readonly appId: string;
    readonly installationRevision: string;
  }): Promise<object | undefined> {
    const app = this.#findRevision(appId, installationRevision);
    if (!app) return undefined;
    const agents = this.#requireAgents();
    const request = { purpose: 'preview', kind: 'agentDock', state: null } as const;
    const definition = await agents.resolveDefinition(appId, request);
    if (!definition) {
      agents.clearMainAgent(appId);
      return undefined;
    }
    agents.assertDefinitionCurrent(definition);
    const published = agents.publishMainAgent(definition);
    const { legacyHome } = definition;
    return { ...published, ...(legacyHome !== undefined && { legacyHome }) };
  }

  /** Returns what an application adds to a turn of its agent. */
  async provideAssistantAgentContext({
    appId,
    appSessionId,
    version,
    signal,
  }: {
    readonly appId: string;
    readonly appSessionId: string;
    readonly version: string;
    readonly signal?: AbortSignal;
  }): Promise<string | undefined> {
    const { host } = this.#deps;
    const app = host.findInstalled(appId);
    if (!app) throw definitionChanged();
    const agents = this.#requireAgents();
    const { definition, kind, state } = agents.readSessionContext(appId, appSessionId) ?? {};
    if (!definition?.hasContext) return undefined;
    const assertCurrent = (): void => {
      if (definition.spec.version !== version || !host.isCurrent(app)) throw definitionChanged();
      agents.assertDefinitionCurrent(definition);
    };
    assertCurrent();
    const isGranted =
      app.installationSource?.provider === 'open-platform'
        ? await this.authorizeInstalled(app, signal, assertCurrent)
        : assertCurrent;
    isGranted();
    const context = await host.invokeInstalled(
      appId,
      { kind: 'definition' },
      'provideAgentContext',
      { input: { kind, state, sessionId: appSessionId } },
      { signal },
    );
    isGranted();
    if (context === null || context === undefined) return undefined;
    if (typeof context === 'string') return context.slice(0, maxContextLength);
    throw new AgentCapabilityError('INVALID_REQUEST', 'provideAgentContext must return a text');
  }

  /** Tells an application which session of its agent the user is looking at. */
  async notifyActiveAgentSession(
    target: { readonly appId: string; readonly installationRevision: string },
    snapshot: unknown,
    options: { readonly activate?: boolean } = {},
  ): Promise<void> {
    const app = this.#findRevision(target.appId, target.installationRevision);
    if (!app) throw new Error('Active Agent Session installation is not available');
    const { host } = this.#deps;
    if (options.activate) await host.activateInstalled(app, 'active-agent-session');
    else if (!host.isRunning(app.appId)) return;
    if (!host.isCurrent(app)) throw new Error('Active Agent Session installation changed');
    const payload = { ...options, snapshot };
    await host.invokeRunning(app.appId, { kind: 'main' }, 'runtime.session.active', payload);
  }

  /** Lets an application act on a link that the user has followed. */
  async openInstalled(
    {
      appId,
      installationId,
      installationRevision,
      request,
      sessionId,
    }: {
      readonly appId: string;
      readonly installationId: string;
      readonly installationRevision: string;
      readonly request: object;
      readonly sessionId?: string;
    },
    signal: AbortSignal,
  ): Promise<unknown> {
    const requireCurrent = (): InstalledApp => {
      signal.throwIfAborted();
      const app = this.#findRevision(appId, installationRevision);
      if (app?.installationId === installationId) return app;
      throw new CodedError('NKAPP_OPEN_INSTALLATION_CHANGED');
    };
    const { host } = this.#deps;
    await host.activateInstalled(requireCurrent(), 'deeplink-open');
    requireCurrent();
    const payload = { name: 'onOpen', input: { ...request, sessionId } };
    const target = { kind: 'main' } as const;
    const opened = await host.invokeRunning(appId, target, 'runtime.open.invoke', payload, {
      signal,
    });
    requireCurrent();
    return opened;
  }

  /** Returns a check that throws once the grant or the installation has changed. */
  async authorizeInstalled(
    app: InstalledApp,
    signal: AbortSignal | undefined,
    check: () => void,
  ): Promise<() => void> {
    const { authorize, host } = this.#deps;
    if (!authorize) {
      const message = 'Application authorization is unavailable';
      throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
    }
    const revision = host.getAuthorizationRevision(app.appId);
    const assertCurrent = (): void => {
      check();
      signal?.throwIfAborted();
      if (host.isCurrent(app) && host.getAuthorizationRevision(app.appId) === revision) return;
      throw new AgentCapabilityError('CAPABILITY_REVOKED', 'Authorization installation changed');
    };
    assertCurrent();
    const assertGranted = await authorize(app, { signal, assertCurrent });
    return () => {
      assertCurrent();
      assertGranted();
    };
  }

  #findRevision(appId: string, installationRevision: string): InstalledApp | undefined {
    const app = this.#deps.host.findInstalled(appId);
    const isAsked = app && createInstallationRevision(app.operationId) === installationRevision;
    return isAsked ? app : undefined;
  }

  #requireAgents(): AppAgentRuntime {
    if (this.#deps.agents) return this.#deps.agents;
    const message = 'Agents of applications are unavailable';
    throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message);
  }
}

function definitionChanged(): AgentCapabilityError {
  return new AgentCapabilityError('CAPABILITY_REVOKED', 'Turn definition changed');
}
