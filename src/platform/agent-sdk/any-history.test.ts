import { readFileSync, writeFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { messagesRequestSchema } from '#shared/model-api/messages.ts';
import { findRequestFaults } from '#shared/model-api/request-rules.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { startModelServer } from './test/model-server.ts';
import type { Answer } from './test/scripted-answer.ts';
import { openSession, type TestSession } from './test/open-session.ts';

/** Returns a seeded generator of numbers from 0 to 1. */
function randomNumbers(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7f_ff_ff_ff;
    return state / 0x7f_ff_ff_ff;
  };
}

const calls = [
  { name: 'Glob', input: { pattern: '*' } },
  { name: 'Bash', input: { command: 'sleep 0.02; echo done' } },
  { name: 'Read', input: { file_path: 'missing.txt' } },
  { name: 'Gone', input: {} },
];

test.each([1, 2, 3, 4])(
  'requests stay valid through random faults, interrupts and restarts: %i',
  async (seed) => {
    const random = randomNumbers(seed * 7919);
    const chance = (share: number): boolean => random() < share;
    const next = (): Answer => ({
      thinking: chance(0.4) ? 'Let me see.' : undefined,
      text: chance(0.7) ? 'Some words. ' : undefined,
      calls: chance(0.5) ? calls.filter(() => chance(0.5)) : undefined,
      ...(chance(0.15) && { stopReason: 'max_tokens' }),
      ...(chance(0.1) && { status: chance(0.5) ? 400 : 500, error: 'Arranged' }),
      ...(chance(0.1) && { isCut: true }),
      ...(chance(0.1) && { inputTokens: 90_000 }),
    });
    const server = await startModelServer(
      Array.from({ length: 500 }, () => next),
      {
        repeatsCallId: seed % 2 === 0,
      },
    );

    const directory = temporaryDirectory();
    let model = 'practice';
    const open = (resume: boolean): Promise<TestSession> =>
      openSession(directory, server.baseUrl, {
        resume,
        maxTurns: 6,
        requestLimits: { maxAttempts: 2, retryDelay: 1 },
        model: () => ({
          id: model,
          contextWindow: 100_000,
          maxOutputTokens: 4000,
          thinkingBudget: 1024,
        }),
      });
    let session = await open(false);
    for (let turn = 0; turn < 12; turn++) {
      const ending = session.turn(chance(0.15) ? '/compact' : `Question ${turn}`);
      if (chance(0.3)) {
        await wait(random() * 30);
        await session.agent.interrupt();
      }
      await ending;
      if (chance(0.2)) model = model === 'practice' ? 'other' : 'practice';
      if (chance(0.3)) {
        await session.agent.close();
        // Truncating the file simulates a crash in the middle of a line.
        const lines = readFileSync(session.transcript);
        if (chance(0.5))
          writeFileSync(session.transcript, lines.subarray(0, random() * lines.length));
        session = await open(true);
      }
    }
    const faults = server.requests.map((request) =>
      findRequestFaults(messagesRequestSchema.parse(request)),
    );
    expect(faults.flat()).toEqual([]);
    expect(server.requests.length).toBeGreaterThan(6);
  },
);
