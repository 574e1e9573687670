import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import { withSdkConfigDirectory } from '#platform/agent-sdk/session/transcript-paths.ts';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import { AsyncInputQueue } from '#shared/async/async-input-queue.ts';
import type { SdkMessage } from '#shared/model-api/sdk-messages.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { EngineEvent } from '../events/engine-event.ts';
import type { EngineInteractionResponse } from '../events/engine-interaction.ts';
import { JsonRpcError } from '../failures/acp-errors.ts';
import { createAcpFailureDecoder } from '../failures/acp-failures.ts';
import { ZezeziziEngineAdapter } from './sdk-engine-adapter.ts';
import type { AgentSdk } from './sdk-engine-session.ts';
import { ZezeziziEventMapper } from './sdk-event-mapper.ts';
import { responseToSdkResult } from './sdk-interactions.ts';
import { normalizeZezeziziGoal, readZezeziziCompactionOutcome } from './sdk-readers.ts';

const compacting = {
  type: 'system',
  subtype: 'compaction',
  compaction_id: 'c',
  status: 'in-progress',
} as const;
const hostExtension = { options: { sessionId: 'session' }, transportProvider: {} };

/** Returns an SDK for the failures that the real one cannot be made to have. */
function scriptedSdk(initialization: () => Promise<unknown> = async () => ({})) {
  const output = new AsyncInputQueue<SdkMessage>();
  const state = { output, isClosed: false };
  const query = ({ options }: { options: QueryOptions }) => {
    options.abortController?.signal.addEventListener('abort', () => output.close());
    return {
      [Symbol.asyncIterator]: () => output,
      initializationResult: initialization,
      interrupt: () => Promise.reject(new Error('Broken')),
      close: async () => void (state.isClosed = true),
    };
  };
  const adapter = new ZezeziziEngineAdapter(async () => ({ query }) as unknown as AgentSdk);
  const open = (config: { hostExtension?: unknown } = { hostExtension }) =>
    adapter.createSession(config, async () => ({ action: 'cancel' }));
  return { state, open };
}

describe('a session', () => {
  test.for([
    [undefined, 'hostExtension is required'],
    [{ transportProvider: {} }, 'options is required'],
    [{ options: {} }, 'transportProvider is required'],
  ] as const)('is refused for the host extension %j', async ([extension, message]) => {
    await expect(scriptedSdk().open({ hostExtension: extension })).rejects.toMatchObject({
      failure: { phase: 'initialize', safeMessage: expect.stringContaining(message) },
    });
  });

  test('is closed if its start fails', async () => {
    const { state, open } = scriptedSdk(() => Promise.reject(new Error('No')));
    await expect(open()).rejects.toMatchObject({ failure: { phase: 'initialize' } });
    expect(state.isClosed).toBe(true);
  });

  test('ends a cancelled turn once, and fails the compaction of a stream that ends', async () => {
    const { state, open } = scriptedSdk();
    const session = await open();
    const events: EngineEvent[] = [];
    session.subscribe((event) => events.push(event));
    const first = session.prompt({ text: 'One' });
    await session.cancel();
    expect(await first).toMatchObject({ stopReason: 'cancelled' });

    const second = session.prompt({ text: '/compact' });
    state.output.push(compacting);
    state.output.close();
    expect((await second).failure).toMatchObject({
      kind: 'protocol-error',
      reason: 'compaction-failed',
    });
    expect(session.isReusable).toBe(false);
    expect(events.filter(({ type }) => type !== 'RunStatusUpdated')).toMatchObject([
      { type: 'RunFinished' },
      { type: 'CompactionUpdated', status: 'in-progress' },
      { type: 'CompactionUpdated', status: 'failed' },
      { type: 'RunError' },
    ]);
  });
});

test('the reaction to a finished background command does not end the next prompt', async () => {
  const build = 'until [ -e finish ]; do sleep 0.02; done';
  const server = await startModelServer([
    { calls: [{ name: 'Bash', input: { command: build, run_in_background: true } }] },
    { text: 'Started' },
    { text: 'The build has finished' },
    { text: 'Four' },
  ]);
  let requests = 0;
  let ask = (): void => {};
  const asked = new Promise<void>((resolve) => (ask = resolve));
  const fetchModel: typeof fetch = async (input, init) => {
    if (++requests === 3) await asked;
    return fetch(input, init);
  };
  const cwd = temporaryDirectory();
  const options = {
    sessionId: randomUUID(),
    cwd,
    temporaryDirectory: temporaryDirectory(),
    model: () => ({ id: 'practice', contextWindow: 100_000, maxOutputTokens: 1000 }),
  };
  const transportProvider = { fetch: fetchModel, baseUrl: server.baseUrl };
  const session = await withSdkConfigDirectory(temporaryDirectory(), () =>
    new ZezeziziEngineAdapter().createSession(
      { hostExtension: { options, transportProvider } },
      async () => ({ action: 'approve' }),
    ),
  );
  onTestFinished(() => session.close());
  let text = '';
  session.subscribe((event) => {
    if (event.type === 'TextDelta') text += event.delta;
  });

  await session.prompt({ text: 'Start the build' });
  writeFileSync(path.join(cwd, 'finish'), '');
  await vi.waitUntil(() => requests === 3);
  const answered = session.prompt({ text: 'What is 2 + 2?' });
  ask();
  await answered;
  expect(text).toMatch(/Four$/);
});

