import { randomUUID } from 'node:crypto';
import {
  agent,
  type AgentContext,
  type InitializeResponse,
  type McpServer,
  PROTOCOL_VERSION,
  type PromptResponse,
  RequestError,
  type Stream,
} from '@agentclientprotocol/sdk';
import * as z from 'zod';
import type { McpServerConfig } from '#platform/agent-sdk/mcp/mcp-config.ts';
import { withSdkConfigDirectory } from '#platform/agent-sdk/session/transcript-paths.ts';
import { PAUSE_TIME_LIMITS_METHOD } from '#shared/agent-engines/nuvik-code.ts';
import {
  ENGINE_FAILURE_SCHEMA_VERSION,
  type EngineFailure,
} from '#shared/messages/engine-failure.ts';
import { ACP_DIRECTORIES_METHOD } from '../../events/session-directories.ts';
import type { EnginePromptInput } from '../../events/engine-session.ts';
import { HOST_METADATA_KEY } from '../../events/wire-values.ts';
import { isEngineFailureError } from '../../failures/engine-failure-error.ts';
import {
  type SdkHostExtension,
  ZezeziziEngineAdapter,
} from '../../sdk-engine/sdk-engine-adapter.ts';
import type { ZezeziziEngineSession } from '../../sdk-engine/sdk-engine-session.ts';
import { askClient } from './client-requests.ts';
import type { Configuration } from './configuration.ts';
import { createPageFetch } from './fetch-page.ts';
import { toPromptInput, toSessionUpdate } from './session-updates.ts';

interface SessionRequest {
  sessionId: string;
  resume: boolean;
  cwd: string;
  additionalDirectories?: string[];
  mcpServers?: McpServer[];
}

const pauseSchema = z.object({ isPaused: z.boolean() });
const directoriesSchema = z.object({ sessionId: z.string(), directories: z.array(z.string()) });

const introduction: InitializeResponse = {
  protocolVersion: PROTOCOL_VERSION,
  agentInfo: { name: 'nuvik-code', title: "Nuvik Code (NuvikWork's own agent loop)", version: '1' },
  agentCapabilities: {
    promptCapabilities: { image: true },
    mcpCapabilities: { http: true },
    sessionCapabilities: { resume: {}, close: {}, additionalDirectories: {} },
    _meta: {
      [HOST_METADATA_KEY]: {
        capabilities: {
          directories: { version: 1 },
          childRunEvents: { version: 1, activity: 'stream' },
        },
      },
    },
  },
};

/** Serves one ACP client. Resolves when it has disconnected and its sessions have closed. */
export async function serveAcp(stream: Stream, configuration: Configuration): Promise<void> {
  const sessions = new FrontSessions(configuration);
  const connection = agent({ name: 'nuvik-code' })
    .onRequest('initialize', () => introduction)
    .onRequest('session/new', ({ params, client }) =>
      sessions.open({ ...params, sessionId: randomUUID(), resume: false }, client),
    )
    .onRequest('session/resume', async ({ params, client }) => {
      await sessions.open({ ...params, resume: true }, client);
      return {};
    })
    .onRequest('session/prompt', ({ params, client }) =>
      sessions.prompt(params.sessionId, toPromptInput(params.prompt), client),
    )
    .onRequest('session/close', ({ params }) => sessions.close(params.sessionId))
    .onRequest(ACP_DIRECTORIES_METHOD, directoriesSchema, async ({ params }) => ({
      directories: await sessions.get(params.sessionId).addDirectories(params.directories),
    }))
    .onNotification('session/cancel', ({ params }) => sessions.get(params.sessionId).cancel())
    .onNotification(PAUSE_TIME_LIMITS_METHOD, pauseSchema, ({ params }) =>
      configuration.commandPause.set(params.isPaused),
    )
    .connect(stream);
  await connection.closed;
  await sessions.closeAll();
}

class FrontSessions {
  readonly #configuration: Configuration;
  readonly #adapter = new ZezeziziEngineAdapter();
  readonly #sessions = new Map<string, ZezeziziEngineSession>();

