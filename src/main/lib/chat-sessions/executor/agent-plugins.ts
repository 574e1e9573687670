import { beginStartupResourcePreparation } from '#main/lib/agent-engines/engine-startup/startup-resources.ts';
import type { HookFactoryOutput } from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import { hookEvents } from '#main/lib/permissions/hooks/plan/sdk-conversion.ts';
import type { PluginSet } from '#platform/agent-sdk/options.ts';
import { type BoundLogger, conversationLogger } from '#shared/bound-logger.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Contributions } from '../contributions.ts';
import { PluginHooks } from '../hooks/plugin-hooks.ts';
import { buildMainSessionSubagentOptions } from '../sub-agents/subagent-options.ts';
import type {
  AgentSession,
  PluginContributor,
  PluginLoader,
  SessionHooks,
} from '../turns/turn-extensions.ts';
import type { AgentOptions } from './agent-options.ts';

export interface AgentOptionsDeps {
  buildAgentOptions: (session: AgentSession) => AgentOptions;
  plugins: Pick<Contributions<PluginContributor>, 'all'>;
  sessionHooks: Pick<Contributions<SessionHooks>, 'all'>;
  log: CategoryLogger;
}

/** Returns the options of a session's agent, with the contributed plugins and the session's policy applied. */
export function resolveAgentOptions(session: AgentSession, deps: AgentOptionsDeps): AgentOptions {
  const built = deps.buildAgentOptions(session);
  const pluginHooks = new PluginHooks({ ...session, canUseTool: built.canUseTool, log: deps.log });
  const contributedHooks = deps.sessionHooks.all.map((create) => create(session));
  const hooks = pluginHooks.addTo(joinHooks([...contributedHooks, built.hooks ?? {}]));
  const options = { ...built, hooks };
  const contributed = deps.plugins.all.map((contribute) => contribute(session));
  const loaders = options.loadPlugins ? [options.loadPlugins, ...contributed] : contributed;
  const log = conversationLogger(deps.log, session.subChatId);
  const load = async (): Promise<PluginSet> => {
    const loaded = await loadAgentPlugins(loaders, log);
    pluginHooks.use(loaded);
    return loaded;
  };
  // The first load runs while the engine starts. Later ones pick up changes.
  const resources = beginStartupResourcePreparation({
    signal: session.closed,
    needsRuntimeDiscovery: true,
    buildPluginRuntime: load,
  });
  session.closed.addEventListener('abort', () => resources.release());
  const prepared = [resources.pluginRuntime];
  return applyTurnPolicy(options, session.policy, () => prepared.pop() ?? load());
}

function joinHooks(sources: readonly HookFactoryOutput[]): HookFactoryOutput {
  const joined = hookEvents.map(([name]) => [name, sources.flatMap((hooks) => hooks[name] ?? [])]);
  return Object.fromEntries(joined);
}

/** Merges the plugins of all loaders. One that fails is counted in `errorCount` and does not affect the others. */
async function loadAgentPlugins(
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
function applyTurnPolicy(
  options: AgentOptions,
  policy: TurnPolicy,
  loadPlugins: PluginLoader,
): AgentOptions {
  const subAgents = buildMainSessionSubagentOptions({
    agents: { ...options.agents, ...policy.subAgents },
    exclusive: policy.exclusiveSubAgents ?? false,
    executionEnv: policy.executionEnvironment,
    workspaceBashToolNames: [],
    systemPrompt: options.systemPrompt ?? '',
  });
  return {
    ...options,
    ...subAgents,
    ...(policy.allowedTools && { tools: [...policy.allowedTools] }),
    disallowedTools: [
      ...(options.disallowedTools ?? []),
      ...policy.disallowedTools,
      ...(subAgents.disallowedTools ?? []),
    ],
    async loadPlugins() {
      const { plugins, errorCount } = await loadPlugins();
      const selected = plugins.map((plugin) => ({
        ...plugin,
        agents: policy.exclusiveSubAgents ? undefined : plugin.agents,
        // An application's text must not run one of the user's commands.
        commands: policy.application ? undefined : plugin.commands,
        skills: plugin.skills?.filter(
          ({ name, aliases = [] }) =>
            policy.skills?.some((allowed) => allowed === name || aliases.includes(allowed)) ?? true,
        ),
      }));
      return { plugins: selected, errorCount };
    },
  };
}
