import type { ContentBlock, NewSessionRequest } from '@agentclientprotocol/sdk';
import { errorMessage } from '#shared/errors.ts';
import { normalizeConfigOption } from '../events/acp-content.ts';
import type { EnginePromptInput, EngineSessionConfig } from '../events/engine-session.ts';
import { fieldsOf, readEach, textOf, withoutUndefined } from '../events/wire-values.ts';
import { JsonRpcError } from '../failures/acp-errors.ts';
import type { EngineDiagnosticSink } from '../processes/engine-diagnostics.ts';
import type { AcpProcess } from './acp-process.ts';
import type { AcpEngineProfile } from './engine-profiles.ts';

export interface OpenedAcpSession {
  sessionId: string;
  /** The engine's response to the request that opened the session. */
  answer: unknown;
  resumed: boolean;
  /** Identifies the MCP servers that the session was opened with. */
  serversDigest?: string;
}

interface InitializationPlan<Value> {
  create: () => Promise<Value>;
  fallback?: { reason: string; create: () => Promise<Value> };
  shouldFallback?: (error: unknown) => boolean;
  onDiagnostic?: EngineDiagnosticSink;
}

async function initializeEngineSessionWithFallback<Value>(
  plan: InitializationPlan<Value>,
): Promise<{ value: Value; fallbackApplied?: string }> {
  const { create, fallback, shouldFallback, onDiagnostic } = plan;
  try {
    return { value: await create() };
  } catch (error) {
    if (!fallback || shouldFallback?.(error) === false) throw error;
    const { reason } = fallback;
    const detail = { level: 'warn', reason, primaryFailure: errorMessage(error) } as const;
    onDiagnostic?.('Engine session initialization failed; trying fallback', detail);
    try {
      return { value: await fallback.create(), fallbackApplied: reason };
    } catch (fallbackError) {
      const both = { ...detail, fallbackFailure: errorMessage(fallbackError) };
      onDiagnostic?.('Engine session initialization fallback failed', both);
      throw fallbackError;
    }
  }
}

export function buildSessionParams(
  { agent }: AcpProcess,
  { workingDir, additionalDirectories = [], mcpServers = {} }: EngineSessionConfig,
  profile: AcpEngineProfile,
): NewSessionRequest {
  const servers = profile.configuresMcpServers ? [] : Object.entries(mcpServers);
  return {
    cwd: workingDir,
    mcpServers: servers.map(([name, { url, headers = {} }]) => ({
      type: 'http',
      name,
      url,
      headers: Object.entries(headers).map(([header, value]) => ({ name: header, value })),
    })),
    ...(agent.capabilities.additionalDirectories && {
      additionalDirectories: [...additionalDirectories],
    }),
  };
}

export function readNewSession(answer: unknown): OpenedAcpSession {
  const sessionId = textOf(fieldsOf(answer).sessionId);
  if (!sessionId) throw new Error('The engine opened a session without an id');
  return { sessionId, answer, resumed: false };
}

/** Reopens the session that the configuration names. Opens a new one if there is none or the engine refuses. */
export async function openAcpSession(
  acp: AcpProcess,
  config: EngineSessionConfig,
  profile: AcpEngineProfile,
  onDiagnostic: EngineDiagnosticSink,
): Promise<OpenedAcpSession> {
  const params = buildSessionParams(acp, config, profile);
  const { restoreMethod, setTitle } = acp.agent.capabilities;
  const create = async (): Promise<OpenedAcpSession> => {
    const opened = readNewSession(await acp.request('session/new', params));
    // An engine that keeps titles would otherwise spend a model request on one.
    const naming = { sessionId: opened.sessionId, title: 'NuvikWork' };
    if (setTitle) await acp.request('session/set_title', naming).catch(() => {});
    return opened;
  };
  const sessionId = config.resumeSessionId;
  if (!sessionId || !restoreMethod) return create();
  const { value } = await initializeEngineSessionWithFallback({
    async create() {
      const answer = await acp.request(restoreMethod, { ...params, sessionId });
      // A stored session remembers the model that it used last.
      const model = profile.modelOption?.(config);
      const options = readEach(fieldsOf(answer).configOptions, normalizeConfigOption);
      if (
        model &&
        options.some(({ id, currentValue }) => id === 'model' && currentValue !== model)
      ) {
        await acp.request('session/set_config_option', {
          sessionId,
          configId: 'model',
          value: model,
        });
      }
      return { sessionId, answer, resumed: true };
    },
    fallback: { reason: 'session-restore-failed', create },
    shouldFallback: (error) => error instanceof JsonRpcError,
    onDiagnostic,
  });
  return value;
}

export function buildAcpPromptContent(input: EnginePromptInput): ContentBlock[] {
  const { text, resourceLinks = [], images = [], audios = [] } = input;
  const blocks: ContentBlock[] = [
    ...resourceLinks.map(({ uri, name, mimeType }) => ({
      type: 'resource_link' as const,
      uri,
      name,
      mimeType,
    })),
    ...images.map(({ data, mimeType, uri }) => ({ type: 'image' as const, data, mimeType, uri })),
    ...audios.map(({ data, mimeType }) => ({ type: 'audio' as const, data, mimeType })),
  ];
  if (text.trim()) blocks.push({ type: 'text', text });
  return blocks.map(withoutUndefined);
}
