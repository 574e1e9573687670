import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { AppAgentAccess } from '../../host/app-agent-access.ts';
import type { AppHostService } from '../../host/app-host-service.ts';
import { assembleAgentSpec } from '../definitions/assemble-spec.ts';
import { buildVersion2MainAgent } from '../definitions/packaged-agent.ts';
import type { AgentDefinitionRepository } from '../definitions/definition-repository.ts';
import type { AgentCapabilityRuntime, AgentDefinitionSource } from './agent-capability-runtime.ts';
import type { AgentDeps } from './environment.ts';

type Host = Pick<
  AppHostService,
  'findInstalled' | 'findComponent' | 'isCurrent' | 'invokeInstalled'
>;

/** Finds the agents that installed applications describe in `provideAgent`, or in the files of their packages. */
export function createDefinitionSource(host: Host): AgentDefinitionSource {
  const assertDefinitionCurrent: AgentDefinitionSource['assertDefinitionCurrent'] = ({
    origin,
  }) => {
    if (host.isCurrent(origin)) return;
    throw new AgentCapabilityError('CAPABILITY_REVOKED', 'Agent definition changed');
  };
  return {
    assertDefinitionCurrent,
    async resolveDefinition(appId, input, signal) {
      const app = host.findInstalled(appId);
      const description = host.findComponent(appId)?.description;
      if (!app || !description) return undefined;
      const target = { kind: 'definition' } as const;
      const options = signal && { signal };
      const provided = description.definitionCallbacks.provideAgent
        ? await host.invokeInstalled(appId, target, 'provideAgent', { input }, options)
        : await buildVersion2MainAgent(app, description);
      if (provided === null || provided === undefined) return undefined;
      const definition = assembleAgentSpec(provided, app, description);
      assertDefinitionCurrent(definition);
      return definition;
    },
  };
}

/** Returns the way to the main agents of installed applications, and to what these add to a turn. */
export function createAgentAccess(
  { host, authorize }: Pick<AgentDeps, 'host' | 'authorize'>,
  {
    source,
    definitions,
    runtime,
  }: {
    readonly source: AgentDefinitionSource;
    readonly definitions: AgentDefinitionRepository;
    readonly runtime: AgentCapabilityRuntime;
  },
): AppAgentAccess {
  return new AppAgentAccess({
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
}
