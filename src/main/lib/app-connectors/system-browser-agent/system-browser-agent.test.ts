import { once } from 'node:events';
import { existsSync, mkdirSync, statSync, symlinkSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { expect, onTestFinished, test } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import {
  type HostToolCall,
  runWithHostMcpToolContext,
} from '#main/lib/host-tools/registry/host-tool-call.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { HarmonyBrowserAutomation } from './automation/browser-automation.ts';
import { type BrowserRun, enqueueBrowserProgress } from './automation/browser-progress.ts';
import { prepareCallbackSocketPath } from './automation/callback-socket.ts';
import { buildSystemPrompt, normalizeResponseFormat } from './automation/decision-model.ts';
import {
  describeCallbackFrame,
  normalizePartialSummary,
  normalizeScreenshotPayload,
} from './automation/reports.ts';
import { createNativeBrowserBridge } from './native-browser-bridge.ts';
import { BrowserAgentPreferences } from './preference.ts';
import { createHarmonyBrowserToolProvider } from './tool-provider.ts';

type Frame = Record<string, unknown>;

/** Stands in for the system's browser: it connects to the socket and sends what `work` yields. */
function createAutomation(work: (ask: (frame: Frame) => Promise<Frame>) => AsyncGenerator<Frame>) {
  const socketPath = path.join(temporaryDirectory(), 'agent', 'callback.sock');
  const questions: unknown[] = [];
  const cancelled: string[] = [];
  const automation = new HarmonyBrowserAutomation({
    bridge: {
      async start({ runId, callbackSocket }) {
        const socket = connect(callbackSocket);
        onTestFinished(() => void socket.destroy());
        const answers = createInterface({ input: socket });
        for (const stream of [socket, answers]) stream.on('error', () => {});
        const send = ({ params, ...frame }: Frame) =>
          socket.write(
            `${JSON.stringify({ ...frame, params: { runId, ...(params as Frame) } })}\n`,
          );
        const ask = async (frame: Frame): Promise<Frame> => {
          send(frame);
          const [line] = await once(answers, 'line');
          return JSON.parse(String(line)) as Frame;
        };
        void (async () => {
          for await (const frame of work(ask)) send(frame);
        })();
      },
      cancel: async (runId) => void cancelled.push(runId),
    },
    socketPath: () => socketPath,
    async askModel({ signal: _signal, ...question }) {
      questions.push(question);
      return 'click';
    },
    log,
  });
  return { automation, socketPath, questions, cancelled };
}

const request = { input: { task: 'Book a table' }, subChatId: 's', turnId: 't' };
const run = { ...request, signal: new AbortController().signal };

test('hands a task to the browser, answers its questions and passes on its progress', async () => {
  const { automation, socketPath, questions } = createAutomation(async function* (ask) {
    expect(statSync(socketPath).mode & 0o777).toBe(0o600);
    yield { method: 'progress', params: { message: 'Searching' } };
    yield { method: 'progress', params: { message: 'Of another run', runId: 'x' } };
    const messages = [{ role: 'user', content: [{ text: 'What next?' }] }];
    const answer = await ask({ method: 'query_model', requestId: '1', params: { messages } });
    expect(answer).toEqual({ requestId: '1', result: { text: 'click' } });
    const params = { messages, response_format: { type: 'xml' } };
    expect(await ask({ method: 'query_model', requestId: '2', params })).toMatchObject({
      error: { status: 400, message: 'Invalid browser agent response format' },
    });
    const screenshot = { seq: 1, kind: 'step', caption: 'The menu', pageUrl: 'https://a.example' };
    yield { method: 'screenshot', params: screenshot };
    yield {
      method: 'finished',
      params: { ok: true, summary: '```json\n{"summary":"Booked"}\n```' },
    };
  });
  const provider = createHarmonyBrowserToolProvider(automation);
  const call = (reportProgress?: (progress: object) => Promise<void>) =>
    provider.callTool('run_automation', { task: 'Book a table' }, run.signal, reportProgress);
  expect(await call()).toMatchObject({
    isError: true,
    content: [{ text: 'Browser automation requires a trusted parent turn' }],
  });
  const progress: object[] = [];
  const context = { subChatId: 's', turnId: 't', signal: run.signal } as HostToolCall;
  const { content, isError } = await runWithHostMcpToolContext(context, () =>
    call(async (step) => void progress.push(step)),
  );
  expect(isError).toBeUndefined();
  const [part] = content;
  expect(part?.type === 'text' && JSON.parse(part.text)).toEqual({
    ok: true,
    status: 'completed',
    summary: 'Booked',
    pageUrl: 'https://a.example',
  });
  expect(progress).toEqual([
    { progress: 1, message: 'Searching' },
    { progress: 2, message: 'The menu' },
  ]);
  expect(questions).toMatchObject([{ prompt: 'user: What next?', subChatId: 's', turnId: 't' }]);
  expect(existsSync(socketPath)).toBe(false);
});

test('runs one task at a time, and is free again after a cancelled one', async () => {
  const { automation, cancelled } = createAutomation(async function* () {});
  const controller = new AbortController();
  const start = (signal = controller.signal) =>
    automation.runHarmonyBrowserAutomation({ ...request, signal });
  const first = start();
  expect(await start(run.signal)).toMatchObject({
    status: 'busy',
    errorCode: 'BROWSER_AUTOMATION_BUSY',
  });
  controller.abort();
  expect(await first).toMatchObject({ ok: false, status: 'cancelled' });
  expect(cancelled).toHaveLength(1);
  expect(await start()).toMatchObject({ status: 'cancelled' });
  const last = new AbortController();
  const next = start(last.signal);
  last.abort();
  expect(await next).toMatchObject({ status: 'cancelled' });
});

test('replaces the socket of a crashed run, but not one that is in use or behind a link', async () => {
  const directory = temporaryDirectory();
  const inUse = path.join(directory, 'socket');
  const server = createServer().listen(inUse);
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  await expect(prepareCallbackSocketPath(inUse, log)).rejects.toThrow('already in use');
  const stale = path.join(directory, 'stale');
  mkdirSync(path.join(directory, 'real'));
  symlinkSync(path.join(directory, 'nowhere'), stale);
  await prepareCallbackSocketPath(stale, log);
  expect(existsSync(stale)).toBe(false);
  symlinkSync(path.join(directory, 'real'), path.join(directory, 'link'));
  const behindLink = path.join(directory, 'link', 'socket');
  await expect(prepareCallbackSocketPath(behindLink, log)).rejects.toThrow('directory is invalid');
});

test('keeps the choices of several accounts apart', () => {
  const state: { account?: string; stored: unknown } = { account: 'ann', stored: [] };
  const create = (isIdentityMode: boolean, isAgentMode = true) =>
    new BrowserAgentPreferences({
      isAgentMode: () => isAgentMode,
      getAccountId: () => state.account,
      requireOwner: () => (isIdentityMode ? testIdentityScope() : undefined),
      read: () => state.stored,
      write: (value) => (state.stored = value),
    });
  const on = { authorized: true, enabled: true };
  const shared = create(false);
  shared.writePreference(on);
  state.account = 'bob';
  expect(shared.readPreference()).toEqual({ authorized: false, enabled: false });
  shared.writePreference({ authorized: true, enabled: false });
  expect(Object.keys(state.stored as object)).toEqual(['ann', 'bob'].map((id) => sha256Hex(id)));
  state.stored = { authorized: 1, enabled: true };
  expect(create(true).readPreference()).toEqual({ authorized: false, enabled: true });
  expect(create(true, false).readPreference()).toEqual({ authorized: false, enabled: false });
  expect(() => create(true, false).writePreference(on)).toThrow('unavailable for this account');
});

test('accepts only complete response formats and drops unknown fields', () => {
  const schema = { type: 'object' };
  const format = { type: 'json_schema', json_schema: { name: 'a', schema, strict: 'yes', x: 1 } };
  expect(normalizeResponseFormat(format)).toEqual({
    type: 'json_schema',
    json_schema: { name: 'a', schema },
  });
  expect(normalizeResponseFormat({ type: 'text', x: 1 })).toEqual({ type: 'text' });
  for (const json_schema of [undefined, { name: ' ', schema }, { name: 'a', schema: [] }]) {
    const malformed = () => normalizeResponseFormat({ type: 'json_schema', json_schema });
    expect(malformed).toThrow('Invalid browser agent response format');
  }
  const fixed = buildSystemPrompt({ messages: [] });
  expect(fixed.split('\n\n')).toHaveLength(2);
  const messages = [{ role: 'system', content: 'Be quick.' }];
  expect(buildSystemPrompt({ messages, responseFormat: { type: 'text' } })).toBe(
    `${fixed}\n\nBe quick.\n\nReturn the response in text format.`,
  );
});

test.each([
  [' Done ', 'Done'],
  ['```JSON\n{"summary":" Booked "}\n```', 'Booked'],
  ['{"summary":"{}"}', 'before'],
  ['{"broken', 'before'],
  ['``````', 'before'],
  [7, 'before'],
])('reads %j as the summary "%s"', (value, summary) => {
  expect(normalizePartialSummary(value, 'before')).toBe(summary);
});

test('reads what the browser reports, and nothing from another run', async () => {
  const screenshot = { runId: 'r', seq: 1, kind: 'final', caption: 'x'.repeat(600), pageTitle: '' };
  const record = normalizeScreenshotPayload(screenshot, 'r');
  expect(record).toEqual({ runId: 'r', seq: 1, step: 0, kind: 'final', caption: 'x'.repeat(500) });
  for (const change of [{ runId: 'other' }, { seq: 0 }, { seq: 1.5 }, { kind: 'selfie' }]) {
    expect(normalizeScreenshotPayload({ ...screenshot, ...change }, 'r')).toBeUndefined();
  }
  expect(
    ['{', '{"method":"a"}', '{"requestId":"1"}', '{"params":{"runId":"x"}}'].map((text) =>
      Object.values(describeCallbackFrame(text, 'r')),
    ),
  ).toEqual([
    ['<invalid-json>', '', 'r'],
    ['a', '', 'r'],
    ['', '1', ''],
    ['', '', 'x'],
  ]);
  const delivered: unknown[] = [];
  const state: BrowserRun = {
    runId: 'r',
    progressSequence: 0,
    screenshotCount: 0,
    progressQueue: Promise.resolve(),
    async reportProgress({ progress, message }) {
      if (message === 'lost') throw new Error('gone');
      delivered.push([progress, message]);
    },
  };
  const results = ['one', 'lost', '', 'two'].map((text) =>
    enqueueBrowserProgress(state, text, log),
  );
  const outcomes = (await Promise.allSettled(results)).map(({ status }) => status);
  expect(outcomes).toEqual(['fulfilled', 'rejected', 'fulfilled', 'fulfilled']);
  expect(delivered).toEqual([
    [1, 'one'],
    [3, 'two'],
  ]);
});

test('says why the system browser has not taken a task', async () => {
  const calls: unknown[] = [];
  let code = 0;
  const bridge = createNativeBrowserBridge((name, _returns, [argument, answer]) => {
    calls.push([name, argument]);
    (answer as (code: number) => void)(code);
  });
  await bridge.cancel('r');
  expect(calls).toEqual([['BrowserAgentAdapter.CancelAutomation', 'r']]);
  code = 7;
  await expect(bridge.cancel('r')).rejects.toThrow('The system browser answered 7');
});
