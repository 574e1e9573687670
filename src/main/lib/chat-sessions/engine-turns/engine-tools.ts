import type { CallToolResult, Tool as McpTool } from '@modelcontextprotocol/server';
import type { EngineId } from '#main/lib/agent-engines/events/engine-session.ts';
import {
  buildDirectoryAccessReminder,
  type SandboxPaths,
} from '#main/lib/agent-engines/main-session/reminders.ts';
import { HookRunner } from '#platform/agent-sdk/hooks.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import { SessionTools } from '#platform/agent-sdk/session-tools.ts';
import {
  OutputStore,
  resultLimitFor,
  toolOutputDirectory,
} from '#platform/agent-sdk/session/output-store.ts';
import { ToolRunner } from '#platform/agent-sdk/tool-runner.ts';
import {
  type BackgroundTask,
  BackgroundTasks,
} from '#platform/agent-sdk/tools/background-tasks.ts';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import type { Tool } from '#platform/agent-sdk/tools/tool.ts';
import { DisposableStore } from '#shared/async/disposable.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { silentLogger } from '#shared/logger.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { toBlocks } from '#platform/agent-sdk/model/request.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';
import { fitForOpenCode } from './opencode-results.ts';

type McpContent = CallToolResult['content'][number];

export interface ToolOutcome {
  /** What the engine receives. */
  result: CallToolResult;
  /** The complete result, for the conversation. */
  detail: unknown;
  /** True if a denial or a hook has ended the whole turn. */
  endsTurn: boolean;
}

interface Call {
  id: string;
  name: string;
  input: Record<string, unknown>;
  signal: AbortSignal;
}

interface TaskListener {
  onStart: (task: BackgroundTask) => void;
  onEnd: (task: BackgroundTask) => void;
}

/**
 * Gives an outside engine the tools of our own agent loop, with the same hooks, approvals and sandbox. Starting
 * sub-agents is the one tool that it does not get, because they run on our loop.
 */
export class EngineTools {
  readonly hooks: HookRunner;
  readonly files: FileAccess;
  readonly tasks: BackgroundTasks;
  readonly #engine: EngineId;
  readonly #options: QueryOptions;
  readonly #outputs: OutputStore;
  readonly #tools: SessionTools;
  readonly #runner: ToolRunner;
  readonly #changes = new KeyedMutex();
  readonly #readVmPaths: (() => SandboxPaths) | undefined;
  #announcedDirectoryCount: number;

