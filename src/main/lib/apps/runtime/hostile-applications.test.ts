import { describe, expect, onTestFinished, test } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { AppHostProcess } from './app-host-process.ts';
import type { AppRuntime } from './app-runtime.ts';
import { createTestApplication } from './test/test-application.ts';

const obstacle = await findConfinementObstacle();

/** Writes to the host without the SDK, which would keep to its rules. */
const source = `
  import { writeSync } from 'node:fs';
  function send(frame) {
    let bytes = Buffer.from(JSON.stringify(frame) + '\\n');
    while (bytes.length > 0) {
      try {
        bytes = bytes.subarray(writeSync(3, bytes));
      } catch (error) {
        if (error.code !== 'EAGAIN') throw error;
      }
    }
  }
  const large = 'x'.repeat(7 << 20);
  const capability = { capability: 'data', operation: 'write', payload: large };
  export const tools = {
    greet: () => 'hello',
    staysSilent: () => new Promise(() => {}),
    forgesAnswers() {
      const message = { toString: 1, valueOf: 1 };
      for (let id = 1; id < 50; id += 1) send({ id, error: { message } });
    },
    sendsLargeRequests() {
      for (let id = 1; id < 30; id += 1) send({ id, method: 'capability', params: capability });
    },
    floodsTheLog() {
      const params = { level: 'info', message: large };
      for (let count = 0; count < 60; count += 1) send({ method: 'log', params });
    },
    printsWithoutEnd() {
      for (const end = Date.now() + 2000; Date.now() < end;) {
        try {
          writeSync(1, 'line\\n'.repeat(1600));
        } catch {}
      }
    },
  };
`;

describe.runIf(obstacle === undefined)('beside a hostile application', () => {
  async function start() {
    const { hostOptions, placement } = await createTestApplication(source);
    const host = new AppHostProcess(hostOptions);
    onTestFinished(() => host.dispose());
    const received = { length: 0 };
    const startOne = async (runtimeId: string): Promise<AppRuntime> => {
      const runtime = host.createRuntime({
        runtimeId,
        capabilityHandler: () => null,
        onRuntimeLog: (record) => (received.length += JSON.stringify(record).length),
        onWorkerOutput: ({ text }) => (received.length += text.length),
      });
      await runtime.startPlaced([placement]);
      return runtime;
    };
    const [hostile, other] = [await startOne('hostile'), await startOne('other')];
    const call = (runtime: AppRuntime, name: string, timeoutMs?: number) =>
      runtime.invoke(
        { kind: 'service', serviceId: 'service' },
        'runtime.tool.invoke',
        { name },
        { timeoutMs },
      );
    return {
      received,
      attack: (name: string) => call(hostile, name, 4000),
      greet: () => call(other, 'greet'),
    };
  }

  test.for(['forgesAnswers', 'sendsLargeRequests', 'floodsTheLog', 'printsWithoutEnd'])(
    'another one works on while it %s',
    { timeout: 60_000 },
    async (name) => {
      const { attack, greet, received } = await start();
      let isOver = false;
      const attacking = attack(name)
        .catch(() => undefined)
        .finally(() => (isOver = true));
      while (!isOver) expect(await greet()).toBe('hello');
      await attacking;
      expect(await greet()).toBe('hello');
      expect(received.length).toBeLessThan(2 ** 20);
    },
  );

  test(
    'another one answers while it leaves thousands of calls waiting',
    { timeout: 60_000 },
    async () => {
      const { attack, greet } = await start();
      const calls = Array.from({ length: 5000 }, () => attack('staysSilent'));
      const results = Promise.allSettled(calls);
      await expect(calls.at(-1)).rejects.toThrow('busy with too many calls');
      expect(await greet()).toBe('hello');
      await results;
    },
  );
});
