import type { CloudSessionSnapshot } from '#main/lib/cloud-tasks/provider/cloud-session-provider.ts';
import type {
  CloudTurn,
  CloudViewMessage,
  OpenInteraction,
} from '#main/lib/cloud-tasks/records/project-records.ts';
import type { TurnViewPart } from '#shared/cloud-tasks/turn-view-parts.ts';

export const testScope = { runtimeId: 'test', generation: 1 };
export const testTaskId = 'task';

export interface TestTurn extends CloudTurn {
  id: string;
  question: string;
  answer?: readonly TurnViewPart[];
}

/** Returns a snapshot as it arrives in the window: with new objects. */
export function testSnapshot(
  turns: readonly TestTurn[],
  activeInteractions: OpenInteraction[] = [],
): CloudSessionSnapshot {
  const messages = turns.flatMap(({ id: turnId, question, answer }): CloudViewMessage[] => {
    const createdAt = Date.UTC(2026, 4, 20, 12);
    const text = { type: 'text' as const, partId: `${turnId}-text`, text: question };
    const asked = { messageId: `${turnId}-q`, role: 'user' as const, turnId, createdAt };
    const answered = { messageId: `${turnId}-a`, role: 'assistant' as const, turnId, createdAt };
    return [{ ...asked, parts: [text] }, ...(answer ? [{ ...answered, parts: [...answer] }] : [])];
  });
  const states = new Map(
    turns.map(({ id, question: _question, answer: _answer, ...turn }) => [id, turn]),
  );
  return structuredClone({
    state: 'ready',
    view: {
      stateRevision: 1,
      facts: {
        scope: testScope,
        taskId: testTaskId,
        identityReady: true,
        connection: 'connected',
        sessionState: 'open',
        turnState: turns.at(-1)?.state ?? 'idle',
        activeInteractions,
      },
      projection: { messages, turns: states },
      sendAvailability: { canSend: true },
    },
    waiting: [],
  });
}