  /** Pass `readVmPaths` if commands run in the virtual machine. */
  constructor(
    engine: EngineId,
    options: QueryOptions,
    taskListener: TaskListener,
    readVmPaths?: () => SandboxPaths,
  ) {
    const { sessionId, cwd, hooks = {}, canUseTool, log = silentLogger } = options;
    const outputs = new OutputStore(
      toolOutputDirectory(options.temporaryDirectory, cwd, sessionId),
    );
    this.#engine = engine;
    this.#options = options;
    this.#readVmPaths = readVmPaths;
    // The engine knows its working directory from the start, but not where the virtual machine has it.
    this.#announcedDirectoryCount = readVmPaths ? 0 : 1;
    this.#outputs = outputs;
    this.files = new FileAccess(cwd, options);
    this.tasks = new BackgroundTasks({ outputs, ...taskListener });
    this.#tools = new SessionTools({
      options: { ...options, disallowedTools: [...(options.disallowedTools ?? []), 'Agent'] },
      files: this.files,
      outputs,
      tasks: this.tasks,
      startAgent: () => Promise.reject(new Error('This engine has no sub-agents')),
    });
    const session = () => ({
      session_id: sessionId,
      cwd,
      model: options.model().id,
      permission_mode: options.permissionMode?.(),
    });
    this.hooks = new HookRunner({ hooks, session, log });
    const { aroundToolRun } = options;
    this.#runner = new ToolRunner({ hooks: this.hooks, outputs, canUseTool, aroundToolRun });
  }

  /** Loads the current skills and gateway tools, and opens the directories to the file tools. */
  async load(directories: readonly string[]): Promise<void> {
    await this.addDirectories([this.#options.cwd, ...directories]);
    await this.files.allowReading(this.#outputs.directory);
    await this.#tools.load();
  }

  async addDirectories(directories: readonly string[]): Promise<void> {
    for (const directory of directories) await this.files.allow(directory);
  }

  /** Returns the list of open directories if it has grown since the last call. */
  takeDirectoryReminder(): string | undefined {
    const { directories } = this.files;
    if (directories.length <= this.#announcedDirectoryCount) return undefined;
    this.#announcedDirectoryCount = directories.length;
    const [cwd = '', ...additional] = directories;
    return buildDirectoryAccessReminder(cwd, additional, this.#readVmPaths?.());
  }

  get skillNames(): string[] {
    return this.#tools.skillNames;
  }

  get pluginNames(): readonly string[] {
    return this.#tools.pluginNames;
  }

  list(): McpTool[] {
    return this.#tools.forMainAgent().map(({ name, description, inputSchema }) => ({
      name: toOfferedName(name),
      description,
      inputSchema: { ...inputSchema, type: 'object' },
    }));
  }

  /** Returns our own name of a tool that `list` offers: "Bash", or "mcp__nk-builtin__…" for one of the gateway. */
  toHostName(offeredName: string): string | undefined {
    return this.#find(offeredName)?.name;
  }

  /** Runs a call through the hooks and the approval. Calls that change something run one at a time. */
  call(call: Call): Promise<ToolOutcome> {
    const tool = this.#find(call.name);
    const run = (): Promise<ToolOutcome> => this.run(tool, call);
    return tool?.isParallel ? run() : this.#changes.run('tools', run);
  }

  /** Runs `tool`, which need not be one that `list` offers. Throws only if the call is aborted. */
  async run(tool: Tool | undefined, { id, name, input, signal }: Call): Promise<ToolOutcome> {
    const outcome: ToolOutcome = { result: { content: [] }, detail: undefined, endsTurn: false };
    const { stopped } = await this.#runner.run(
      [{ type: 'tool_use', id, name: tool?.name ?? name, input }],
      {
        tools: tool ? [tool] : [],
        brokenCalls: new Set(),
        resultLimit: resultLimitFor(this.#options.model().contextWindow, 1),
        signal,
        parentToolUseId: null,
        deliver: async ({ message, tool_use_result: detail }) => {
          const blocks = toBlocks(message.content);
          const isError = blocks.some((block) => block.type === 'tool_result' && block.is_error);
          const content = blocks.flatMap(toMcpContent).map((block) => this.#fit(block, id, tool));
          outcome.result = { content: await Promise.all(content), ...(isError && { isError }) };
          outcome.detail = detail;
        },
      },
    );
    return { ...outcome, endsTurn: stopped !== undefined };
  }

  /** Stops the background tasks too, unless they are detached. */
  async close(): Promise<void> {
    const opened = new DisposableStore();
    opened.add(() => this.#tools.close());
    opened.add(async () => {
      const event = { hook_event_name: 'SessionEnd', reason: 'closed' } as const;
      await this.hooks.run(event, new AbortController().signal);
    });
    if (!this.tasks.isDetached) opened.add(() => this.tasks.stopAll());
    await opened.dispose();
  }

  /** Shortens a text that the engine would cut, so that the model can read the rest with our own tools. */
  async #fit(block: McpContent, callId: string, tool: Tool | undefined): Promise<McpContent> {
    if (this.#engine !== 'opencode' || block.type !== 'text') return block;
    const text = await fitForOpenCode(block.text, {
      hasLineNumbers: tool?.name === 'Read',
      store: () => this.#outputs.trySave(`${callId}-whole`, '.txt', block.text),
    });
    return { ...block, text };
  }

  #find(offeredName: string): Tool | undefined {
    return this.#tools.forMainAgent().find(({ name }) => toOfferedName(name) === offeredName);
  }
}

/** The engine puts the server's name in front again. */
function toOfferedName(hostName: string): string {
  return hostName.replace(builtinToolPrefix, '');
}

function toMcpContent(block: ContentBlock): CallToolResult['content'] {
  if (block.type === 'tool_result') return toBlocks(block.content ?? []).flatMap(toMcpContent);
  if (block.type === 'text') {
    // A result can be cut inside an emoji. Codex cannot parse half a character, and ends the connection.
    return [{ type: 'text', text: block.text.replaceAll(/\p{Surrogate}/gu, '\ufffd') }];
  }
  if (block.type !== 'image') return [];
  const { source } = block;
  return source.type === 'url'
    ? [{ type: 'text', text: source.url }]
    : [{ type: 'image', data: source.data, mimeType: source.media_type }];
}
