import type { PluginSet } from '#platform/agent-sdk/options.ts';
import type { BoundLogger } from '#shared/bound-logger.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { errorMessage } from '#shared/errors.ts';
import type { AgentOptions, AgentSession } from './agent-options.ts';

export type PluginLoader = () => Promise<PluginSet>;

/** Is called once per agent session. The loader that it returns runs at the start and on every plugin reload. */
export type PluginContributor = (session: AgentSession) => PluginLoader;

/** Merges the plugins of all loaders. One that fails is counted in `errorCount` and does not affect the others. */
export async function loadAgentPlugins(
  loaders: readonly PluginLoader[],
  log: BoundLogger,
): Promise<PluginSet> {
  const sets = await Promise.all(
    loaders.map(async (load): Promise<PluginSet> => {
      try {
        return await load();
      } catch (error) {
        log.warn('Failed to load agent plugins', { error: errorMessage(error) });
        return { plugins: [], errorCount: 1 };
      }
    }),
  );
  return {
    plugins: sets.flatMap(({ plugins }) => plugins),
    errorCount: sets.reduce((sum, { errorCount }) => sum + errorCount, 0),
  };
}

/** Applies the policy's tool lists, sub-agents and skill selection to the agent's options. */
export function applyTurnPolicy(
  options: AgentOptions,
  policy: TurnPolicy,
  loadPlugins: PluginLoader,
): AgentOptions {
  const subAgents = Object.entries(policy.subAgents).map(
    ([name, { tools, ...agent }]) => [name, { ...agent, tools: tools && [...tools] }] as const,
  );
  return {
    ...options,
    ...(policy.allowedTools && { tools: [...policy.allowedTools] }),
    disallowedTools: [...(options.disallowedTools ?? []), ...policy.disallowedTools],
    agents: { ...options.agents, ...Object.fromEntries(subAgents) },
    async loadPlugins() {
      const { plugins, errorCount } = await loadPlugins();
      const selected = plugins.map((plugin) => ({
        ...plugin,
        skills: plugin.skills?.filter(({ name }) => policy.skills?.includes(name) ?? true),
      }));
      return { plugins: selected, errorCount };
    },
  };
}
