import { describe, expect, it } from 'vitest';
import { normalizeConfigOption, resolveAffectedResources } from './acp-content.ts';
import { AcpEventMapper } from './acp-event-mapper.ts';
import type { AcpUpdate } from './acp-status-updates.ts';
import { diagnosticChildRunId, OPENCODE_CHILD_RUN_STRATEGY } from './child-runs.ts';
import { engineEvent } from './engine-event.ts';
import { EngineEventChannel } from './engine-event-channel.ts';
import { projectEngineToolInputReplacement } from '#shared/agent-engines/native-tools.ts';
import { decodeUsage } from './token-usage.ts';

const chunk = (kind: string, text: string, messageId?: string) => ({
  sessionUpdate: `agent_${kind}_chunk`,
  messageId,
  content: { type: 'text', text },
});
const call = (toolCallId: string, fields = {}) => ({
  sessionUpdate: 'tool_call',
  toolCallId,
  title: 'read',
  ...fields,
});
const change = (toolCallId: string, fields = {}) => ({
  sessionUpdate: 'tool_call_update',
  toolCallId,
  ...fields,
});
const inChild = (childRunId: string, more = {}) => ({
  _meta: { nuvikwork: { childRun: { childRunId, parentToolCallId: childRunId }, ...more } },
});

function map(updates: AcpUpdate[], mapper = new AcpEventMapper(OPENCODE_CHILD_RUN_STRATEGY)) {
  return updates
    .flatMap((update) => mapper.mapUpdate(update))
    .map(({ event, scope }) => ({ ...event, scope }));
}

describe('AcpEventMapper', () => {
  const image = {
    sessionUpdate: 'agent_message_chunk',
    content: { type: 'image', mimeType: 'image/png' },
  };

  it.for<[AcpUpdate[], string]>([
    [
      [chunk('message', 'a', '1'), chunk('message', 'b'), chunk('message', 'c', '2')],
      'TextStart TextDelta TextDelta TextDone TextStart TextDelta',
    ],
    [
      [chunk('message', 'a'), chunk('thought', ''), chunk('thought', 'b'), image],
      'TextStart TextDelta TextDone ThinkingStart ThinkingDelta ThinkingDone ContentAvailable',
    ],
    [
      [
        { sessionUpdate: 'agent_message_chunk', content: { type: 'video' } },
        { sessionUpdate: 'usage_update' },
      ],
      'Custom Custom',
    ],
    [
      [call('1', { status: 'completed' }), change('1', { status: 'completed' }), call('1')],
      'ToolCallStart ToolCallResult ToolCallStart',
    ],
    [
      [
        call('1'),
        change('1', { title: 'read', rawInput: {} }),
        change('1', { status: 'cancelled' }),
      ],
      'ToolCallStart ToolCallUpdated ToolCallCancelled',
    ],
    [
      [call('1', { title: 'Agent' }), { sessionUpdate: 'plan_update', plan: { type: 'chart' } }],
      'ToolCallStart',
    ],
  ])('maps sequence %#', ([updates, types]) => {
    expect(
      map(updates)
        .map(({ type }) => type)
        .join(' '),
    ).toBe(types);
  });

  it.for<[AcpUpdate, object[]]>([
    [
      { sessionUpdate: 'usage_update', used: 10, tokensUsed: 12 },
      [
        { used: 10, metadata: { source: 'acp-v1', usedFieldConflict: true } },
        { type: 'ContextUsage', tokensUsed: 10 },
      ],
    ],
    [
      { sessionUpdate: 'usage_update', cost: { amount: 1, currency: 'EUR' } },
      [{ costAmount: 1, metadata: { source: 'legacy-token-names' } }],
    ],
    [
      {
        sessionUpdate: 'plan',
        entries: [
          { content: 'a', priority: 'low', status: 'in_progress' },
          { content: 'b', priority: 'urgent', status: 'pending' },
        ],
      },
      [{ plan: { type: 'entries', entries: [{ content: 'a', status: 'in-progress' }] } }],
    ],
    [
      {
        sessionUpdate: 'compaction_update',
        compactionId: 'c',
        status: 'completed',
        error: null,
        summary: [
          {
            type: 'resource_link',
            uri: 'u',
            name: 'n',
            annotations: { audience: ['user', 'cat'] },
          },
          { type: 'video' },
        ],
      },
      [
        { error: null, summary: [{ type: 'resource-link', annotations: { audience: ['user'] } }] },
        { name: 'acp_compaction_content_unknown' },
      ],
    ],
  ])('maps update %#', ([update, events]) => {
    expect(map([update])).toMatchObject(events);
  });

  it('follows a sub-agent from its start to its result', () => {
    const result = {
      status: 'completed',
      content: [{ type: 'content', content: { type: 'text', text: 'Found' } }],
    };
    const events = map([
      call('task', { title: ' Task ', rawInput: { subagent_type: 'scout', prompt: ' ' } }),
      call('inner', { title: 'task', ...inChild('task') }),
      { ...chunk('message', 'deep'), ...inChild('inner') },
      change('task', result),
    ]);

    expect(events[1]).toMatchObject({
      type: 'ChildRunStarted',
      name: 'scout',
      parentToolCallId: 'task',
    });
    expect(events[1]).not.toHaveProperty('prompt');
    expect(events.find(({ type }) => type === 'TextDelta')?.scope).toMatchObject({
      parentChildRunId: 'task',
      depth: 2,
    });
    expect(events.slice(-2)).toMatchObject([
      { type: 'ChildRunCompleted', resultText: 'Found' },
      { type: 'ToolCallResult' },
    ]);
  });

  it('sets apart an update whose tool call lives in two scopes', () => {
    const starts = ['a', 'b'].flatMap((id) => [
      call(id, { title: 'task' }),
      call('same', inChild(id)),
    ]);
    expect(map([...starts, change('same')]).at(-1)?.scope).toMatchObject({
      childRunId: 'orphan:same',
      agentName: 'Sub-agent',
    });
  });

  it('takes the input of a scoped tool call from a permission request only while it has none of its own', () => {
    const mapper = new AcpEventMapper(OPENCODE_CHILD_RUN_STRATEGY);
    const scoped = inChild('task', { toolCallScope: { sessionId: 's', messageId: 'm' } });
    const absorb = () =>
      mapper.absorbScopedPermissionToolSnapshot({ toolCallId: '1', rawInput: { asked: true } });
    map([call('1', scoped)], mapper);

    expect(absorb()).toMatchObject([
      { event: { type: 'ToolCallUpdated', input: { asked: true } }, scope: { childRunId: 'task' } },
    ]);
    map([change('1', { ...scoped, rawInput: { own: true } })], mapper);
    expect(absorb()).toEqual([]);
  });
});

