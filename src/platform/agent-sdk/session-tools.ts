import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { McpServers } from './mcp/mcp-servers.ts';
import type { McpServerStatus } from './mcp/mcp-config.ts';
import type {
  AgentDefinition,
  PluginCommand,
  PluginSet,
  QueryOptions,
  SkillDefinition,
} from './options.ts';
import type { OutputStore } from './session/output-store.ts';
import { selectTools, startableAgents } from './tool-selection.ts';
import { type StartAgent, agentTool } from './tools/agent.ts';
import { askUserQuestionTool } from './tools/ask-user-question.ts';
import type { BackgroundTasks } from './tools/background-tasks.ts';
import { shellTools } from './tools/bash.ts';
import type { FileAccess } from './tools/file-access.ts';
import { readTool } from './tools/read.ts';
import { searchTools } from './tools/search.ts';
import { runPlainShellCommand } from './tools/shell-command.ts';
import { skillTool } from './tools/skill.ts';
import { todoWriteTool } from './tools/todo-write.ts';
import type { Tool } from './tools/tool.ts';
import { webFetchTool } from './tools/web-fetch.ts';
import { writeTools } from './tools/write.ts';

interface SessionToolsOptions {
  options: QueryOptions;
  files: FileAccess;
  outputs: OutputStore;
  tasks: BackgroundTasks;
  startAgent: StartAgent;
}

export interface PluginReload {
  plugins: string[];
  commands: string[];
  agents: string[];
  skills: string[];
  mcpServers: McpServerStatus[];
  error_count: number;
}

/** Provides a session's native tools, sub-agents, skills and MCP servers, including those of plugins. */
export class SessionTools {
  readonly #session: SessionToolsOptions;
  readonly #mcp: McpServers;
  readonly #loading = new KeyedMutex();
  #agents: Record<string, AgentDefinition> = {};
  #skills: SkillDefinition[] = [];
  #commands: PluginCommand[] = [];
  #pluginNames: string[] = [];
  #mainTools: Tool[] = [];

  constructor(session: SessionToolsOptions) {
    this.#session = session;
    this.#mcp = new McpServers(session.options, session.outputs);
  }

  /**
   * Loads plugins and servers. Loads run one at a time, so the latest wins and no pending connection is leaked.
   */
  load(): Promise<PluginReload> {
    return this.#loading.run('plugins', () => this.#load());
  }

  /** Returns the definition of the main agent, if the host has named one. */
  get mainAgent(): AgentDefinition | undefined {
    const { agent } = this.#session.options;
    return agent === undefined ? undefined : this.#agents[agent];
  }

  get agents(): Record<string, AgentDefinition> {
    return this.#agents;
  }

  get skills(): SkillDefinition[] {
    return this.#skills;
  }

  /** Returns every name under which a skill can be loaded. */
  get skillNames(): string[] {
    return this.#skills.flatMap(({ name, aliases = [] }) => [name, ...aliases]);
  }

  get pluginNames(): readonly string[] {
    return this.#pluginNames;
  }

  /** The slash commands of the plugins. */
  get commands(): readonly PluginCommand[] {
    return this.#commands;
  }

  /** Returns the tools that the main agent can use now. */
  forMainAgent(): Tool[] {
    const offered = selectTools([...this.#mainTools, ...this.#mcp.tools], this.#session.options);
    return selectTools(offered, this.mainAgent ?? {});
  }

  /** Returns a getter for a sub-agent's tools. A sub-agent cannot start further agents. */
  forSubAgent(definition: AgentDefinition | undefined): () => Tool[] {
    const native = this.#nativeTools(this.#session.files.forAnotherAgent());
    const { options } = this.#session;
    return () => {
      const offered = selectTools([...native, ...this.#mcp.tools], options);
      return selectTools(offered, definition ?? {}).filter(
        ({ name }) => definition?.tools !== undefined || !options.isForMainAgent?.(name),
      );
    };
  }

  close(): Promise<void> {
    return this.#loading.run('plugins', () => this.#mcp.close());
  }

  async #load(): Promise<PluginReload> {
    const { options, files } = this.#session;
    const none: PluginSet = { plugins: [], errorCount: 0 };
    const { plugins, errorCount } = (await options.loadPlugins?.()) ?? none;
    this.#agents = Object.assign({}, ...plugins.map((plugin) => plugin.agents), options.agents);
    this.#skills = [...(options.skills ?? []), ...plugins.flatMap((plugin) => plugin.skills ?? [])];
    this.#commands = plugins.flatMap((plugin) => plugin.commands ?? []);
    this.#pluginNames = plugins.map((plugin) => plugin.name);
    await this.#mcp.use(
      Object.assign({}, ...plugins.map((plugin) => plugin.mcpServers), options.mcpServers),
    );
    this.#mainTools = [...this.#nativeTools(files), this.#agentTool()];
    return {
      plugins: this.#pluginNames,
      commands: this.#commands.map(({ name }) => name),
      agents: Object.keys(this.#agents),
      skills: this.skillNames,
      mcpServers: this.#mcp.status,
      error_count: errorCount,
    };
  }

  #nativeTools(files: FileAccess): Tool[] {
    const { options, tasks, outputs } = this.#session;
    const { cwd, env, runShellCommand = runPlainShellCommand, transport } = options;
    return [
      readTool(files),
      ...writeTools(files),
      ...searchTools(files),
      ...shellTools({ cwd, env, runShellCommand, tasks, outputs, ...options.shellReporting }),
      webFetchTool(transport),
      askUserQuestionTool(),
      todoWriteTool(),
      ...(this.#skills.length > 0 ? [skillTool(this.#skills, files)] : []),
    ];
  }

  #agentTool(): Tool {
    const names = startableAgents(this.mainAgent?.tools);
    const agents = Object.fromEntries(
      Object.entries(this.#agents).filter(
        ([name]) => name !== this.#session.options.agent && (names?.includes(name) ?? true),
      ),
    );
    return agentTool(agents, names !== undefined, this.#session.startAgent);
  }
}
