import type { AgentDefinition } from '#platform/agent-sdk/options.ts';
import type { ExcludedMcpContribution } from './runtime-manifest.ts';
import type { PluginRuntimeSource } from './sources.ts';

export interface RuntimePlugin {
  pluginId: string;
  folderName: string;
  /** The manifest's name. It starts the names under which the plugin's commands are typed. */
  packageName: string;
  rootPath: string;
  source: PluginRuntimeSource['source'];
  manifest: Record<string, unknown>;
  commands: RuntimeCommand[];
}

export interface RuntimeSkill {
  skillId: string;
  pluginId: string;
  /** The skill's folder. */
  entryPath: string;
  /** Engines with strict rules for names know the skill by this one. */
  runtimeName: string;
  /** Users mention the skill by this name. */
  publicName: string;
  description: string;
}

export interface RuntimeCommand {
  commandId: string;
  pluginId: string;
  /** What the user types after the slash. */
  routeName: string;
  description: string;
  template: string;
  model?: string;
  agent?: string;
}

export interface RuntimeAgent {
  agentId: string;
  pluginId: string;
  entryPath: string;
  publicName: string;
  definition: AgentDefinition;
  background?: boolean;
  maxTurns?: number;
}

export interface RuntimeHook {
  pluginId: string;
  hookId: string;
  /** Such as "PreToolUse". */
  event: string;
  /** Such as "command". */
  handlerType: string;
  matcher?: string;
  handler: Record<string, unknown>;
  /** The fields of the hook's group that only our own agent loop knows. */
  unsupportedGroupFields?: string[];
}

/** What the enabled plugins contribute, as it was when a turn was prepared. */
export interface PluginRuntimeSnapshot {
  /** Changes whenever a contribution does. */
  snapshotId: string;
  plugins: RuntimePlugin[];
  skills: RuntimeSkill[];
  agents: RuntimeAgent[];
  hooks: RuntimeHook[];
  /** The MCP servers that engines get through the gateway instead. */
  excludedMcp: ExcludedMcpContribution[];
  /** The number of plugins that could not be read. They contribute nothing. */
  errorCount: number;
}
