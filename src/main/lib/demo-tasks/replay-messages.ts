import { setImmediate } from 'node:timers/promises';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { demoSessions, type ReplayInput } from './demo-sessions.ts';

export interface DemoReplay {
  input: ReplayInput;
  replayMessages: readonly StoredMessage[];
  replayHistory: readonly StoredMessage[];
}

/** Returns what a replay shows. Only a changed conversation is projected again. */
export async function readDemoReplayMessages(
  key: string,
  assertCurrent: () => void,
  cached?: DemoReplay,
): Promise<DemoReplay> {
  const input = demoSessions.readReplayInput(key, assertCurrent);
  const replayHistory = input.snapshot.history;
  if (cached && isSame(withoutInstance(cached.input), withoutInstance(input))) {
    return { input, replayMessages: cached.replayMessages, replayHistory };
  }
  const replayMessages = await projectDemoReplay(replayHistory);
  assertCurrent();
  if (!isSame(input, demoSessions.readReplayInput(key, assertCurrent))) {
    throw new Error('Promotion replay history changed');
  }
  return { input, replayMessages, replayHistory };
}

/** Returns the questions and the answers that have something to show. */
async function projectDemoReplay(history: readonly StoredMessage[]): Promise<StoredMessage[]> {
  // The window first draws the task in which the replay is shown.
  await setImmediate();
  return history
    .filter(({ role, parts }) => role !== 'system' && parts.length > 0)
    .map(({ metadata: { taskStatus = 'completed' }, ...message }) => ({
      ...message,
      metadata: { taskStatus },
    }));
}

const withoutInstance = ({ target, snapshot }: ReplayInput) => ({ target, snapshot });
const isSame = (one: unknown, other: unknown): boolean =>
  JSON.stringify(one) === JSON.stringify(other);
