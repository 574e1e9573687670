import { expect, it } from 'vitest';
import { FakeNode } from './test/fake-browser.ts';

const ids = { operationId: 'microphone-1', sessionId: 'session-1' };

/** Sends messages to the worklet, with sound between them, and returns the types of its answers. */
async function talk(steps: readonly (Record<string, unknown> | Float32Array<ArrayBuffer>)[]) {
  const node = new FakeNode(48_000, {});
  const answers: Record<string, unknown>[] = [];
  node.port.onmessage = ({ data }: MessageEvent<Record<string, unknown>>) => answers.push(data);
  for (const step of steps) {
    if (step instanceof Float32Array) node.hear(step);
    else node.port.postMessage({ ...ids, ...step });
    await new Promise((resolve) => setTimeout(resolve, 5));
  }
  node.port.close();
  return answers;
}

const sound = new Float32Array(1024);

it('captures from "open" to the first "close"', async () => {
  const answers = await talk([
    sound,
    { type: 'open' },
    sound,
    { type: 'close', sessionId: 'another session' },
    { type: 'close' },
    { type: 'close' },
    sound,
  ]);
  expect(answers).toMatchObject([
    { type: 'format', rate: 48_000, channels: 1 },
    { type: 'opened', ...ids },
    { type: 'block', sequence: 0, frames: 960 },
    { type: 'block', sequence: 1, frames: 64, buffers: [{ byteLength: 3840 }] },
    { type: 'barrier', lastSequence: 1, sourceFrames: 1024 },
  ]);
  expect(answers).toHaveLength(5);
});

it.each<[string, Parameters<typeof talk>[0]]>([
  ['it is opened before it knows a format', [{ type: 'open' }]],
  ['it is opened twice', [sound, { type: 'open' }, { type: 'open' }]],
  ['a sample is no number', [sound, { type: 'open' }, new Float32Array(128).fill(NaN)]],
  [
    'a buffer comes back that it never sent',
    [sound, { type: 'open' }, { type: 'return', sequence: 0, buffers: [new ArrayBuffer(3840)] }],
  ],
])('stops for good if %s', async (_, steps) => {
  const answers = await talk([...steps, sound, { type: 'close' }]);
  expect(answers.at(-1)).toMatchObject({ type: 'fault', code: 'SDK_RECORDER_ERROR' });
});
