import { CodedError } from '#shared/errors.ts';
import type { UtilityRouteLease } from '../models/utility-routes.ts';
import type { CredentialOwner } from './gateway-credentials.ts';

export interface UtilityTool {
  name: string;
  description: string;
  inputSchema: Record<string, unknown>;
  /** Returns a text, an MCP tool result, or any other value, which the model gets as JSON. */
  execute(input: Record<string, unknown>, context: { toolCallId: string }): unknown;
}

export interface AuxiliaryQuery {
  /** Selects the catalogue's utility route, if it has one for this purpose. */
  purpose: string;
  level: 'standard' | 'lite';
  systemPrompt: string;
  prompt: string;
  maxTokens: number;
  /** Limits all rounds together. */
  timeoutMs: number;
  owner: CredentialOwner;
  /** The conversation that the query is about. If it runs on an own-key model, so does the query. */
  subChatId?: string;
  /** The model of a conversation that runs elsewhere, in place of `subChatId`. */
  selectedModelKey?: string;
  /** Asks for this model instead of the purpose's own. */
  modelKey?: string;
  signal?: AbortSignal;
  /** Own-key models do not get it, because many of them reject it. */
  temperature?: number;
  reasoning?: 'disabled';
  /** The most model requests that the query may make. */
  maxRounds?: number;
  tools?: readonly UtilityTool[];
  /** The caller's own id, for the log. */
  correlationId?: string;
  appModeId?: string;
  /** The turn that the cost is attributed to. */
  billingTurnId?: string;
  credentialAudience?: string;
}

export interface ToolCall {
  id: string;
  name: string;
  input: Record<string, unknown>;
}

export interface ToolResult {
  toolCallId: string;
  text: string;
  isError: boolean;
}

export interface AuxiliaryAnswer {
  assistantText: string;
  /** Every call that was run, in order. */
  toolCalls: (Omit<ToolCall, 'id'> & { resultText: string; isError: boolean })[];
  /** True if the model asked for tools in the last allowed round. They were not run. */
  hasPendingToolCalls: boolean;
  /** True if the answer reached `maxTokens`. */
  truncated: boolean;
  route: UtilityRouteLease;
}

export interface UtilityConversation {
  systemPrompt: string;
  userPrompt: string;
  turns: { assistantText: string; toolCalls: ToolCall[]; toolResults: ToolResult[] }[];
}

export interface UtilityResponse {
  text: string;
  toolCalls: ToolCall[];
  truncated: boolean;
}

/** Asks the model for the next round of the conversation. */
export type AskModel = (conversation: UtilityConversation) => Promise<UtilityResponse>;

export class UtilityModelGatewayError extends CodedError {
  readonly status: number;

  constructor(message: string, status: number, cause?: unknown) {
    super('UTILITY_MODEL_FAILED', { message, details: { kind: 'utility_model', status }, cause });
    this.status = status;
  }
}
