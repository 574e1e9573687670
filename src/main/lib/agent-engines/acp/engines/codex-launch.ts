import { randomUUID } from 'node:crypto';
import { readdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { isRecord } from '#shared/json.ts';
import type { EngineSessionConfig } from '../../events/engine-session.ts';
import {
  type HarnessStorage,
  makePrivateDirectory,
} from '../../harness-storage/harness-storage.ts';
import { resolveHarnessReasoningEffort } from '../../harness-storage/reasoning-effort.ts';
import { isProcessAlive } from '../../processes/terminate-process-tree.ts';
import type { LaunchPreparation } from '../engine-profiles.ts';
import { buildCodexModelCatalog } from './codex-model-catalog.ts';
import { mcpTimeoutMs } from './mcp-timeout.ts';

/** These features contact the vendor, start programs, or run agents that the host would not see. */
const disabledFeatures = [
  'plugins',
  'apps',
  'hooks',
  'goals',
  'multi_agent',
  'multi_agent_v2',
  'sleep_tool',
  'image_generation',
  'shell_snapshot',
  'unbounded_connection_retries',
];

/**
 * Gives one Codex process a home directory of its own, which ends with it. Codex rereads the one configuration
 * file there, so two conversations that shared it would use each other's model and tools.
 */
export async function prepareCodexLaunch(
  config: EngineSessionConfig,
  { homeDir }: HarnessStorage,
): Promise<LaunchPreparation> {
  if (config.model.apiProtocol !== 'openai-responses') {
    throw new Error('Codex needs a model that speaks the Responses API');
  }
  await removeHomesOfEarlierRuns(homeDir);
  const home = path.join(homeDir, `codex-${process.pid}-${randomUUID().slice(0, 8)}`);
  await makePrivateDirectory(home);
  const catalog = buildCodexModelCatalog(config.model);
  const catalogFile = path.join(home, 'models.json');
  if (catalog) await writeFile(catalogFile, JSON.stringify(catalog));
  const lines = tomlEntries({
    ...buildSettings(config),
    model_catalog_json: catalog && catalogFile,
  });
  await writeFile(path.join(home, 'config.toml'), `${lines.join('\n')}\n`, { mode: 0o600 });
  return {
    env: { CODEX_HOME: home, NO_BROWSER: '1', INITIAL_AGENT_MODE: 'read-only' },
    release: () => removeHome(home),
  };
}

function removeHome(home: string): Promise<void> {
  return rm(home, { recursive: true, force: true, maxRetries: 5 });
}

async function removeHomesOfEarlierRuns(homeDir: string): Promise<void> {
  for (const name of await readdir(homeDir)) {
    const [, ownerPid] = /^codex-(\d+)-/.exec(name) ?? [];
    if (ownerPid && !isProcessAlive(Number(ownerPid))) await removeHome(path.join(homeDir, name));
  }
}

function buildSettings(config: EngineSessionConfig): Record<string, unknown> {
  const { model, systemPrompt, mcpServers = {}, nativeDeniedToolNames = [] } = config;
  const { modelId, reasoningEffort, tokenCommand } = model;
  const allows = (tool: string) =>
    !nativeDeniedToolNames.some((name) => name === '*' || name === tool);
  const servers = Object.entries(mcpServers).map(([name, server]) => [
    name,
    {
      url: server.url,
      http_headers: server.headers,
      required: true,
      tool_timeout_sec: Math.ceil(mcpTimeoutMs(server) / 1000),
      default_tools_approval_mode: 'approve',
    },
  ]);
  return {
    model: modelId,
    model_provider: 'nuvikwork',
    model_context_window: model.contextWindow,
    model_reasoning_effort:
      reasoningEffort &&
      resolveHarnessReasoningEffort('codex', modelId, undefined, reasoningEffort).value,
    developer_instructions: systemPrompt,
    // The host has cut each result to the model's size. Codex would leave out the middle of it again.
    tool_output_token_limit: 40_000,
    check_for_update_on_startup: false,
    web_search: 'disabled',
    analytics: { enabled: false },
    // Codex gives the models that it knows sub-agents, whatever its features say.
    agents: { enabled: false },
    tools: { experimental_request_user_input: { enabled: allows('request_user_input') } },
    features: {
      ...Object.fromEntries(disabledFeatures.map((name) => [name, false])),
      shell_tool: allows('exec_command'),
      view_image: allows('view_image'),
    },
    mcp_servers: Object.fromEntries(servers),
    model_providers: {
      nuvikwork: {
        name: 'nuvikwork',
        base_url: model.baseUrl,
        wire_api: 'responses',
        // An overloaded server is asked again, but never after it has begun to answer.
        request_max_retries: 4,
        stream_max_retries: 0,
        // The proxy knows how long each server may take.
        stream_idle_timeout_ms: 30 * 60_000,
        // A key in the environment would reach every command that the model runs.
        auth: tokenCommand,
        http_headers: {
          ...model.headers,
          ...(!tokenCommand && { Authorization: `Bearer ${model.apiKey}` }),
        },
      },
    },
  };
}

function tomlEntries(table: Record<string, unknown>): string[] {
  return Object.entries(table)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => `${tomlValue(key)} = ${tomlValue(value)}`);
}

/** JSON is valid TOML for the scalars and lists used here, but for two characters that TOML forbids. */
function tomlValue(value: unknown): string {
  if (isRecord(value)) return `{ ${tomlEntries(value).join(', ')} }`;
  const wellFormed = typeof value === 'string' ? Buffer.from(value).toString() : value;
  return JSON.stringify(wellFormed).replaceAll('\u007F', String.raw`\u007F`);
}
