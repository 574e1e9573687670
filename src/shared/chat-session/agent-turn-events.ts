import type { Annotation } from '../messages/annotations/records.ts';
import type { ForkCheckpoint } from '../chats/fork-checkpoint.ts';
import type { TextContentBlock } from '../messages/inline-parts.ts';
import type { ToolDisplay } from '../mcp/tool-display.ts';

export interface TurnToolCall {
  id: string;
  name: string;
  input?: unknown;
  /** How to show the call. An engine's own tools have none. */
  display?: ToolDisplay;
  state: 'input-streaming' | 'input-available';
  /** The call that started the sub-agent making this call. Null for the main agent. */
  parentToolUseId: string | null;
}

export interface PlanEntry {
  content: string;
  priority: 'high' | 'medium' | 'low';
  status: 'pending' | 'in_progress' | 'completed';
}

export interface A2uiOutboundSummary {
  toolCallId: string;
  schemaVersion: number;
  protocolVersion: string;
  resourceDigest: string;
  presentationMessageCount: number;
}

export interface UserFileReference {
  filePath?: string;
  resourcePath?: string;
  sourceUri?: string;
  filename?: string;
  mediaType?: string;
  mention?: string;
  localFileReference?: string;
}

export type AnnotationLocation =
  | {
      type: 'nuvikwork/local-image-point';
      coordinateSpace: 'normalized-image';
      x: number;
      y: number;
    }
  | {
      type: 'nuvikwork/local-file-text-selection';
      offsetUnit: 'utf16-code-unit';
      textBasis: 'preview-selectable-text';
      start: number;
      capturedText: string;
    };

/** An annotation of a user message, reduced to what a consumer outside the windows can show. */
export interface TurnAnnotation {
  /** The annotation in its stored format, for consumers that pass it on. */
  data: Annotation;
  annotationId: string;
  source: {
    type?: string;
    ref?: string;
    description?: string;
    title?: string;
    displaySource?: { id: string; type: string };
    resourcePath?: string;
  };
  quote?: string;
  comment?: string;
  location?: AnnotationLocation;
  evidence?: {
    id: string;
    ref: string;
    role: string;
    description?: string;
    resourcePath?: string;
  }[];
}

export interface TurnUserMessage {
  text: string;
  createdAt: string;
  fileReferences: UserFileReference[];
  annotations: TurnAnnotation[];
}

export interface TurnError {
  message: string;
  /** Describes a failure of the model service. */
  descriptor?: Record<string, unknown>;
}

type InTurn<Event> = Event & { turnId: string };

/** Every turn ends with exactly one of these events. */
export type TerminalAgentTurnEvent = InTurn<
  | {
      type: 'turn.completed';
      finalText: string;
      forkCheckpoint?: ForkCheckpoint;
      finalTextId?: string;
      durationMs?: number;
      /** Present if the turn ended in the middle of a text segment or a tool call. */
      resultViewComplete?: false;
    }
  | { type: 'turn.failed'; error: TurnError }
  | { type: 'turn.cancelled' }
>;

/** One step of a turn, as chat platforms, phones and schedules see it. */
export type AgentTurnEvent =
  | TerminalAgentTurnEvent
  | InTurn<
      | { type: 'turn.started' }
      | { type: 'user.message'; messageId: string; message: TurnUserMessage }
      | {
          type: 'assistant.delta';
          segmentId: string;
          text: string;
          contentBlock?: TextContentBlock;
        }
      | { type: 'assistant.segment-finalized'; segmentId: string; segment: { text: string } }
      | { type: 'tool.started' | 'tool.updated'; call: TurnToolCall }
      | { type: 'tool.completed'; callId: string; result: unknown }
      /** A completed tool call has a form for the user. */
      | { type: 'form.available'; form: A2uiOutboundSummary }
      | { type: 'tool.failed'; callId: string; error: string }
      | { type: 'tool.cancelled'; callId: string }
      | { type: 'plan.updated'; entries: PlanEntry[] }
    >;
