import { parseEngineInteractionQuestions } from '#main/lib/agent-engines/acp/acp-questions.ts';
import { isRecord } from '#shared/json.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';

/** Gives the calls of an engine's own question tool the input that the host's question tool has. */
export function projectQuestions(events: SessionEvent[]): SessionEvent[] {
  return events.map((event) =>
    event.type === 'tool-input-available' && event.toolName === 'AskUserQuestion'
      ? { ...event, input: toHostInput(event.input, event.toolCallId) }
      : event,
  );
}

function toHostInput(input: unknown, toolCallId: string): unknown {
  if (!isRecord(input)) return input;
  try {
    const questions = parseEngineInteractionQuestions(input.questions, toolCallId).map(
      ({ question, header, options, multiSelect }) => ({ question, header, options, multiSelect }),
    );
    return { ...input, questions };
  } catch {
    // The input is still incomplete, or the engine will report the call as failed.
    return input;
  }
}