it('lists each affected file once', () => {
  const locations = [{ path: '/a', line: 1 }, { path: '/b' }, { path: '/a', line: 2 }];
  const content = ['/b', ' ', '/c'].map((path) => ({ content: { path } }));
  expect(resolveAffectedResources({ locations, content })).toEqual([
    { path: '/a', line: 2 },
    { path: '/b' },
    { path: '/c' },
  ]);
});

it('drops the unreadable choices of an option', () => {
  const choice = { value: 'a', name: 'A' };
  const option = { id: 'model', name: 'Model', type: 'select', currentValue: 'a' };
  const group = { group: 'g', name: 'G' };
  expect(
    normalizeConfigOption({ ...option, options: [choice, 3, { ...group, options: [choice, {}] }] }),
  ).toEqual({ ...option, options: [choice, { ...group, options: [choice] }] });
});

it('puts a replaced input back into native names, unless that is ambiguous', () => {
  const project = (native: object, replacement: Record<string, unknown>) =>
    projectEngineToolInputReplacement('opencode', 'edit', native, replacement);
  expect(project({ filePath: '/a' }, { file_path: '/b', old_string: 'x', other: 1 })).toEqual({
    filePath: '/b',
    oldString: 'x',
    other: 1,
  });
  expect(() => project({}, { file_path: '/b' })).toThrow(
    'Ambiguous native tool input field: file_path',
  );
  expect(() => project({}, { old_string: 'x', oldString: 'y' })).toThrow(
    'Conflicting native tool input field: oldString',
  );
});

it('checks token counts and ids before they are logged', () => {
  expect([decodeUsage({}), decodeUsage({ input_tokens: 0, other: 1 })]).toEqual([
    undefined,
    { input_tokens: 0 },
  ]);
  expect(() => decodeUsage({ output_tokens: -1 })).toThrow('Invalid lifecycle token count');
  expect(['call_1', '["a","b","c"]', '["a","b"]', 'my salary'].map(diagnosticChildRunId)).toEqual([
    'call_1',
    expect.stringMatching(/^scope:[\da-f]{64}$/),
    undefined,
    undefined,
  ]);
});

it('keeps early events for the first subscriber, and survives a listener that throws', () => {
  const channel = new EngineEventChannel();
  const seen: string[] = [];
  channel.emit(engineEvent('TextStart', { messageId: 'early' }));
  channel.subscribe((event) => {
    seen.push(`first ${event.type}`);
    throw new Error('broken');
  });
  channel.subscribe((event) => seen.push(`second ${event.type}`));
  channel.emit(engineEvent('ThinkingStart', { messageId: 'late' }));
  expect(seen).toEqual(['first TextStart', 'first ThinkingStart', 'second ThinkingStart']);
});
