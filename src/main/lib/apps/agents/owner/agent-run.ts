import type {
  AgentConnectorFailure,
  AgentResponseError,
} from '#shared/apps/agents/response-events.ts';
import type { SessionReference } from '#shared/apps/errors.ts';
import type {
  AgentAcceptanceSnapshot,
  AgentInputItem,
  AgentOutputItem,
} from '../response-model.ts';

/** The ordinary conversation in which an agent of an application works. */
export interface AgentExecutionTarget {
  readonly chatId: string;
  readonly subChatId: string;
  readonly cwd: string;
}

/** An application's own agent, as it was accepted for one response. */
export interface RegisteredAgentProfile {
  readonly responseId: string;
  readonly appId: string;
  /** The accepted definition, in its canonical form. */
  readonly spec: Readonly<Record<string, unknown>>;
  readonly skills: readonly unknown[];
  readonly hostSkills: unknown;
}

/** Names something that only its provider can open. */
export interface ResourceHandle {
  readonly providerId: string;
  readonly id: string;
  readonly kind: string;
}

/** Asks for one run. Each response of an agent is a run, and each run is a turn of an ordinary conversation. */
export interface OwnerCommand {
  /** The id of the response. */
  readonly ownerRunId: string;
  readonly session: SessionReference & { readonly agent: AgentAcceptanceSnapshot };
  readonly target: AgentExecutionTarget;
  readonly input: readonly AgentInputItem[];
  readonly resourceHandles: readonly ResourceHandle[];
  readonly executionScope: { readonly appId: string };
  /** Throws once the application may no longer ask for anything. */
  readonly executionLease?: { readonly assertActive: () => void };
  readonly registeredAgent?: RegisteredAgentProfile;
}

interface RunPayloads {
  'run.started': { readonly startedAt: string };
  /** The agent got a message. `input` is everything that the run has been told so far. */
  'run.input_submitted': { readonly messageId: string; readonly input: readonly AgentInputItem[] };
  'run.output_text.done': { readonly itemId?: string; readonly text: string };
  /** The whole output so far. */
  'run.output_item.done': { readonly output: readonly AgentOutputItem[] };
  'run.tool_call.started': { readonly item: AgentOutputItem & { readonly type: 'tool_call' } };
  'run.tool_call.completed': { readonly toolCallId: string; readonly summary?: string };
  'run.tool_call.failed': { readonly toolCallId: string; readonly error: AgentResponseError };
  /** What the agent or the host wants to know, in the form of the event that the application gets. */
  'run.interaction.required': { readonly interaction: Readonly<Record<string, unknown>> };
  'run.interaction.resolved': { readonly interactionId: string };
  'run.cancel_requested': Readonly<Record<string, never>>;
  'run.connector.failed': AgentConnectorFailure;
  'run.completed': { readonly completedAt: string; readonly forkCheckpoint?: unknown };
  /** `byUser` is true if the user has stopped the running turn. */
  'run.cancelled': { readonly completedAt: string; readonly byUser?: boolean };
  'run.incomplete': { readonly completedAt: string; readonly reason: string };
  'run.failed': { readonly completedAt: string; readonly error: AgentResponseError };
}

export type RunEventType = keyof RunPayloads;

/** Something that happened to a run. It waits in the owner's outbox until the response has stored it. */
export type ReliableRunEvent<Type extends RunEventType = RunEventType> = {
  [Key in Type]: {
    readonly delivery: 'reliable';
    readonly ownerRunId: string;
    readonly sourceEventId: string;
    /** 1 for the first event of a run. */
    readonly ownerRevision: number;
    readonly occurredAt: string;
    readonly type: Key;
    readonly payload: RunPayloads[Key];
  };
}[Type];

/** A part of an answer, for those who read along. It may be lost. */
export interface PreviewRunEvent {
  readonly delivery: 'preview';
  readonly ownerRunId: string;
  readonly type: 'output_text.delta' | 'tool_progress.delta' | 'reasoning_summary.delta';
  readonly payload: Readonly<Record<string, unknown>>;
}

export type CancelDisposition = 'accepted' | 'already_accepted' | 'run_terminal' | 'not_found';
export type AnswerDisposition =
  | CancelDisposition
  | 'not_respondable'
  | 'type_mismatch'
  | 'expired'
  | 'conflict';

/** `barrierSourceEventId` names the event that records what was accepted. */
export interface Acknowledgement<Disposition> {
  readonly disposition: Disposition;
  readonly barrierSourceEventId?: string;
}
