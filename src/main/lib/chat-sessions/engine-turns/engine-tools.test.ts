import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { CanUseTool } from '#platform/agent-sdk/options.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { EngineTools } from './engine-tools.ts';

const model = { id: 'model', contextWindow: 100_000, maxOutputTokens: 1000 };

test('an engine learns where the virtual machine has its folders, once', async () => {
  const cwd = temporaryDirectory();
  const options = {
    sessionId: 'session',
    cwd,
    temporaryDirectory: temporaryDirectory(),
    transport: { fetch, fetchPage: fetch, baseUrl: '' },
    model: () => model,
  };
  const readVmPaths = () => ({ findMount: () => '/mnt/work' });
  const tools = new EngineTools('codex', options, { onStart() {}, onEnd() {} }, readVmPaths);
  await tools.load([]);
  const told = `- ${cwd} -> mounted in sandbox as /mnt/work`;
  expect(tools.takeDirectoryReminder()).toContain(told);
  expect(tools.takeDirectoryReminder()).toBeUndefined();
  await tools.close();
});

test('a file that the sandbox hides is not read unasked', async () => {
  const cwd = temporaryDirectory();
  const file = path.join(cwd, '.env');
  writeFileSync(file, 'KEY=plum');
  const canUseTool = vi.fn<CanUseTool>(async () => ({ behavior: 'deny', message: 'No' }));
  const tools = new EngineTools(
    'codex',
    {
      sessionId: 'session',
      cwd,
      temporaryDirectory: temporaryDirectory(),
      transport: { fetch, fetchPage: fetch, baseUrl: '' },
      model: () => model,
      canUseTool,
      fileRestrictions: () => ({ isHidden: (target) => target === file, hiddenPaths: [file] }),
    },
    { onStart() {}, onEnd() {} },
  );
  await tools.load([]);
  const { signal } = new AbortController();
  const { result } = await tools.call({
    id: '1',
    name: 'Read',
    input: { file_path: file },
    signal,
  });
  expect(canUseTool).toHaveBeenCalledOnce();
  expect(JSON.stringify(result)).not.toContain('plum');
  await tools.close();
});
