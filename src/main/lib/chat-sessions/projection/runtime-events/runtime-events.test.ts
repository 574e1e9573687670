import { expect, test } from 'vitest';
import {
  type EngineEvent,
  engineEvent,
  type EngineEventScope,
} from '#main/lib/agent-engines/events/engine-event.ts';
import { projectEngineInlineMediaAssets } from './artifacts.ts';
import { RuntimeEventEnvelopeSequencer } from './envelope.ts';
import { projectQuestions } from './question-projection.ts';
import { RuntimeEventProjectionRouter } from './router.ts';
import { RuntimeEventToChatSessionProjector } from './runtime-event-projector.ts';

const ids = {
  runtimeEpochId: 'epoch',
  hostSessionId: 'host',
  harnessId: 'opencode',
  harnessSessionId: 'ses',
};
const toolCallId = 'call';

function createProjector() {
  const sequencer = new RuntimeEventEnvelopeSequencer();
  const projector = new RuntimeEventToChatSessionProjector({
    engine: 'opencode',
    projectQuestions,
  });
  return (event: EngineEvent, scope?: EngineEventScope) =>
    projector.project(sequencer.wrap({ ...ids, scope }, event));
}

test('events are numbered within one epoch, and inline media get ids from that number', () => {
  const sequencer = new RuntimeEventEnvelopeSequencer();
  const content = [
    { type: 'text', text: 'Look' },
    { type: 'image', mimeType: 'image/png', data: 'AAAA' },
  ] as const;
  const event = engineEvent('ToolCallResult', {
    toolCallId,
    content: [...content],
    isError: false,
  });
  sequencer.wrap(ids, event);
  expect(() => sequencer.wrap({ ...ids, runtimeEpochId: 'next' }, event)).toThrow(
    'from epoch to next',
  );
  expect(() => sequencer.wrap({ ...ids, turnId: ' ' }, event)).toThrow('turnId');
  const assets = projectEngineInlineMediaAssets(sequencer.wrap(ids, event));
  expect(assets).toMatchObject([
    { asset: { assetId: 'epoch:2:media:1', sourceToolCallId: toolCallId } },
  ]);
});

test("an engine's question is shown in the host's form once its input is complete", () => {
  const project = createProjector();
  const publish = (input: unknown) =>
    project(engineEvent('ToolCallUpdated', { toolCallId, status: 'in-progress', input })).at(-1);
  project(engineEvent('ToolCallStart', { toolCallId, toolName: 'question', input: {} }));
  expect(publish({})).toMatchObject({ toolName: 'AskUserQuestion', input: {} });

  const asked = { question: 'Which days?', multiple: true, options: ['Monday'] };
  expect(publish({ questions: [asked] })).toHaveProperty('input.questions', [
    {
      question: 'Which days?',
      header: 'Question 1',
      multiSelect: true,
      options: [{ label: 'Monday', description: '' }],
    },
  ]);
});

test('a call goes the legacy way from the moment it is known to be an MCP call until it ends', () => {
  const router = new RuntimeEventProjectionRouter('opencode', ['nk-builtin']);
  const events = [
    engineEvent('ToolCallStart', { toolCallId, toolName: 'unknown', input: {} }),
    engineEvent('ToolCallUpdated', { toolCallId, toolName: 'nk-builtin_add' }),
    engineEvent('ToolCallCancelled', { toolCallId }),
    engineEvent('ToolCallUpdated', { toolCallId }),
  ];
  expect(events.map((event) => router.route(event))).toEqual([
    'direct',
    'legacy',
    'legacy',
    'direct',
  ]);
});

test("a native call's input is published when it runs, and again only if it changes", () => {
  const project = createProjector();
  const inputsAfter = (command: string) =>
    project(
      engineEvent('ToolCallUpdated', { toolCallId, status: 'in-progress', input: { command } }),
    ).flatMap((event) => (event.type === 'tool-input-available' ? [event.input] : []));
  const start = engineEvent('ToolCallStart', {
    toolCallId,
    toolName: 'bash',
    input: undefined,
    title: 'Run',
  });
  expect(project(start)).toMatchObject([{ toolName: 'Bash', toolMetadata: { title: 'Run' } }]);
  expect(project(start)).toEqual([]);
  expect(['ls', 'ls', 'pwd'].map(inputsAfter)).toEqual([
    [{ command: 'ls' }],
    [],
    [{ command: 'pwd' }],
  ]);

  const rawOutput = { metadata: { exit: 2, truncated: false, output: '' } };
  expect(
    project(engineEvent('ToolCallResult', { toolCallId, content: [], rawOutput, isError: false })),
  ).toMatchObject([
    { metadata: { status: 'failed' } },
    { type: 'tool-output-error', errorText: 'Bash command exited with code 2' },
  ]);
});

test('a sub-agent hides its launcher, shows each of its files once, and is silent after its end', () => {
  const project = createProjector();
  const run = { childRunId: 'child' };
  expect(
    project(engineEvent('ToolCallStart', { toolCallId, toolName: 'task', input: {} })),
  ).toEqual([]);
  project(
    engineEvent('ChildRunStarted', {
      ...run,
      name: 'Audit',
      launcherKind: 'task',
      prompt: 'Go',
      parentToolCallId: toolCallId,
    }),
  );
  expect(project(engineEvent('ToolCallUpdated', { toolCallId, status: 'in-progress' }))).toEqual(
    [],
  );

  const link = { type: 'resource-link', uri: 'file:///work/a.pdf', name: 'a.pdf' } as const;
  const result = engineEvent('ToolCallResult', {
    toolCallId: 'inner',
    content: [link, link],
    isError: false,
  });
  const scope = { kind: 'child-run', ...run, parentToolCallId: toolCallId, depth: 1 } as const;
  expect(project(result, scope)).toMatchObject([{ artifact: { path: '/work/a.pdf' } }]);

  project(engineEvent('ChildRunUpdated', { ...run, prompt: null }));
  expect(project(engineEvent('ChildRunCompleted', { ...run, status: 'failed' }))).toEqual([
    {
      type: 'child-run-updated',
      childRun: {
        id: 'child',
        name: 'Audit',
        status: 'failed',
        launcherKind: 'task',
        parentToolCallId: toolCallId,
      },
    },
  ]);
  expect(project(engineEvent('ChildRunUpdated', { ...run, status: 'running' }))).toEqual([]);
});

test('thinking, a remote image and a compaction become their parts', () => {
  const project = createProjector();
  const messageId = 'message';
  project(engineEvent('ThinkingDelta', { messageId, delta: 'H' }));
  project(engineEvent('ThinkingDelta', { messageId, delta: 'm' }));
  expect(project(engineEvent('ThinkingDone', { messageId }))).toMatchObject([
    { toolName: 'Thinking', input: { text: 'Hm' } },
    { output: { completed: true } },
  ]);

  const content = {
    type: 'resource-link',
    uri: 'https://example.com/a.png',
    name: 'a]',
    mimeType: 'image/png',
  } as const;
  expect(
    project(engineEvent('ContentAvailable', { messageId, role: 'assistant', content })),
  ).toContainEqual(
    expect.objectContaining({ delta: String.raw`![a\]](<https://example.com/a.png>)` }),
  );

  const summary = [{ type: 'audio', mimeType: 'audio/wav', data: 'AA' } as const];
  expect(
    project(
      engineEvent('CompactionUpdated', {
        compactionId: 'c',
        status: 'completed',
        error: 'No',
        summary,
      }),
    ),
  ).toMatchObject([{ status: 'failed', errorText: 'No', summary: [] }]);
});
