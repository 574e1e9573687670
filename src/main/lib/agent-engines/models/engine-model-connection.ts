import { isRecord } from '#shared/json.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import { isKimiModelName } from './model-choices.ts';
import {
  type EngineModelProtocol,
  GEMINI_GENERATE_CONTENT_PROTOCOL,
  MANAGED_MAAS_MODEL_CONNECTION_STRATEGY_ID,
  type ModelConnection,
  type ModelRequestFacts,
} from '../model-connections/model-connection.ts';

export interface EngineRouteInput {
  engine: ModelExecutionHarness;
  model: string;
  modelProtocol: EngineModelProtocol;
  /** With any other value than "fixed", OpenCode's protocol follows from the model's name. */
  modelProtocolResolution: 'fixed' | 'model';
}

interface ProviderKind {
  providerName: string;
  /** The package that OpenCode loads for the provider, unless it knows the provider by name. */
  providerNpm?: string;
}

/** What an engine's configuration needs in order to reach its model. */
export interface EngineModelConnection extends ProviderKind {
  baseUrl: string;
  apiKey: string;
  /** Lets the engine fetch a fresh key instead of keeping `apiKey`. */
  auth?: { command: string; tokenUrl: string; tokenAuth: string };
  preserveReasoningItemIds: boolean;
}

const compatiblePackage = '@ai-sdk/openai-compatible';

/** Throws if the engine does not speak the route's protocol. */
export function resolveEngineModelProtocol(route: EngineRouteInput): EngineModelProtocol {
  const { engine, model, modelProtocol, modelProtocolResolution } = route;
  if (modelProtocol === GEMINI_GENERATE_CONTENT_PROTOCOL && engine !== 'opencode') {
    throw new Error(`Engine "${engine}" does not support Gemini GenerateContent protocol`);
  }
  if (engine === 'vudivadaz' && modelProtocol === 'openai-responses') {
    throw new Error('Nuvik Code does not support OpenAI Responses protocol');
  }
  const followsModel = engine === 'opencode' && modelProtocolResolution !== 'fixed';
  return followsModel ? guessFromModelName(model).protocol : modelProtocol;
}

export function resolveEngineProviderKind(route: EngineRouteInput): ProviderKind {
  const { kind } = guessFromModelName(route.model);
  if (route.engine !== 'opencode' || route.modelProtocolResolution !== 'fixed') return kind;
  switch (route.modelProtocol) {
    case GEMINI_GENERATE_CONTENT_PROTOCOL:
      return { providerName: 'google', providerNpm: '@ai-sdk/google' };
    case 'anthropic-messages':
      return { providerName: 'anthropic' };
    case 'openai-responses':
      return { providerName: 'openai' };
    case 'openai-chat':
      if (kind.providerNpm) return kind;
      return { providerName: 'openai-compatible', providerNpm: compatiblePackage };
  }
}

function guessFromModelName(model: string): { kind: ProviderKind; protocol: EngineModelProtocol } {
  if (/^claude\b/i.test(model)) {
    return { kind: { providerName: 'anthropic' }, protocol: 'anthropic-messages' };
  }
  if (/^(?:gpt|o\d)\b/i.test(model)) {
    return { kind: { providerName: 'openai' }, protocol: 'openai-responses' };
  }
  const providerName = isKimiModelName(model, true) ? 'moonshotai' : 'openai-compatible';
  return { kind: { providerName, providerNpm: compatiblePackage }, protocol: 'openai-chat' };
}

export function buildHostModelConnection(
  route: EngineRouteInput,
  { strategyId, baseUrl, apiKey }: Pick<ModelConnection, 'strategyId' | 'baseUrl' | 'apiKey'>,
): EngineModelConnection {
  const isManaged = strategyId === MANAGED_MAAS_MODEL_CONNECTION_STRATEGY_ID;
  if (!isManaged) assertWorksWithoutProxy(route);
  return {
    baseUrl,
    apiKey,
    ...resolveEngineProviderKind(route),
    preserveReasoningItemIds: isManaged,
  };
}

export function assertWorksWithoutProxy({ modelProtocol }: EngineRouteInput): void {
  if (modelProtocol !== GEMINI_GENERATE_CONTENT_PROTOCOL) return;
  throw new Error('Gemini GenerateContent requires the managed MaaS model proxy');
}

/** Returns the key of OpenCode's main session if the request continues it. Sub-agents and titles have none. */
export function resolvePrimaryModelRequestContext(
  engine: string,
  session: { runtimeEpochId?: string; engineSessionId?: string } | undefined,
  { headers, body }: ModelRequestFacts,
): string | undefined {
  if (engine !== 'opencode' || !session?.engineSessionId) return undefined;
  const isPrimary =
    headers['x-session-id'] === session.engineSessionId &&
    headers['x-parent-session-id'] === undefined;
  const hasTools = isRecord(body) && Array.isArray(body.tools) && body.tools.length > 0;
  if (!isPrimary || !hasTools) return undefined;
  return JSON.stringify([engine, session.runtimeEpochId, session.engineSessionId]);
}
