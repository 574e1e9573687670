import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { Readable, Writable } from 'node:stream';
import { client, type McpServer, ndJsonStream, PROTOCOL_VERSION } from '@agentclientprotocol/sdk';
import * as z from 'zod';
import {
  NUVIK_VARIABLES,
  type NuvikSettings,
  PAUSE_TIME_LIMITS_METHOD,
} from '#shared/agent-engines/nuvik-code.ts';
import { errorMessage } from '#shared/errors.ts';
import { readFileIfExists, writePrivateFile } from '../core/private-file.ts';
import { installPackages, type TaskConnector, type TaskResources } from './task-resources.ts';
import {
  builtinExtensions,
  proxyOrigin,
  startSandboxedAgent,
  type TaskFolders,
  toVisiblePath,
} from './task-sandbox.ts';

export interface TaskModel {
  /** Names one of the user's own models. Without it, the model gateway answers. */
  ownKey?: string;
  id: string;
  format: NuvikSettings['model']['format'];
  contextWindow: number;
  maxOutputTokens: number;
  readsImages: boolean;
  reasoningEffort?: string;
}

export const toolCallSchema = z.looseObject({
  toolCallId: z.string(),
  title: z.string(),
  rawInput: z.unknown().optional(),
});
export type ToolCall = z.infer<typeof toolCallSchema>;

const optionsSchema = z.array(
  z.object({ optionId: z.string(), name: z.string(), kind: z.string() }),
);
export type AnswerOption = z.infer<typeof optionsSchema>[number];

const updateSchema = z.object({ update: z.looseObject({ sessionUpdate: z.string() }) });
export type AgentUpdate = z.infer<typeof updateSchema>['update'];

const permissionSchema = z.object({ toolCall: toolCallSchema, options: optionsSchema });

const resultSchema = z.looseObject({ stopReason: z.string() });
export type PromptResult = z.infer<typeof resultSchema>;

export type PromptContent =
  | { type: 'text'; text: string }
  | { type: 'resource_link'; name: string; uri: string };

interface Options {
  folders: TaskFolders;
  agentFolder: string;
  socketPath: string;
  model: TaskModel;
  resources: TaskResources;
  systemPrompt: string;
  /** Leaves the conversation of the earlier processes. */
  isNewConversation: boolean;
  /** Ends the agent if it is still starting. */
  signal: AbortSignal;
  onUpdate: (update: AgentUpdate) => void;
  /** Returns the response to a request for permission. */
  onPermission: (toolCall: ToolCall, options: AnswerOption[]) => Promise<object>;
}

/** The agent program of one task, in its sandbox. It can continue the conversation of an earlier process. */
export class AgentProcess {
  readonly exited: Promise<void>;
  isKilled = false;
  readonly #child: ReturnType<typeof startSandboxedAgent>;
  readonly #connection: ReturnType<ReturnType<typeof client>['connect']>;
  #sessionId = '';
  #errors = '';
  #pauses = 0;

  private constructor(options: Options, packages: string) {
    const { onUpdate, onPermission } = options;
    const child = startSandboxedAgent({ ...options, variables: writeSettings(options, packages) });
    this.#child = child;
    child.stdin.on('error', () => {});
    child.stderr.on('data', (text) => (this.#errors = `${this.#errors}${text}`.slice(-2000)));
    this.exited = new Promise((resolve) => {
      child.on('error', (error) => {
        this.#errors = errorMessage(error);
        resolve();
      });
      child.on('close', () => resolve());
    });
    const input = Readable.toWeb(child.stdout) as ReadableStream<Uint8Array>;
    this.#connection = client({ name: 'nuvikwork-tasks' })
      .onNotification('session/update', updateSchema, ({ params }) => onUpdate(params.update))
      .onRequest('session/request_permission', permissionSchema, ({ params }) =>
        onPermission(params.toolCall, params.options),
      )
      .connect(ndJsonStream(Writable.toWeb(child.stdin), input));
  }

  /** Resolves once the agent can take a prompt. Leaves no process behind if that fails. */
  static async start(options: Options): Promise<AgentProcess> {
    const { folders, resources, signal } = options;
    signal.throwIfAborted();
    const folder = path.join(folders.setup, 'packages');
    const packages = toVisiblePath(folders, folder);
    const connectors = installPackages(folder, packages, resources);
    const agent = new AgentProcess(options, packages);
    const stop = (): void => agent.kill();
    signal.addEventListener('abort', stop);
    try {
      await agent.#open(options, connectors.map(toMcpServer));
      return agent;
    } catch (error) {
      agent.kill();
      throw error;
    } finally {
      signal.removeEventListener('abort', stop);
    }
  }

  async #open({ folders, isNewConversation }: Options, mcpServers: McpServer[]): Promise<void> {
    await this.#request('initialize', {
      protocolVersion: PROTOCOL_VERSION,
      clientCapabilities: {},
    });
    const file = path.join(folders.root, 'session-id');
    const place = { cwd: toVisiblePath(folders, folders.work), mcpServers };
    const known = isNewConversation ? undefined : readFileIfExists(file);
    if (known) {
      await this.#request('session/resume', { sessionId: known, ...place });
      this.#sessionId = known;
      return;
    }
    const opened = await this.#request('session/new', place);
    this.#sessionId = z.object({ sessionId: z.string() }).parse(opened).sessionId;
    writePrivateFile(file, this.#sessionId);
  }

