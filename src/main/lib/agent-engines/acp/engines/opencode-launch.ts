import { randomBytes, randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type { EngineModelEndpoint, EngineSessionConfig } from '../../events/engine-session.ts';
import { readEngineSystemPrompt } from '../../harness-storage/engine-system-prompt.ts';
import {
  type HarnessStorage,
  makePrivateDirectory,
} from '../../harness-storage/harness-storage.ts';
import { DENIED_MEDIA_AND_SEARCH_TOOLS } from '../../harness-storage/harness-tools.ts';
import {
  createOpenCodePromptTransport,
  hasSubstitution,
  writeOpenCodePrompt,
} from '../../harness-storage/opencode-prompt.ts';
import {
  seedOpenCodeManagedNpmDirectory,
  snapshotFile,
} from '../../harness-storage/opencode-snapshots.ts';
import { resolveHarnessReasoningEffort } from '../../harness-storage/reasoning-effort.ts';
import type { EngineModelProtocol } from '../../model-connections/model-connection.ts';
import type { LaunchPreparation } from '../engine-profiles.ts';
import { mcpTimeoutMs } from './mcp-timeout.ts';

const providerPackages: Record<EngineModelProtocol, string> = {
  'openai-chat': '@ai-sdk/openai-compatible',
  'openai-responses': '@ai-sdk/openai',
  'anthropic-messages': '@ai-sdk/anthropic',
  'gemini-generate-content': '@ai-sdk/google',
};

const alwaysDeniedTools = [
  // These would bypass our sandbox, network settings and skill rules.
  'bash',
  'webfetch',
  'skill',
  // Their requests never reach an ACP client, so the turn would hang.
  'task',
  'question',
];

/** With these switched off, OpenCode contacts no host but the model's. */
const disabledFeatures = [
  'MODELS_FETCH',
  'AUTOUPDATE',
  'LSP_DOWNLOAD',
  'DEFAULT_PLUGINS',
  'PROJECT_CONFIG',
  'EXTERNAL_SKILLS',
];

const providerNameOf = ({ providerName = 'nuvikwork' }: EngineModelEndpoint): string =>
  providerName;

export function openCodeModelName(model: EngineModelEndpoint): string {
  return `${providerNameOf(model)}/${model.modelId}`;
}

/** Writes the configuration of one OpenCode process, and returns the variables that select it. */
export async function prepareOpenCodeLaunch(
  config: EngineSessionConfig,
  { configurationDir, environment }: HarnessStorage,
): Promise<LaunchPreparation> {
  const settings = buildSettings(config);
  if (hasSubstitution(JSON.stringify(settings))) {
    throw new Error('The model or its connection has a name that OpenCode would expand');
  }
  const transport = createOpenCodePromptTransport({
    writePrompt: (text) => writeOpenCodePrompt(configurationDir, text),
    log: createCategoryLogger('Engine'),
  });
  const promptText =
    config.systemPrompt ?? (await readEngineSystemPrompt({ engine: 'opencode' }))?.content ?? '';
  const { content, processLaunchLimits } = transport.serialize({
    ...settings,
    agent: { build: { prompt: await transport.materialize(promptText) }, title: { disable: true } },
  });
  await seedOpenCodeManagedNpmDirectory(configurationDir);
  // OpenCode exits if the directory of its database is missing.
  await makePrivateDirectory(path.dirname(environment.OPENCODE_DB ?? configurationDir));

  const uuid = randomUUID();
  // OpenCode takes a file lock in its state directory for every MCP request. A process that is stopped meanwhile
  // leaves the lock behind, and any other that shares the directory then waits a minute for it to expire.
  const stateDirectory = path.join(configurationDir, 'launch-state', uuid);
  const env = { ...(await buildVariables(config)), XDG_STATE_HOME: stateDirectory };
  const file = snapshotFile(configurationDir, uuid);
  const release = async (): Promise<void> => {
    await rm(stateDirectory, { recursive: true, force: true, maxRetries: 5 });
    if (!processLaunchLimits) await rm(file, { force: true });
  };
  if (processLaunchLimits) {
    return { env: { ...env, OPENCODE_CONFIG_CONTENT: content }, processLaunchLimits, release };
  }
  await makePrivateDirectory(path.dirname(file));
  await writeFileAtomic(file, content);
  const taskId = config.taskId?.trim();
  return {
    env: { ...env, OPENCODE_CONFIG: file },
    ...(taskId && { resourceId: `${taskId}/${uuid}` }),
    release,
  };
}

async function buildVariables({ environment = process.env }: EngineSessionConfig) {
  const { rgPath } = await import('@vscode/ripgrep');
  const pathName = Object.keys(environment).find((name) => /^path$/i.test(name)) ?? 'PATH';
  return {
    ...Object.fromEntries(disabledFeatures.map((name) => [`OPENCODE_DISABLE_${name}`, '1'])),
    // Without a password, its HTTP port gives the configuration and its keys to any local program.
    OPENCODE_SERVER_PASSWORD: randomBytes(32).toString('hex'),
    // It downloads ripgrep unless it finds one.
    [pathName]: [path.dirname(rgPath), environment[pathName]].filter(Boolean).join(path.delimiter),
  };
}

function buildSettings({
  model,
  mcpServers = {},
  nativeDeniedToolNames = [],
}: EngineSessionConfig) {
  const provider = providerNameOf(model);
  const denied = [
    ...alwaysDeniedTools,
    ...(DENIED_MEDIA_AND_SEARCH_TOOLS.opencode ?? []),
    ...nativeDeniedToolNames,
  ];
  return {
    model: openCodeModelName(model),
    enabled_providers: [provider],
    share: 'disabled',
    // Snapshots copy the working directory; formatters and language servers are programs in it.
    snapshot: false,
    formatter: false,
    lsp: false,
    // The last rule that matches wins, and a key keeps the place of its first mention.
    permission: Object.fromEntries([
      ['*', 'ask'],
      // Three equal calls at once, such as for three pictures, would otherwise end the turn with an error.
      ['doom_loop', 'allow'],
      ...Object.keys(mcpServers).map((name) => [`${name}_*`, 'allow']),
      ...denied.map((name) => [name, 'deny']),
    ]) as Record<string, string>,
    experimental: {
      mcp_timeout: Math.max(...Object.values(mcpServers).map(mcpTimeoutMs), 60_000),
      continue_loop_on_deny: true,
    },
    provider: {
      [provider]: {
        npm: providerPackages[model.apiProtocol],
        options: {
          baseURL: model.baseUrl,
          apiKey: model.apiKey,
          headers: model.headers,
          // The proxy knows how long each server may take.
          headerTimeout: false,
          chunkTimeout: false,
        },
        models: { [model.modelId]: describeModel(model) },
      },
    },
  };
}

function describeModel(model: EngineModelEndpoint): object {
  const {
    modelId,
    reasoningEffort: effort,
    contextWindow = 128_000,
    maxOutputTokens = 8192,
  } = model;
  const reasoningEffort =
    effort &&
    resolveHarnessReasoningEffort('opencode', modelId, { effort, source: 'catalog' }, effort).value;
  return {
    tool_call: true,
    limit: { context: contextWindow, output: maxOutputTokens },
    modalities: { input: model.supportsImages ? ['text', 'image'] : ['text'], output: ['text'] },
    ...(reasoningEffort && { reasoning: true, options: { reasoningEffort } }),
  };
}