  constructor(configuration: Configuration) {
    this.#configuration = configuration;
  }

  get(sessionId: string): ZezeziziEngineSession {
    const session = this.#sessions.get(sessionId);
    if (!session) throw RequestError.sessionNotFound(sessionId);
    return session;
  }

  async open(request: SessionRequest, client: AgentContext): Promise<{ sessionId: string }> {
    const { sessionId, resume, cwd, additionalDirectories, mcpServers = [] } = request;
    const { home, baseUrl, headers, options } = this.#configuration;
    const hostExtension: SdkHostExtension = {
      options: {
        ...options,
        sessionId,
        resume,
        cwd,
        additionalDirectories,
        mcpServers: Object.fromEntries(
          mcpServers.map((server) => [server.name, toMcpConfig(server)]),
        ),
      },
      transportProvider: { fetch, fetchPage: createPageFetch(process.env), baseUrl },
      auth: () => headers,
    };
    await this.close(sessionId);
    const session = await withSdkConfigDirectory(home, () =>
      this.#adapter.createSession({ hostExtension }, (asked) =>
        askClient(client, sessionId, asked),
      ),
    ).catch((error: unknown) => {
      throw isEngineFailureError(error) ? toRequestError(error.failure) : error;
    });
    session.subscribe((event, scope) => {
      const update = toSessionUpdate(event, scope);
      // A failed write closes the connection, which ends the program.
      if (update) client.notify<object>('session/update', { sessionId, update }).catch(() => {});
    });
    this.#sessions.set(sessionId, session);
    return { sessionId };
  }

  async prompt(
    sessionId: string,
    input: EnginePromptInput,
    client: AgentContext,
  ): Promise<PromptResponse> {
    const session = this.get(sessionId);
    const { stopReason, failure, usage = {} } = await session.prompt(input);
    if (failure) throw toRequestError(failure);
    if (stopReason === 'cancelled') return { stopReason };
    const { totalTokens: used, maxTokens: size } = await session.getContextUsage();
    await client.notify('session/update', {
      sessionId,
      update: { sessionUpdate: 'usage_update', used, size },
    });
    const { input_tokens: inputTokens = 0, output_tokens: outputTokens = 0 } = usage;
    return {
      stopReason: stopReason === 'max_tokens' ? stopReason : 'end_turn',
      usage: {
        inputTokens,
        outputTokens,
        totalTokens: inputTokens + outputTokens,
        cachedReadTokens: usage.cache_read_input_tokens,
        cachedWriteTokens: usage.cache_creation_input_tokens,
      },
    } as PromptResponse;
  }

  async close(sessionId: string): Promise<void> {
    const session = this.#sessions.get(sessionId);
    this.#sessions.delete(sessionId);
    await session?.close();
  }

  async closeAll(): Promise<void> {
    await Promise.all(Array.from(this.#sessions.keys(), (sessionId) => this.close(sessionId)));
  }
}

function toMcpConfig(server: McpServer): McpServerConfig {
  const toRecord = (pairs: { name: string; value: string }[]) =>
    Object.fromEntries(pairs.map(({ name, value }) => [name, value]));
  if ('command' in server) {
    return { type: 'stdio', command: server.command, args: server.args, env: toRecord(server.env) };
  }
  if (server.type !== 'http')
    throw RequestError.invalidParams(undefined, 'Unsupported MCP transport');
  // The host's servers authorise each call themselves.
  return {
    type: 'http',
    url: server.url,
    headers: toRecord(server.headers),
    authorizesCalls: true,
  };
}

function toRequestError({
  kind,
  safeMessage: message,
  source,
  retryDisposition,
}: EngineFailure): RequestError {
  const failure = {
    schemaVersion: ENGINE_FAILURE_SCHEMA_VERSION,
    kind,
    message,
    source,
    retryDisposition,
  };
  return RequestError.internalError({ [HOST_METADATA_KEY]: { failure } }, message);
}
