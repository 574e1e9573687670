import type { EngineEvent, EngineEventScope } from '#main/lib/agent-engines/events/engine-event.ts';
import type { ChildRunPart } from '#shared/messages/assistant-parts.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { applyChanges } from './records.ts';

type ChildRunEvent = EngineEvent<'ChildRunStarted' | 'ChildRunUpdated' | 'ChildRunCompleted'>;
type ChildRun = ChildRunPart['childRun'];

const maxResultLength = 8000;

export function isChildRunEvent(event: EngineEvent): event is ChildRunEvent {
  return 'childRunId' in event;
}

/** Keeps the record of each sub-agent of a turn. Events that follow a completion are ignored. */
export class ChildRunProjection {
  readonly #open = new Map<string, ChildRun>();
  readonly #completed = new Set<string>();

  project(event: ChildRunEvent, scope: EngineEventScope): SessionEvent[] {
    const { childRunId: id, metadata } = event;
    if (this.#completed.has(id)) return [];
    const earlier = this.#open.get(id) ?? { id, name: 'Sub-agent', status: 'running' };
    const childRun = applyChanges(earlier, {
      ...changesOf(event, scope),
      metadata: metadata && { ...earlier.metadata, ...metadata },
    });
    if (event.type === 'ChildRunCompleted') {
      this.#completed.add(id);
      this.#open.delete(id);
    } else this.#open.set(id, childRun);
    return [{ type: 'child-run-updated', childRun }];
  }

  /** Ends the runs that are still open when their turn ends. */
  finish(status: 'completed' | 'failed' | 'cancelled'): SessionEvent[] {
    const open = [...this.#open.values()];
    this.#open.clear();
    return open.map((run) => ({ type: 'child-run-updated', childRun: { ...run, status } }));
  }
}

function changesOf(event: ChildRunEvent, scope: EngineEventScope) {
  if (event.type === 'ChildRunCompleted') {
    return {
      status: event.status,
      resultText: event.resultText?.slice(0, maxResultLength),
      errorText: event.errorText?.slice(0, maxResultLength),
    };
  }
  const { name, subagentType, prompt, description } = event;
  const texts = { name, subagentType, prompt, description };
  if (event.type === 'ChildRunUpdated') return { ...texts, status: event.status };
  const { launcherKind, parentToolCallId } = event;
  const isNested = scope.kind === 'child-run' && scope.childRunId !== event.childRunId;
  const parentChildRunId = isNested ? scope.childRunId : undefined;
  return { ...texts, status: 'running', launcherKind, parentToolCallId, parentChildRunId };
}
