import { expect, test } from 'vitest';
import { createTranslator } from '#shared/locale/translate.ts';
import { describeApiError } from '#shared/messages/api-error-texts.ts';
import { remoteArtifactUri } from './artifact-uris.ts';
import {
  decodeCloudConfirmation,
  decodeCloudPermission,
  decodeCloudQuestion,
  decodeConfirmationClose,
  permissionDescription,
} from './interactions.ts';
import { type CloudEvent, decodeCloudRecords } from './decode-records.ts';
import { projectCloudRecords } from './project-records.ts';
import {
  cloudToolIdentity,
  projectRemoteTodoEntries,
  remoteAwarenessFile,
  remoteToolUsage,
  scriptPublication,
} from './tool-calls.ts';

const textContent = (text: unknown) => [{ type: 'content', content: { type: 'text', text } }];

test('questions are read in the current and the earlier form', () => {
  const ask = (question: object, call: object = { title: 'question' }) =>
    decodeCloudQuestion({
      toolCall: { toolCallId: 'q', rawInput: { questions: [question] }, ...call },
    });
  const current = {
    question: 'Go?',
    header: 'Go',
    options: [{ label: 'Yes', description: 'Now' }],
    multiSelect: false,
    allowCustomInput: true,
  };
  const earlier = { question: 'Go?', header: 'Go', multiple: true, custom: false };
  expect(ask(current)?.questions).toEqual([current]);
  expect(ask(earlier)?.questions).toMatchObject([
    { options: [], multiSelect: true, allowCustomInput: false },
  ]);
  expect(ask(current, { title: 'Bash' })).toBeUndefined();
  expect(ask(current, { toolCallId: 'x'.repeat(257), title: 'question' })).toBeUndefined();
  expect(ask({ question: 'Go?' })).toBeUndefined();
});

test.each([
  ['danger', { command: 'rm a' }, undefined],
  ['info', {}, undefined],
  ['danger', {}, 'permission'],
  ['info', { command: 'ls' }, 'network'],
])('a permission is shown as %s for %j of the kind %s', (variant, rawInput, permissionKind) => {
  const toolCall = {
    toolCallId: 'c',
    title: 'Bash',
    rawInput,
    _meta: { dovri: { permissionKind } },
  };
  expect(decodeCloudPermission({ toolCall })).toMatchObject({ toolName: 'Bash', variant });
});

test('nothing can be approved that is not described completely', () => {
  const options = [
    { optionId: 'a', kind: 'allow_always' },
    { optionId: 'b', kind: 'allow_once' },
    { optionId: 'c', kind: 'reject_once' },
  ];
  const ask = (content: unknown, offered = options, rawInput?: object) =>
    decodeCloudConfirmation(
      { toolCall: { toolCallId: 'c', title: 'Publish', content, rawInput }, options: offered },
      'r',
    );
  expect(ask(textContent('To a.org'))).toMatchObject({
    description: 'To a.org',
    allowOptionId: 'b',
    denyOptionId: 'c',
  });
  expect(ask([...textContent('Dear Eve'), ...textContent('To: Eve\nFiles: a')])).toMatchObject({
    description: 'Dear Eve',
    notes: 'To: Eve\nFiles: a',
  });
  expect(ask([{ type: 'diff' }])).toBeUndefined();
  expect(ask(undefined, options.slice(0, 2))).toBeUndefined();
  expect(ask(undefined, options, { folder: 'a' })?.description).toContain('"folder": "a"');
  expect(ask(undefined, options, { folder: 'a'.repeat(32_769) })).toBeUndefined();
  expect(() => permissionDescription(textContent('x'.repeat(32_769)))).toThrow('content limit');
  // oxlint-disable-next-line no-sparse-arrays
  expect(() => permissionDescription([,])).toThrow('Invalid permission content');
});

