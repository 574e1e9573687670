import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppHostService } from '../../host/app-host-service.ts';
import { assembleAgentSpec } from '../definitions/assemble-spec.ts';
import { buildVersion2MainAgent } from '../definitions/packaged-agent.ts';
import type { AgentDefinitionSource } from './agent-capability-runtime.ts';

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
