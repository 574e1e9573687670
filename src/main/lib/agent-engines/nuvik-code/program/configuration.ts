import path from 'node:path';
import { readFile } from 'node:fs/promises';
import * as z from 'zod';
import { parseFrontmatter } from '#main/lib/extensions/skills/skill-document.ts';
import { findSystemGitBashPath } from '#main/lib/system/platform/git-bash.ts';
import type { AgentDefinition, ModelSettings, QueryOptions } from '#platform/agent-sdk/options.ts';
import { runPlainShellCommand } from '#platform/agent-sdk/tools/shell-command.ts';
import { normalizeEngineToolName } from '#shared/agent-engines/native-tools.ts';
import {
  NUVIK_VARIABLES,
  type NuvikSettings,
  type NuvikSystemDefaults,
  settingsSchema,
  systemDefaultsSchema,
} from '#shared/agent-engines/nuvik-code.ts';
import { textOf } from '../../events/wire-values.ts';
import { toThinkingBudget } from '../../main-session/model-settings.ts';
import { extensionsDirectory, subAgentFile, temporaryDirectoryOf } from '../contract.ts';
import { CommandPause } from './command-pause.ts';
import { readExtensionCommands, readExtensionSkills } from './extensions.ts';

export interface Configuration {
  /** Holds the transcripts. */
  home: string;
  baseUrl: string;
  headers: Record<string, string>;
  options: Omit<QueryOptions, 'sessionId' | 'cwd' | 'transport'>;
  commandPause: CommandPause;
}

const ownIdentity =
  'You are Nuvik Code, an assistant that does office work with the tools that it is given.';

const toolsSchema = z.array(z.string().transform(toSdkToolName)).optional();
const subAgentSchema = z.object({
  description: z.string(),
  tools: toolsSchema,
  disallowedTools: toolsSchema,
  model: z.string().optional(),
  maxTurns: z.number().optional(),
});

export function requireVariable(environment: NodeJS.ProcessEnv, name: string): string {
  const value = environment[name];
  if (!value) throw new Error(`${name} is not set`);
  return value;
}

/** Reads the files that the host has prepared. Throws if one is missing or invalid. */
export async function readConfiguration(
  environment: NodeJS.ProcessEnv,
  flags: Record<string, unknown>,
): Promise<Configuration> {
  const variable = (name: keyof typeof NUVIK_VARIABLES) =>
    requireVariable(environment, NUVIK_VARIABLES[name]);
  const readJson = async (file: string): Promise<unknown> =>
    JSON.parse(await readFile(file, 'utf8'));
  const home = variable('home');
  const settings = settingsSchema.parse(await readJson(variable('settings')));
  const model = toModel(
    settings,
    systemDefaultsSchema.parse(await readJson(variable('systemDefaults'))),
  );
  const agents = await Promise.all(
    settings.agents.map(
      async (name) => [name, await readSubAgent(subAgentFile(home, name))] as const,
    ),
  );
  const commands = await readExtensionCommands(home, settings.extensions);
  const extensionFolders = [extensionsDirectory(home), ...(settings.extensionFolders ?? [])];
  const commandPause = new CommandPause();
  return {
    home,
    commandPause,
    baseUrl: settings.model.baseUrl.replace(/\/v1\/?$/, ''),
    headers: { ...settings.model.headers, authorization: `Bearer ${variable('apiKey')}` },
    options: {
      ...toToolSelection(settings),
      model: () => model,
      systemPrompt: await readSystemPrompt(environment, flags),
      agents: Object.fromEntries(agents),
      skills: (await Promise.all(extensionFolders.map(readExtensionSkills))).flat(),
      loadPlugins: async () => ({ plugins: [{ name: 'extensions', commands }], errorCount: 0 }),
      temporaryDirectory: temporaryDirectoryOf(home),
      documentTextDirectory: () => path.join(temporaryDirectoryOf(home), 'document-texts'),
      runShellCommand: (request) =>
        commandPause.run(request, () => runPlainShellCommand(request, findBash())),
    },
  };
}

/** Windows comes without bash, or with that of its Linux subsystem, which cannot see Windows paths. */
function findBash(): string | undefined {
  if (process.platform !== 'win32') return undefined;
  return findSystemGitBashPath({ requireMsysCompatibility: true }) ?? undefined;
}

function toModel(
  { model, generationConfig }: NuvikSettings,
  defaults: NuvikSystemDefaults,
): ModelSettings {
  const { id, format, readsImages } = model;
  const { contextWindow, maxOutputTokens } = { ...defaults, ...model };
  const reasoningEffort = z
    .enum(['low', 'medium', 'high'])
    .safeParse(generationConfig.managedReasoningEffort).data;
  const thinkingBudget = toThinkingBudget(reasoningEffort, maxOutputTokens);
  return {
    id,
    format,
    readsImages,
    contextWindow,
    maxOutputTokens,
    reasoningEffort,
    thinkingBudget,
  };
}

/** Without native tools, sub-agents can still be started, because they get no tool that the main agent lacks. */
function toToolSelection({
  excludedTools,
  agents,
}: NuvikSettings): Pick<QueryOptions, 'tools' | 'disallowedTools'> {
  if (excludedTools.includes('*'))
    return { tools: ['mcp__*', ...(agents.length > 0 ? ['Agent'] : [])] };
  return { disallowedTools: excludedTools.map(toSdkToolName) };
}

function toSdkToolName(nativeName: string): string {
  return normalizeEngineToolName('vudivadaz', nativeName);
}

async function readSystemPrompt(
  environment: NodeJS.ProcessEnv,
  flags: Record<string, unknown>,
): Promise<string> {
  const variable = (name: keyof typeof NUVIK_VARIABLES) =>
    textOf(environment[NUVIK_VARIABLES[name]]);
  const read = async (file: string | undefined) => file && readFile(file, 'utf8');
  const base = await read(variable('systemPromptFile'));
  if (base && variable('managedPrompt') === '1') return base;
  const appended =
    (await read(textOf(flags['append-system-prompt-file']) ?? variable('appendPromptFile'))) ??
    textOf(flags['append-system-prompt']) ??
    variable('identityPrompt');
  const identity = (await read(variable('identityFile'))) ?? ownIdentity;
  return [base ?? identity, appended].filter(Boolean).join('\n\n');
}

async function readSubAgent(file: string): Promise<AgentDefinition> {
  const { data, content } = parseFrontmatter(await readFile(file, 'utf8'), { throwOnError: true });
  return { ...subAgentSchema.parse(data), prompt: content.trim() };
}