test.each([
  ['resolved', 'rejected', 'rejected'],
  ['cancelled', 'approved', 'approved'],
  ['timed_out', 'approved', 'timed_out'],
  ['resolved', undefined, 'resolved'],
  ['pending', undefined, undefined],
])(
  'a request with the status %s and the outcome %s is %s',
  (confirmationStatus, outcome, state) => {
    const dovri = { confirmationId: 'r', confirmationStatus, permission: { outcome } };
    const update = { sessionUpdate: 'session_info_update', _meta: { dovri } };
    expect(decodeConfirmationClose(update)?.state).toBe(state);
  },
);

test.each([
  ['Skill', { skill: 'pdf' }, { kind: 'skill', name: 'pdf' }],
  ['mcp__mail__search', {}, { kind: 'connector', name: 'mail', tool: 'search' }],
  [
    'mcp__nk-builtin__nuvikwork_mcp_tool_call',
    { toolName: 'mcp__mail__send' },
    { kind: 'connector', name: 'mail', tool: 'send' },
  ],
  ['mcp__nk-builtin__nuvikwork_mcp_tool_list', {}, undefined],
  ['mcp__nk-builtin__nk_run', {}, { kind: 'connector', name: 'devizovev_connector' }],
  [
    'mcp__nk-builtin__browser_open',
    {},
    { kind: 'connector', name: 'builtin_browser', tool: 'browser_open' },
  ],
  ['mcp__nk-builtin__memory', {}, undefined],
  ['Bash', {}, undefined],
])('%s with %j uses %j', (toolName, input, usage) => {
  expect(remoteToolUsage(toolName, input)).toEqual(usage);
});

test.each([
  ['Write', { file_path: 'USER.md' }, '', 'USER.md'],
  ['Edit', { file_path: 'notes/USER.md' }, '', undefined],
  ['memory', { target: 'daily' }, '{"success":true,"date":"2026-01-02"}', 'memory/2026-01-02.md'],
  ['memory', { target: 'daily' }, { success: true }, 'memory/daily.md'],
  ['memory', { target: 'user' }, { success: false }, undefined],
])('%s of %j with the result %j changes the memory file %s', (toolName, input, result, file) => {
  expect(remoteAwarenessFile(toolName, input, result)).toBe(file);
});

test('a tool has no name if engines disagree', () => {
  const named = (_meta: object) => cloudToolIdentity({ _meta });
  const [read, write] = [{ toolName: 'Read' }, { toolName: 'Write' }];
  expect(named({ toolName: 'Read', claudeCode: read })).toBe('Read');
  expect(named({ toolName: 'Read', claudeCode: write })).toBeUndefined();
  expect(named({ TelkRunCC: read, claude_code: read })).toBe('Read');
  expect(named({ TelkRunCC: read, claudeCode: write })).toBeUndefined();
  expect(named({ toolName: 'a\nb' })).toBeUndefined();
});

test.each([
  ['dovri-artifact://task/a%20b.txt', true],
  ['dovri-artifact://task/a%2Fb', false],
  ['dovri-artifact://task', false],
  ['dovri-artifact://task/%2E./a', false],
  ['dovri-artifact://task/a:b', true],
  ['dovri-artifact://task/a?b', false],
  ['dovri-artifact://user@task/a', false],
  ['https://task/a', false],
])('%s names a file of a remote task: %s', (uri, isRemote) => {
  expect(remoteArtifactUri(uri)).toBe(isRemote ? uri : undefined);
});

test('a page is shown only as its command has reported it', () => {
  const report = (url: string) =>
    `Built\n=== Published ===\nURL:  ${url} \nVersion: 2\nDeployment: d\n`;
  const publish = (output: string, command = 'pages publish .') =>
    scriptPublication('Bash', { command }, output);
  const page = { domain: 'b.example', url: 'https://b.example/x', version: '2' };
  const both = report('https://a.example') + report(page.url);
  expect(publish(both)).toEqual(page);
  expect(publish(JSON.stringify({ exitCode: 0, stdout: 'Done', stderr: both }))).toEqual(page);
  expect(publish(JSON.stringify({ exitCode: 1, stdout: both }))).toBeUndefined();
  expect(publish(both, 'cat log.txt')).toBeUndefined();
  expect(publish(report('https://bank.example@b.example'))).toBeUndefined();
  expect(publish(report('http://b.example'))).toBeUndefined();
  expect(publish(both.slice(0, -'Deployment: d\n'.length))).toBeUndefined();
});

