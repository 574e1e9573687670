import { type EngineEvent, isToolEvent } from '#main/lib/agent-engines/events/engine-event.ts';
import type { EngineId } from '#main/lib/agent-engines/events/engine-session.ts';
import { type CompactionStatus, compactionStatusSchema } from '#shared/messages/assistant-parts.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import {
  projectChildToolArtifacts,
  projectRemoteArtifactLink,
  toChatSessionArtifactFromContent,
} from './artifacts.ts';
import { ChildRunProjection, isChildRunEvent } from './child-runs.ts';
import type { RuntimeEventEnvelope, RuntimeScope } from './envelope.ts';
import { projectPlan } from './plan-projection.ts';
import { toUiCompactionContent } from './records.ts';
import { ToolProjection } from './tool-projection.ts';

interface Options {
  engine: EngineId;
  hostMcpServerNames?: readonly string[];
  onCompaction?: (report: { id: string; status: CompactionStatus }) => void;
  /** Rewrites the tool events of an engine that asks questions through a tool of its own. */
  projectQuestions?: (
    events: SessionEvent[],
    session: Pick<RuntimeScope, 'runtimeEpochId' | 'harnessSessionId'>,
  ) => SessionEvent[];
}

/** Converts the engine events of one turn directly to session events. */
export class RuntimeEventToChatSessionProjector {
  readonly #options: Options;
  readonly #tools: ToolProjection;
  readonly #childRuns = new ChildRunProjection();
  /** A message may be interrupted and continued, so each run of text gets an id of its own. */
  readonly #texts = new Map<string, string>();
  readonly #thoughts = new Map<string, { toolCallId: string; text: string }>();

  constructor(options: Options) {
    this.#options = options;
    this.#tools = new ToolProjection(options.engine, options.hostMcpServerNames ?? []);
  }

  project(envelope: RuntimeEventEnvelope): SessionEvent[] {
    const { event, scope } = envelope;
    const { onCompaction, projectQuestions } = this.#options;
    if (event.type === 'CompactionUpdated') {
      const childRunId = scope.kind === 'child-run' ? scope.childRunId : null;
      const id = [envelope.runtimeEpochId, scope.kind, childRunId, event.compactionId];
      onCompaction?.({ id: JSON.stringify(id), status: statusOf(event) });
    }
    const isInsideChild = scope.kind === 'child-run' && !isChildRunEvent(event);
    const events = isInsideChild
      ? projectChildActivity(envelope)
      : projectPlan(this.#projectRoot(envelope), envelope);
    return projectQuestions?.(events, envelope) ?? events;
  }

  /** Closes the text and thinking that are still open. */
  closeStreams(): SessionEvent[] {
    return [
      ...[...this.#thoughts.keys()].flatMap((id) => this.#finishThinking(id)),
      ...[...this.#texts.keys()].flatMap((id) => this.#finishText(id)),
    ];
  }

  finish(status: 'completed' | 'failed' | 'cancelled'): SessionEvent[] {
    return [...this.closeStreams(), ...this.#childRuns.finish(status)];
  }

  #projectRoot(envelope: RuntimeEventEnvelope): SessionEvent[] {
    const { event, scope, eventId } = envelope;
    if (isToolEvent(event)) return this.#tools.project(event);
    if (isChildRunEvent(event)) {
      const launcher = event.type === 'ChildRunStarted' && event.parentToolCallId;
      if (launcher) this.#tools.suppress(launcher);
      return this.#childRuns.project(event, scope);
    }
    if (event.type === 'TextDelta') return this.#addText(event, eventId);
    if (event.type === 'TextDone') return this.#finishText(event.messageId);
    if (event.type === 'ThinkingDelta') return this.#addThinking(event, eventId);
    if (event.type === 'ThinkingDone') return this.#finishThinking(event.messageId);
    if (event.type === 'ContentAvailable') return projectContent(event, envelope);
    return event.type === 'CompactionUpdated' ? [projectCompaction(event)] : [];
  }

  #addText({ messageId, delta }: EngineEvent<'TextDelta'>, newId: string): SessionEvent[] {
    const id = this.#texts.get(messageId) ?? newId;
    this.#texts.set(messageId, id);
    const text: SessionEvent = { type: 'text-delta', id, delta };
    return id === newId ? [{ type: 'text-start', id }, text] : [text];
  }

  #finishText(messageId: string): SessionEvent[] {
    const id = this.#texts.get(messageId);
    this.#texts.delete(messageId);
    return id === undefined ? [] : [{ type: 'text-end', id }];
  }

  #addThinking({ messageId, delta }: EngineEvent<'ThinkingDelta'>, newId: string): SessionEvent[] {
    const open = this.#thoughts.get(messageId);
    if (open) {
      open.text += delta;
      return [{ type: 'reasoning-delta', toolCallId: open.toolCallId, delta }];
    }
    this.#thoughts.set(messageId, { toolCallId: newId, text: delta });
    return [{ type: 'reasoning', toolCallId: newId, text: delta, parentToolUseId: null }];
  }

  #finishThinking(messageId: string): SessionEvent[] {
    const open = this.#thoughts.get(messageId);
    if (!open) return [];
    this.#thoughts.delete(messageId);
    const { toolCallId, text } = open;
    const call = { toolCallId, toolName: 'Thinking', parentToolUseId: null };
    return [
      { type: 'tool-input-available', ...call, input: { text } },
      { type: 'tool-output-available', toolCallId, output: { completed: true } },
    ];
  }
}

/** Of a sub-agent's work, the conversation shows only the files and links that it produces. */
function projectChildActivity(envelope: RuntimeEventEnvelope): SessionEvent[] {
  const { event } = envelope;
  const isResult = event.type === 'ToolCallResult' && !event.isError;
  return isResult ? projectChildToolArtifacts(event, envelope) : [];
}

function projectContent(
  { role, content, messageId }: EngineEvent<'ContentAvailable'>,
  envelope: RuntimeEventEnvelope,
): SessionEvent[] {
  const source = { sourceMessageId: messageId };
  const artifact = toChatSessionArtifactFromContent(content, envelope.eventId, source);
  if (role !== 'assistant' || !artifact) return [];
  return [
    { type: 'artifact-available', artifact },
    ...projectRemoteArtifactLink(artifact, envelope),
  ];
}

function projectCompaction(event: EngineEvent<'CompactionUpdated'>): SessionEvent {
  const { compactionId, summary, error, metadata } = event;
  return {
    type: 'context-compaction-updated',
    compactionId,
    status: statusOf(event),
    summary: summary && summary.map(toUiCompactionContent).filter((block) => block !== undefined),
    errorText: typeof error === 'string' ? error : undefined,
    metadata,
  };
}

function statusOf({ status, error }: EngineEvent<'CompactionUpdated'>): CompactionStatus {
  const known = compactionStatusSchema.safeParse(status.replace('_', '-')).data ?? 'unknown';
  return known === 'completed' && error ? 'failed' : known;
}
