import { sha256Hex } from '#main/lib/system/digest.ts';
import type { AgentDefinition } from '#platform/agent-sdk/options.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { NUVIK_VARIABLES, type NuvikSettings } from '#shared/agent-engines/nuvik-code.ts';
import { assertManagedPluginHookRuntimeCompatibility } from '../../admission/plugin-hooks.ts';
import type { LaunchPreparation } from '../engine-profiles.ts';
import type { EngineLaunchConfig } from '../../availability/engine-manifest.ts';
import type { EngineModelEndpoint, EngineSessionConfig } from '../../events/engine-session.ts';
import { readEngineSystemPrompt } from '../../harness-storage/engine-system-prompt.ts';
import type { HarnessStorage } from '../../harness-storage/harness-storage.ts';
import {
  DENIED_MEDIA_AND_SEARCH_TOOLS,
  projectNuvikTool,
} from '../../harness-storage/harness-tools.ts';
import { resolveHarnessReasoningEffort } from '../../harness-storage/reasoning-effort.ts';
import { installPluginExtensions } from '../../nuvik-code/plugin-extensions.ts';
import { prepareVudivadazRuntimeStorage } from '../../nuvik-code/runtime-storage.ts';
import {
  projectVudivadazAgentNames,
  replaceEngineSubAgentNames,
} from '../../nuvik-code/sub-agents.ts';
import {
  prepareNuvikPrompt,
  resolveNuvikPromptProjection,
} from '../../nuvik-code/system-prompt.ts';

const formats: Partial<
  Record<EngineModelEndpoint['apiProtocol'], NuvikSettings['model']['format']>
> = {
  'anthropic-messages': 'anthropic',
  'openai-chat': 'openai',
};

/** Writes the files of one Nuvik Code process, and returns the variables that select them. */
export async function prepareNuvikLaunch(
  config: EngineSessionConfig,
  storage: HarnessStorage,
  launch: EngineLaunchConfig,
): Promise<LaunchPreparation> {
  const agents = projectAgents(config);
  const nameMap = projectVudivadazAgentNames(agents);
  const plugins = config.plugins?.launchPlan;
  assertManagedPluginHookRuntimeCompatibility(plugins, () => launch);
  const extensions = plugins
    ? await installPluginExtensions(plugins.snapshot, storage.homeDir)
    : [];
  const text = JSON.stringify(buildSettings(config, [...nameMap.values()], extensions));
  const files = await prepareVudivadazRuntimeStorage(
    config.taskId,
    sha256Hex(text),
    text,
    agents,
    storage,
  );
  if (!files.subAgentsWritten) throw new Error('Failed to write the settings of Nuvik Code');
  const projection = resolveNuvikPromptProjection(
    launch,
    launch.env?.[NUVIK_VARIABLES.systemPromptFile],
  );
  const prompt =
    config.systemPrompt ??
    (await readEngineSystemPrompt({ engine: 'vudivadaz' }, { projection }))?.content;
  const env = await prepareNuvikPrompt(launch, {
    ...launch.env,
    ...storage.environment,
    [NUVIK_VARIABLES.settings]: files.settingsPath,
    [NUVIK_VARIABLES.systemDefaults]: files.systemDefaultsPath,
    [NUVIK_VARIABLES.apiKey]: config.model.apiKey,
    [NUVIK_VARIABLES.identityPrompt]: replaceEngineSubAgentNames(prompt ?? '', nameMap),
  });
  return { env };
}

function buildSettings(
  { model, nativeDeniedToolNames = [] }: EngineSessionConfig,
  agents: string[],
  extensions: NuvikSettings['extensions'],
): NuvikSettings {
  const {
    modelId: id,
    baseUrl,
    headers,
    contextWindow,
    maxOutputTokens,
    reasoningEffort: effort,
  } = model;
  const format = formats[model.apiProtocol];
  if (!format) throw new Error(`Nuvik Code does not support the ${model.apiProtocol} protocol`);
  const managedReasoningEffort =
    effort &&
    resolveHarnessReasoningEffort('vudivadaz', id, { effort, source: 'catalog' }, effort).value;
  return {
    model: {
      id,
      baseUrl,
      format,
      headers,
      contextWindow,
      maxOutputTokens,
      readsImages: model.supportsImages,
    },
    generationConfig: { managedReasoningEffort },
    excludedTools: [...(DENIED_MEDIA_AND_SEARCH_TOOLS.vudivadaz ?? []), ...nativeDeniedToolNames],
    agents,
    extensions,
  };
}

/** Returns the sub-agents with their tools under the names that they have in the engine. */
function projectAgents({ agents = {}, nativeDeniedToolNames = [] }: EngineSessionConfig) {
  const usesHostTools = nativeDeniedToolNames.includes('*');
  const project = (name: string): string => {
    if (name === '*' || name.startsWith('mcp__')) return name;
    return usesHostTools ? builtinToolPrefix + name : projectNuvikTool(name);
  };
  return Object.fromEntries(
    Object.entries(agents).map(([name, agent]): [string, AgentDefinition] => [
      name,
      {
        ...agent,
        tools: agent.tools?.map(project),
        disallowedTools: agent.disallowedTools?.map(project),
      },
    ]),
  );
}