  /** Resolves with the response at the end of the turn. Rejects if the turn fails or the process ends. */
  async prompt(prompt: PromptContent[]): Promise<PromptResult> {
    const params = { sessionId: this.#sessionId, prompt };
    return resultSchema.parse(await this.#request('session/prompt', params));
  }

  cancel(): void {
    const params = { sessionId: this.#sessionId };
    this.#connection.agent.notify('session/cancel', params).catch(() => {});
  }

  /** Keeps commands from running out of time while they wait for the user. Returns how to end that. */
  pauseTimeLimits(): () => void {
    const notify = (): void => {
      const params = { isPaused: this.#pauses > 0 };
      this.#connection.agent.notify(PAUSE_TIME_LIMITS_METHOD, params).catch(() => {});
    };
    this.#pauses += 1;
    notify();
    return () => {
      this.#pauses -= 1;
      notify();
    };
  }

  /** Ends the agent and everything that it has started. */
  kill(): void {
    this.isKilled = true;
    this.#child.kill('SIGKILL');
  }

  #request(method: string, params: object): Promise<object> {
    return Promise.race([
      this.#connection.agent.request<object>(method, params),
      this.exited.then(() => {
        throw new Error(`The agent has ended unexpectedly. ${this.#errors}`.trim());
      }),
    ]);
  }
}

function toMcpServer(connector: TaskConnector): McpServer {
  if ('url' in connector) return { type: 'http', ...connector, headers: [] };
  const env = Object.entries(connector.env).map(([name, value]) => ({ name, value }));
  return { ...connector, env };
}

/** Writes what the program reads at its start, and returns the variables that name the files. */
function writeSettings(
  { folders, model, systemPrompt }: Options,
  packages: string,
): Record<string, string> {
  const { reasoningEffort, ...described } = model;
  const settings: NuvikSettings = {
    model: { ...described, baseUrl: `${proxyOrigin}/v1` },
    generationConfig: { managedReasoningEffort: reasoningEffort },
    excludedTools: [],
    agents: [],
    extensions: [],
    extensionFolders: [builtinExtensions, packages],
  };
  for (const folder of [folders.work, folders.home, folders.commandHome, folders.setup])
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  const write = (name: string, text: string): string => {
    const file = path.join(folders.setup, name);
    writeFileSync(file, text, { mode: 0o600 });
    return toVisiblePath(folders, file);
  };
  return {
    [NUVIK_VARIABLES.home]: toVisiblePath(folders, folders.home),
    [NUVIK_VARIABLES.settings]: write('settings.json', JSON.stringify(settings)),
    [NUVIK_VARIABLES.systemDefaults]: write('defaults.json', JSON.stringify(model)),
    [NUVIK_VARIABLES.systemPromptFile]: write('prompt.md', systemPrompt),
    [NUVIK_VARIABLES.managedPrompt]: '1',
    [NUVIK_VARIABLES.guardedNetwork]: '1',
    // The proxy replaces it.
    [NUVIK_VARIABLES.apiKey]: 'none',
  };
}
