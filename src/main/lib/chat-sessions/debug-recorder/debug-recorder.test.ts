import { appendFileSync, mkdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { strFromU8, unzipSync } from 'fflate';
import { expect, onTestFinished, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createEngineChat } from '../engine-turns/test/engine-chat.ts';
import { AgentLoopDebugService } from './debug-service.ts';
import { compactAttributes } from './summaries.ts';

function createRecorder(directory = temporaryDirectory()) {
  const root = path.join(directory, 'runs');
  const recorder = new AgentLoopDebugService({
    root,
    preference: { get: () => true, set: () => {} },
    now: Date.now,
    chooseExportPath: async (name) => path.join(directory, name),
    openPath: async () => {},
    log: silentLogger,
  });
  onTestFinished(() => recorder.flushWrites());
  return { recorder, root, directory };
}

test.for(['dovri-cli', 'opencode'] as const)(
  'the export of a turn on %s holds counts and kinds, and no text',
  { timeout: 120_000 },
  async (harness, context) => {
    const { recorder } = createRecorder();
    const chat = await createEngineChat(harness, context, recorder);
    chat.guards.setMode('full_access');
    chat.arrange([
      { text: 'zebra1', ...chat.call('Bash', { command: 'echo zebra2' }) },
      chat.call('Read', { file_path: path.join(chat.work, 'zebra3') }),
      { text: 'zebra4' },
    ]);
    await chat.ask('zebra5');
    expect(JSON.stringify(chat.lastAnswer().parts)).toMatch(/zebra1.*zebra2.*zebra3.*zebra4/);

    const [run] = await recorder.listRuns();
    expect(run).toMatchObject({ status: 'completed', harness });
    const exported = await recorder.exportRun(run!.storageId);
    const files = unzipSync(readFileSync(exported.cancelled ? '' : exported.filePath));
    expect(Object.keys(files)).toEqual(['manifest.json', 'events.jsonl']);
    const content = Object.values(files)
      .map((file) => strFromU8(file))
      .join('');
    expect(content).not.toContain('zebra');
    for (const fact of [
      '"sdk.submit"',
      '"tool-output-error"',
      '"inputKeyCount":1',
      '"textLength":6',
      '"delivered":true',
      '"turn.completed"',
    ]) {
      expect(content).toContain(fact);
    }
  },
);

test('a run that a crash cut off is listed as interrupted, and read without its damaged line', async () => {
  const { recorder, root, directory } = createRecorder();
  recorder.startTurn('sub-chat', 'turn');
  recorder.observeIpcEvent('sub-chat', 'stream-retry', false);
  await recorder.flushWrites();
  const { storageId } = (await recorder.listRuns())[0]!;
  appendFileSync(path.join(root, storageId, 'events.jsonl'), '{"at":');
  mkdirSync(path.join(root, 'other'));

  const restarted = createRecorder(directory).recorder;
  expect(await restarted.listRuns()).toMatchObject([{ storageId, status: 'interrupted' }]);
  expect(await restarted.getRun(storageId, 0)).toMatchObject({
    events: [{ name: 'stream-retry', data: { delivered: false } }],
    hasMore: true,
  });
  await expect(restarted.exportRun('../other')).rejects.toThrow('Invalid');
});

test('nothing is cleared during a turn, and nothing is recorded while recording is off', async () => {
  const { recorder } = createRecorder();
  recorder.startTurn('sub-chat', 'turn');
  await expect(recorder.clearRuns()).rejects.toThrow('while a turn is running');
  recorder.setEnabled(false);
  recorder.finishTurn('sub-chat', 'failed');
  recorder.startTurn('sub-chat', 'next');
  expect(await recorder.listRuns()).toMatchObject([{ runId: 'turn', status: 'failed' }]);
  await recorder.clearRuns();
  expect(await recorder.listRuns()).toEqual([]);
});

test('oversized attributes are replaced by their size', () => {
  const compacted = compactAttributes({ a: 'x'.repeat(9000), b: undefined });
  expect(compacted).toEqual({ truncated: true, attributeCount: 1, originalBytes: 9008 });
});
