import type { EngineFailure } from '#shared/messages/engine-failure.ts';
import type {
  EngineCommand,
  EngineContentBlock,
  EngineMetadata,
  EnginePlan,
  EngineTextBlock,
  EngineToolCallContent,
  EngineToolLocation,
} from './engine-content.ts';

/** Identifies the sub-agent that an event belongs to. */
export interface ChildRunScope {
  kind: 'child-run';
  childRunId: string;
  parentToolCallId: string;
  parentChildRunId?: string;
  childHarnessSessionId?: string;
  agentName?: string;
  depth: number;
}

export type EngineEventScope = { kind: 'root' } | ChildRunScope;

export const ROOT_ENGINE_EVENT_SCOPE: EngineEventScope = Object.freeze({ kind: 'root' });

export type EngineToolStatus = 'pending' | 'in-progress' | 'completed' | 'failed' | 'cancelled';

/** Describes a sub-agent that a tool call starts. */
export interface ChildRunDescriptor {
  childRunId: string;
  name: string;
  launcherKind: string;
  subagentType?: string;
  prompt?: string;
  description?: string;
  metadata?: EngineMetadata;
}

interface StreamDelta {
  messageId: string;
  delta: string;
  content?: EngineTextBlock;
  metadata?: EngineMetadata;
}

interface EngineEventFields {
  TextStart: { messageId: string };
  TextDelta: StreamDelta;
  TextDone: { messageId: string; fullText: string | null };
  ThinkingStart: { messageId: string };
  ThinkingDelta: StreamDelta;
  ThinkingDone: { messageId: string };
  ContentAvailable: {
    messageId: string;
    role: 'assistant' | 'thought';
    content: EngineContentBlock;
    metadata?: EngineMetadata;
  };
  ToolCallStart: {
    toolCallId: string;
    /** The engine's own name for the tool. */
    toolName: string;
    input: unknown;
    title?: string;
    kind?: string;
    status?: EngineToolStatus;
    locations?: EngineToolLocation[];
    rawOutput?: unknown;
    content?: EngineToolCallContent[];
    metadata?: EngineMetadata;
  };
  /** Carries only the fields that changed. Null clears a field. */
  ToolCallUpdated: {
    toolCallId: string;
    toolName?: string;
    input?: unknown;
    title?: string | null;
    kind?: string | null;
    status?: EngineToolStatus | null;
    locations?: EngineToolLocation[] | null;
    rawOutput?: unknown;
    content?: EngineToolCallContent[];
    metadata?: EngineMetadata;
  };
  ToolCallResult: {
    toolCallId: string;
    content: EngineContentBlock[];
    rawOutput?: unknown;
    isError: boolean;
  };
  ToolCallCancelled: { toolCallId: string };
  ChildRunStarted: ChildRunDescriptor & { parentToolCallId?: string };
  ChildRunUpdated: {
    childRunId: string;
    name?: string;
    status?: string;
    subagentType?: string | null;
    prompt?: string | null;
    description?: string | null;
    metadata?: EngineMetadata;
  };
  ChildRunCompleted: {
    childRunId: string;
    status: 'completed' | 'failed' | 'cancelled';
    resultText?: string;
    errorText?: string;
    metadata?: EngineMetadata;
  };
  PlanUpdated: { plan: EnginePlan; metadata?: EngineMetadata };
  AvailableCommandsUpdated: { commands: EngineCommand[]; metadata?: EngineMetadata };
  UsageUpdate: {
    used?: number;
    size?: number;
    costAmount?: number;
    costCurrency?: string;
    metadata?: EngineMetadata;
  };
  ContextUsage: { tokensUsed?: number; contextWindow?: number };
  CompactionUpdated: {
    compactionId: string;
    status: string;
    summary?: EngineContentBlock[] | null;
    error?: unknown;
    metadata?: EngineMetadata | null;
  };
  RunStatusUpdated: { status: 'running' | 'idle' };
  RunFinished: { runId: string; stopReason: string };
  RunError: { runId: string; failure: EngineFailure; message: string; code: string | null };
  /** Carries what could not be mapped, for diagnostics. */
  Custom: { name: string; data: unknown };
}

export type EngineEventType = keyof EngineEventFields;

/** One step of a turn, in the form that all engines share. `EngineEvent<'TextDelta'>` selects one type. */
export type EngineEvent<Type extends EngineEventType = EngineEventType> = {
  [Each in Type]: { type: Each; timestamp: number } & EngineEventFields[Each];
}[Type];

export interface ScopedEngineEvent {
  event: EngineEvent;
  scope: EngineEventScope;
}

/** Returns an event that is stamped with the current time. */
export function engineEvent<Type extends EngineEventType>(
  type: Type,
  fields: EngineEventFields[Type],
): EngineEvent<Type> {
  return { type, timestamp: Date.now(), ...fields };
}

export type EngineToolEvent = EngineEvent<
  'ToolCallStart' | 'ToolCallUpdated' | 'ToolCallResult' | 'ToolCallCancelled'
>;

export function isToolEvent(event: EngineEvent): event is EngineToolEvent {
  return event.type.startsWith('ToolCall');
}

/** Returns false for events that end a run or serve only diagnostics, which the turn handles itself. */
export function shouldProjectRuntimeEventDirectly({ type }: EngineEvent): boolean {
  return type !== 'RunFinished' && type !== 'RunError' && type !== 'Custom';
}
