import { randomUUID } from 'node:crypto';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { AgentResponseEvent, PreviewAgentEvent } from '#shared/apps/agents/response-events.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { isTerminalStatus } from '../../response-model.ts';
import { toPreviewEvent } from '../../responses/run-events.ts';
import type { TurnRecorder } from './turn-recorder.ts';
import type { NativeDeskTurnRepository } from './task-turn-store.ts';
import type { TaskTurn } from './turn-rows.ts';

interface TurnReader {
  readonly responseId: string;
  readonly startingAfter: number;
  readonly includePreview?: boolean;
  readonly signal?: AbortSignal;
  /** The identity that owns the conversation, because the reader may ask for the next event from anywhere. */
  readonly scope: LocalIdentityScope;
  readonly assertCurrent: () => void;
  /** Throws once the application may no longer read the turn. */
  readonly requireTurn: () => {
    readonly store: NativeDeskTurnRepository;
    readonly turn: TaskTurn;
  };
}

const maxUnreadPreviews = 1000;

/** Returns the events of a turn after the given one, and then each new one as it happens. */
export async function* readTurnEvents(
  recorder: Pick<TurnRecorder, 'onChanged'>,
  {
    responseId,
    startingAfter,
    includePreview = false,
    signal,
    scope,
    assertCurrent,
    requireTurn,
  }: TurnReader,
): AsyncGenerator<AgentResponseEvent, void> {
  const previews: PreviewAgentEvent[] = [];
  const streamId = randomUUID();
  let offset = 0;
  let hasNewEvents = true;
  let wake = (): void => {};
  const off = recorder.onChanged(({ turnId, preview }) => {
    if (turnId !== responseId || (preview && !includePreview)) return;
    if (preview) previews.push(toPreviewEvent(preview, { streamId, offset: offset++ }, new Date()));
    else hasNewEvents = true;
    if (previews.length > maxUnreadPreviews) previews.shift();
    wake();
  });
  const onAbort = (): void => wake();
  signal?.addEventListener('abort', onAbort);
  let cursor = startingAfter;
  let isEnded = false;
  try {
    while (!signal?.aborted) {
      const changed = new Promise<void>((resolve) => (wake = resolve));
      if (hasNewEvents) {
        hasNewEvents = false;
        const { turn, events } = runWithChatIdentityScope(scope, () => {
          const known = requireTurn();
          return { ...known, events: known.store.replay(known.turn, cursor) };
        });
        isEnded = isTerminalStatus(turn.status);
        for (const event of events) {
          cursor = event.sequenceNumber;
          yield event;
        }
      } else if (previews.length > 0) {
        yield previews.shift()!;
      } else if (isEnded) {
        return;
      } else {
        await changed;
        assertCurrent();
      }
    }
  } finally {
    off();
    signal?.removeEventListener('abort', onAbort);
  }
}
