import type { EngineMetadata, EngineToolLocation } from './engine-content.ts';

export interface EnginePermissionOption {
  optionId: string;
  name: string;
  kind: 'allow-once' | 'allow-always' | 'reject-once' | 'reject-always';
}

export interface EnginePermissionRequest {
  kind: 'permission';
  interactionId: string;
  sessionId?: string;
  toolCallId: string;
  /** The engine's own name for the tool, as in `ToolCallStart`. */
  toolName: string;
  toolInput: unknown;
  title?: string;
  toolKind?: string;
  affectedResources: EngineToolLocation[];
  options: EnginePermissionOption[];
  metadata?: EngineMetadata;
}

export interface EngineQuestionOption {
  label: string;
  description: string;
  value?: string;
}

export interface EngineInteractionQuestion {
  questionId: string;
  responseKey: string;
  question: string;
  header: string;
  options: EngineQuestionOption[];
  multiSelect: boolean;
}

export interface EngineQuestionRequest {
  kind: 'question';
  interactionId: string;
  toolName: 'AskUserQuestion';
  questions: EngineInteractionQuestion[];
  toolInput: { questions: unknown };
}

export interface ElicitationField {
  name: string;
  type: 'string' | 'number' | 'integer' | 'boolean' | 'array';
  title?: string;
  description?: string;
  required: boolean;
  options: EngineQuestionOption[];
  defaultValue?: unknown;
  minimum?: number;
  maximum?: number;
  minLength?: number;
  maxLength?: number;
  pattern?: string;
  minItems?: number;
  maxItems?: number;
}

interface Elicitation {
  interactionId: string;
  message: string;
  sessionId?: string;
  toolCallId?: string;
  metadata?: EngineMetadata;
}

/** Something that an engine asks the host to decide while a turn runs. */
export type EngineInteractionRequest =
  | EnginePermissionRequest
  | EngineQuestionRequest
  | (Elicitation & { kind: 'elicitation-form'; fields: ElicitationField[] })
  | (Elicitation & {
      kind: 'elicitation-url';
      elicitationId: string;
      url: string;
      requestId?: string;
    });

export interface EngineInteractionDenial {
  kind: 'user-rejected' | 'policy-blocked' | 'interaction-unresolved';
  message: string;
  reasonCode?: string;
  interrupt?: boolean;
}

/** `responseMetadata` reaches the engine as the `_meta` of the response. */
export type EngineInteractionResponse = { responseMetadata?: EngineMetadata } & (
  | { action: 'approve' | 'approve-always'; updatedInput?: Record<string, unknown> }
  | { action: 'reject' | 'reject-always'; denial: EngineInteractionDenial }
  | { action: 'cancel'; denial?: EngineInteractionDenial }
  | {
      action: 'answer';
      /** The keys are question ids. */
      answers: Record<string, string | string[] | undefined>;
      updatedInput?: Record<string, unknown>;
    }
  | { action: 'submit'; values: Record<string, unknown> }
  | { action: 'accept' | 'decline' | 'authenticate' }
);

/** Decides a request. The signal fires when the turn ends before there is an answer. */
export type EngineInteractionHandler = (
  request: EngineInteractionRequest,
  context: { signal: AbortSignal },
) => Promise<EngineInteractionResponse>;
