import { writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { EngineFailureError } from '#main/lib/agent-engines/failures/engine-failure-error.ts';
import { createEngineFailure } from '#main/lib/agent-engines/failures/engine-failure.ts';
import { TOOL_PRINCIPAL_HEADER } from '#main/lib/agent-engines/runtime-host/tool-principals.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildTurnInputOperations, TurnInputLatencyTracker } from '../turns/input-latency.ts';
import { answerEngineInteraction } from './engine-interactions.ts';
import { EngineToolServer } from './tool-server.ts';
import { prepareEngineModeTurnInput, toEnginePrompt } from './turn-input.ts';
import {
  getEngineWorkspaceDirectoryInitializationError,
  getWorkspaceDirectoryInitializationError,
} from './workspace-errors.ts';

async function png(width: number): Promise<{ data: string; mimeType: string }> {
  const image = sharp({ create: { width, height: 1, channels: 3, background: 'red' } });
  return { data: (await image.png().toBuffer()).toString('base64'), mimeType: 'image/jpeg' };
}

test('images go inline under their real type, or all as files if one cannot', async () => {
  const prompt = 'See <user-pasted-image file="a.png" />';
  const options = { supportsImages: true, storeImage: async () => '/uploads/a.png' };
  const small = await png(2);
  expect(await prepareEngineModeTurnInput(prompt, [small], options)).toEqual({
    images: [{ data: small.data, mimeType: 'image/png' }],
    resourceLinks: [],
    imageLocations: [{ imageIndex: 0 }],
  });
  for (const [images, supportsImages] of [
    [[small], false],
    [[small, await png(9000)], true],
    [[{ ...small, data: small.data.slice(1) }], true],
  ] as const) {
    const input = await prepareEngineModeTurnInput(prompt, images, { ...options, supportsImages });
    expect(input.images).toEqual([]);
    expect(input.imageLocations).toEqual(images.map(() => ({ filePath: '/uploads/a.png' })));
    expect(input.promptText).toMatch(/^See \n\n<system-reminder>[^]*"\/uploads\/a.png"/);
  }
});

test('a failed launch is blamed on the working directory only if that is at fault', async () => {
  const directory = temporaryDirectory();
  writeFileSync(path.join(directory, 'file'), '');
  const error = new EngineFailureError(
    createEngineFailure({
      observation: { phase: 'initialize', protocol: 'process' },
      decoderId: 'test',
      kind: 'dependency-unavailable',
      source: { namespace: 'engine-process-launch', code: 'ENOENT' },
    }),
  );
  const reasonFor = async (name: string) =>
    (await getEngineWorkspaceDirectoryInitializationError(error, path.join(directory, name)))
      ?.reason;
  expect(await Promise.all(['.', 'gone', 'file'].map(reasonFor))).toEqual([
    undefined,
    'missing',
    'not-directory',
  ]);

  const line = '[dovri-worker-runtime] Failed to initialize worker cwd: EACCES: denied';
  const ofWorker = (stderr: string) =>
    getWorkspaceDirectoryInitializationError({ code: 'DOVRI_WORKER_RUNTIME_ERROR', stderr }, '/w')
      ?.reason;
  expect([`x\n${line}`, `x ${line}`].map(ofWorker)).toEqual(['inaccessible', undefined]);
});

test('the tool server admits only a current credential, and no browser', async () => {
  const server = new EngineToolServer({ log: silentLogger });
  const url = await server.getUrl();
  const { credential, release } = server.principals.bind({
    listTools: () => [],
    callTool: async () => ({ content: [] }),
  });
  const list = async (headers: Record<string, string>) => {
    const response = await fetch(url, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        accept: 'application/json, text/event-stream',
        ...headers,
      },
      body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/list' }),
    });
    await response.text();
    return response.status;
  };
  const own = { [TOOL_PRINCIPAL_HEADER]: credential };
  expect(await Promise.all([own, {}, { ...own, origin: 'https://example.com' }].map(list))).toEqual(
    [200, 403, 403],
  );
  release();
  expect(await list(own)).toBe(403);
  await server.close();
});

test("an engine's form is asked as questions, and its own shell is refused", async () => {
  const answer = (request: Parameters<typeof answerEngineInteraction>[0], copies = '2') =>
    answerEngineInteraction(request, {
      engine: 'opencode',
      signal: new AbortController().signal,
      canUseTool: async () => ({
        behavior: 'allow',
        updatedInput: { answers: { 0: 'Large', 1: copies } },
      }),
    });
  const size = { label: 'Large', value: 'l', description: '' };
  const form = {
    kind: 'elicitation-form' as const,
    interactionId: 'form',
    message: 'Print',
    fields: [
      { name: 'size', type: 'string' as const, required: true, options: [size] },
      { name: 'copies', type: 'integer' as const, required: true, options: [] },
    ],
  };
  expect(await answer(form)).toEqual({ action: 'submit', values: { size: 'l', copies: 2 } });
  expect(await answer(form, '2.5')).toEqual({ action: 'decline' });

  const call = {
    interactionId: 'c',
    toolCallId: 'c',
    toolInput: {},
    affectedResources: [],
    options: [],
  };
  expect(await answer({ ...call, kind: 'permission', toolName: 'bash' })).toMatchObject({
    action: 'reject',
  });
  expect(await answer({ ...call, kind: 'permission', toolName: 'nk-builtin_Bash' })).toEqual({
    action: 'approve',
  });
});

test("an input's first dispatch counts, even if it is reported before its receipt", () => {
  const latency = new TurnInputLatencyTracker();
  const input = { inputId: 'input', subChatId: 'sub-chat' };
  latency.noteTurnInputDispatched({ ...input, dispatchedAtMs: 3 });
  latency.noteTurnInputReceived({ ...input, receivedAtMs: 1, queuedAtMs: 2 });
  latency.noteTurnInputDispatched({ ...input, dispatchedAtMs: 4 });
  const turn = { sessionId: 'session', turnId: 'turn' };
  expect(
    buildTurnInputOperations(latency.find('input')!, turn, { state: 'cancelled', atMs: 9 }),
  ).toMatchObject([
    { name: 'agent.input', startedAtMs: 1, endedAtMs: 9, result: 'failed' },
    { name: 'agent.queue', startedAtMs: 2, endedAtMs: 3, result: 'succeeded' },
  ]);
});

test('a message that begins with a path does not look like a command of the engine', async () => {
  const message = { role: 'user', content: '/home/me/offer.md is the one' } as const;
  const { text } = await toEnginePrompt(
    { type: 'user', message, parent_tool_use_id: null },
    { supportsImages: true, storeImage: async () => '' },
  );
  expect(text).toMatch(/^[^/][^]*\n\/home\/me\/offer\.md is the one$/);
});
