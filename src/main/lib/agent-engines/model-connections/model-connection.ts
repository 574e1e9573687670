import type { IncomingHttpHeaders } from 'node:http';
import { CodedError } from '#shared/errors.ts';
import type { ModelApiProtocol, ModelLimits } from '#shared/models/session-route.ts';

export const MANAGED_MAAS_MODEL_CONNECTION_STRATEGY_ID = 'managed-maas';
export const LOCAL_INFERENCE_MODEL_CONNECTION_STRATEGY_ID = 'local-inference';
export const GEMINI_GENERATE_CONTENT_PROTOCOL = 'gemini-generate-content';

const engineProtocols = {
  openai: 'openai-chat',
  openai_responses: 'openai-responses',
  anthropic: 'anthropic-messages',
  [GEMINI_GENERATE_CONTENT_PROTOCOL]: GEMINI_GENERATE_CONTENT_PROTOCOL,
} as const satisfies Record<ModelApiProtocol, string>;

/** A model API under the name that engines know it by. */
export type EngineModelProtocol = (typeof engineProtocols)[ModelApiProtocol];

export function toEngineModelProtocol(protocol: ModelApiProtocol): EngineModelProtocol {
  return engineProtocols[protocol];
}

/** A model request as an engine sent it, with its body parsed. */
export interface ModelRequestFacts {
  headers: IncomingHttpHeaders;
  body: unknown;
}

/** Says that an engine session has nearly filled its model's input. */
export interface ModelContextPressure {
  contextKey: string;
  estimatedInputTokens: number;
  maxInputTokens: number;
}

export interface ModelConnectionRequest {
  runtimeScopeId: string;
  /** The session that usage is billed to. */
  sessionId?: string;
  providerStrategyId?: string;
  modelProtocol: EngineModelProtocol;
  /** The key of an own-key model. Requests then go to its server instead of the gateway. */
  ownKeyModelKey?: string;
  /** Gives every connection of this scope and session the same key, because a resident process keeps its first. */
  keepsLocalKey?: boolean;
  modelId?: string;
  modelLimits?: ModelLimits;
  /** Returns the key of the engine session that a request continues, or undefined for a side request. */
  getModelRequestContext?: (request: ModelRequestFacts) => string | undefined;
  onModelContextPressure?: (pressure: ModelContextPressure) => void;
}

/** An error response of the model's server. */
export interface UpstreamFailure {
  status: number;
  /** The start of the response body. */
  body: string;
}

/** Tells an engine where to send its model requests. */
export interface ModelConnection {
  readonly strategyId: string;
  readonly protocol: EngineModelProtocol;
  readonly baseUrl: string;
  readonly invocationTarget: string;
  /** Works only on this machine, and only until the connection is released. */
  readonly apiKey: string;
  readonly generation: string;
  isCurrent(): boolean;
  release(): void;
  /** Returns and forgets the failure of the latest request, if it failed. Engines do not report the status. */
  takeLastFailure(): UpstreamFailure | undefined;
  getAnswerNotes(): AnswerNotes;
}

/** What engines do not tell about the model's answers. */
export interface AnswerNotes {
  /** The latest answer reached the output limit, which engines take for a normal end. */
  isCut: boolean;
  /** Counts the answers to requests without tools, with which engines summarise a long conversation. */
  summaries: number;
}

export interface ModelConnectionStrategy {
  readonly id: string;
  open(request: ModelConnectionRequest): Promise<ModelConnection>;
  close(): Promise<void>;
}

export interface RuntimeModelConnectionService {
  open(request: ModelConnectionRequest): Promise<ModelConnection>;
  cancelPendingOpen(error: Error): void;
  close(): Promise<void>;
}

export class RuntimeModelConnectionUnavailableError extends CodedError {
  constructor(message: string, options: { cause?: unknown } = {}) {
    super('MODEL_CONNECTION_UNAVAILABLE', { ...options, message });
  }
}