test('a to-do list is shown only as a whole', () => {
  const todos = [
    { content: ' one ', status: 'in_progress' },
    { content: 'two', status: 'later' },
  ];
  expect(projectRemoteTodoEntries({ todos })).toEqual([
    { text: 'one', state: 'running' },
    { text: 'two', state: 'unknown' },
  ]);
  expect(projectRemoteTodoEntries({ todos: [...todos, { content: ' ' }] })).toBeUndefined();
});

test.each([
  ['authentication-required', 'own-model-server', 401, 'Your model’s server refused the API key'],
  ['credit-exhausted', 'zezezizi-result', 402, 'You’re out of credits'],
  ['rate-limited', 'zezezizi-result', 429, 'Too many requests'],
  ['protocol-error', 'zezezizi-result', undefined, undefined],
  ['unknown', 'zezezizi-result', undefined, undefined],
])('explains a turn that failed with "%s" of "%s"', (kind, namespace, httpStatus, title) => {
  const failure = { schemaVersion: 1, kind, message: 'No', source: { namespace, httpStatus } };
  const error = { code: -32603, message: 'No', data: { nuvikwork: { failure } } };
  const response = { eventId: 'e', turnId: 't', method: null, error, raw: { id: 't' } };
  const [record] = decodeCloudRecords([response]);
  const { explanation } = record?.kind === 'response' ? record.error! : {};
  const texts = explanation && describeApiError(createTranslator('en'), explanation);
  expect(texts?.title).toBe(title);
});

test('an interrupted turn leaves no open question and no running tool, and says why it failed', () => {
  let last = 0;
  const event = (raw: Record<string, unknown>, turnId = 't'): CloudEvent => ({
    eventId: `e${++last}`,
    turnId,
    method: (raw.method as string | undefined) ?? null,
    update: (raw.params as { update?: Record<string, unknown> } | undefined)?.update,
    error: raw.error as CloudEvent['error'],
    raw,
  });
  const update = (fields: object) =>
    event({ method: 'session/update', params: { update: fields } });
  const todo = (status: string) =>
    update({
      sessionUpdate: 'tool_call',
      toolCallId: `todo-${status}`,
      title: 'TodoWrite',
      rawInput: { todos: [{ content: 'one', status }] },
    });
  const childRun = { childRunId: 'c' };
  const chunk = { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text: 'hidden' } };
  const link = { type: 'resource_link', name: 'a.txt', uri: '/output/a.txt' };
  const error = { code: -32603, message: 'interrupted' };
  const events = [
    event({
      id: 't',
      method: 'session/prompt',
      params: { prompt: [{ type: 'text', text: 'Go' }] },
    }),
    todo('pending'),
    update({ ...chunk, _meta: { nuvikwork: { childRun } } }),
    update({ sessionUpdate: 'tool_call', toolCallId: 'c', title: 'Bash', status: 'in_progress' }),
    todo('completed'),
    update({ sessionUpdate: 'hologram' }),
    update({ sessionUpdate: 'agent_message_chunk', content: link }),
    event({ id: 'r', method: 'session/request_permission', params: {} }),
  ];
  expect(projectCloudRecords(decodeCloudRecords(events)).activeInteractions).toHaveLength(1);
  const ended = [...events, event({ id: 't', error })];
  const { messages, turns, activeInteractions } = projectCloudRecords(decodeCloudRecords(ended));
  expect(activeInteractions).toEqual([]);
  expect(turns.get('t')).toEqual({ state: 'failed', error });
  expect(messages[1]!.parts).toMatchObject([
    { type: 'plan', entries: [{ text: 'one', state: 'completed' }] },
    { type: 'tool-invocation', toolName: 'Bash', state: 'unknown' },
    { type: 'notice', code: 'UNSUPPORTED_CONTENT' },
    { type: 'resource', name: 'a.txt', resourceId: '/output/a.txt' },
    { type: 'notice', code: 'UNSUPPORTED_INTERACTION' },
  ]);
});
