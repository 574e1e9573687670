import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { RuntimeEventEnvelope } from './envelope.ts';

/** Shows an engine's plan as a to-do list, or as text if it has no entries. */
export function projectPlan(
  events: SessionEvent[],
  { event, eventId }: RuntimeEventEnvelope,
): SessionEvent[] {
  if (event.type !== 'PlanUpdated') return events;
  const { plan } = event;
  if (plan.type !== 'entries') {
    const text = plan.type === 'markdown' ? plan.content : plan.uri;
    const part = { type: 'text', id: `plan:${plan.planId}`, text } as const;
    return [...events, { type: 'message-part-updated', part }];
  }
  const todos = plan.entries.map(({ content, priority, status }) => ({
    content,
    priority,
    status: status === 'in-progress' ? 'in_progress' : status,
  }));
  const call = { toolCallId: `plan:${eventId}`, toolName: 'TodoWrite', parentToolUseId: null };
  return [
    ...events,
    { type: 'tool-input-start', ...call },
    { type: 'tool-input-available', ...call, input: { todos } },
    { type: 'tool-output-available', toolCallId: call.toolCallId, output: '' },
  ];
}