test.for<[EngineInteractionResponse, object]>([
  [{ action: 'approve' }, { behavior: 'allow', updatedInput: { path: 'a' } }],
  [
    { action: 'cancel' },
    {
      toolDenialKind: 'cancelled',
      message: expect.stringMatching(/^\[engine.permission-interaction/),
    },
  ],
  [
    { action: 'submit', values: {} },
    { behavior: 'deny', message: expect.stringContaining('response-invalid') },
  ],
  [
    { action: 'reject', denial: { kind: 'user-rejected', message: 'No', interrupt: true } },
    {
      message: 'No',
      toolDenialKind: 'interrupted',
      interrupt: true,
      decisionClassification: 'user_reject',
    },
  ],
  [
    { action: 'reject', denial: { kind: 'policy-blocked', message: 'No' } },
    { toolDenialKind: 'permission-rule' },
  ],
])('the response %j reaches the SDK', ([response, result]) => {
  expect(responseToSdkResult(response, { path: 'a' })).toMatchObject(result);
});

describe('the mapper', () => {
  const map = (mapper: ZezeziziEventMapper, ...messages: object[]) =>
    messages.flatMap((message) => mapper.mapScopedMessage(message as SdkMessage));

  test("shows streamed text once, and puts a sub-agent's events into its scope", () => {
    const delta = {
      type: 'content_block_delta',
      index: 0,
      delta: { type: 'text_delta', text: 'Hi' },
    };
    const text = { type: 'text', text: 'Hi' };
    const call = {
      type: 'tool_use',
      id: 'call',
      name: 'Task',
      input: { subagent_type: ' ', agent_type: ' writer ' },
    };
    const events = map(
      new ZezeziziEventMapper(),
      { type: 'stream_event', uuid: 'a', event: delta },
      { type: 'assistant', uuid: 'a', message: { content: [text, call] } },
      { type: 'assistant', uuid: 'b', parent_tool_use_id: 'call', message: { content: [text] } },
      {
        type: 'user',
        message: { content: [{ type: 'tool_result', tool_use_id: 'call', content: 'Hi' }] },
      },
    );
    expect(
      events
        .map(
          ({ event, scope }) =>
            `${event.type}${scope.kind === 'root' ? '' : `@${scope.agentName}`}`,
        )
        .join(' '),
    ).toBe(
      'TextStart TextDelta TextDone ToolCallStart ChildRunStarted TextStart@writer TextDelta@writer TextDone@writer ChildRunCompleted ToolCallResult',
    );
  });

  test.for([
    [
      'stopped',
      { type: 'ChildRunCompleted', childRunId: 'task', status: 'cancelled', resultText: 'Over' },
    ],
    ['failed', { type: 'ChildRunCompleted', status: 'failed', errorText: 'Over' }],
    ['running', { type: 'Custom', name: 'zezezizi_system_task_notification' }],
  ] as const)('reports a task that is %s', ([status, event]) => {
    const notification = {
      type: 'system',
      subtype: 'task_notification',
      task_id: 'task',
      status,
      summary: 'Over',
    };
    expect(map(new ZezeziziEventMapper(), notification)).toMatchObject([{ event }]);
  });

  const empty = 'Compaction returned no result (status=7).';
  test.for([
    [{ is_error: true, stop_reason: 'canceled' }, 'cancelled', 'cancelled'],
    [{ is_error: true, error_code: 500, errors: [' ', empty] }, 'blocked', 'failed'],
    [{ is_error: true, error_code: 400, errors: [empty, 'aborted'] }, 'failed', 'failed'],
    [{ subtype: 'success' }, 'completed', 'completed'],
  ] as const)('settles a compaction with the result %j', ([result, outcome, status]) => {
    expect(readZezeziziCompactionOutcome(result)).toBe(outcome);
    const events = map(new ZezeziziEventMapper({ compactionOutcomesV2: true }), compacting, {
      type: 'result',
      ...result,
    });
    expect(events[1]?.event).toMatchObject({ type: 'CompactionUpdated', status });
  });

  test('reads only complete goals', () => {
    const goal = {
      id: 'g',
      objective: 'Win',
      status: 'active',
      turns_used: 1,
      time_used_seconds: 2,
      created_at: 3,
    };
    expect(normalizeZezeziziGoal(goal)).toBeNull();
    expect(normalizeZezeziziGoal({ ...goal, updated_at: 4, max_turns: 'x' })).toMatchObject({
      turnsUsed: 1,
      updatedAt: 4,
    });
  });
});

test.for([
  [1, { code: 'NOT-FOUND', httpStatus: 404 }, { kind: 'model-not-found' }],
  [1, { code: 'failed_dependency' }, { diagnostics: { authoritative: true } }],
  [1, { code: 'new_code', httpStatus: 500 }, { classificationStatus: 'unclassified' }],
  [1, { code: 'api_error', httpStatus: 529 }, { kind: 'server-overloaded' }],
  [1, { code: 429, type: 'upstream_error', httpStatus: 429 }, { kind: 'rate-limited' }],
  [1, { httpStatus: 7 }, { unclassifiedReason: 'invalid-envelope' }],
  [2, {}, { unclassifiedReason: 'unsupported-schema', safeMessage: 'Provider request failed' }],
] as const)(
  'decodes version %d of the model service failure %j',
  ([schemaVersion, source, failure]) => {
    const providerFailure = { schemaVersion, source: { namespace: 'nuvik-maas', ...source } };
    const cause = new JsonRpcError('session/prompt', {
      code: -32_603,
      message: 'Raw',
      data: { nuvikwork: { providerFailure } },
    });
    expect(
      createAcpFailureDecoder('vudivadaz').decode({ phase: 'turn', protocol: 'acp', cause }),
    ).toMatchObject(failure);
  },
);
