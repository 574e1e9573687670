import { describe, expect, test } from 'vitest';
import { decodeCloudRecords } from '#main/lib/cloud-tasks/records/decode-records.ts';
import { projectCloudRecords } from '#main/lib/cloud-tasks/records/project-records.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import type { SessionEvent } from '#shared/cloud-sessions/protocol.ts';
import { TurnState } from '#shared/cloud-sessions/turn-state.ts';
import { encodeBrowserTabLabel } from '#shared/messages/browser-tabs.ts';
import { A2UI_MIME_TYPE } from '#shared/embedded-apps/forms.ts';
import { buildImageAttachmentMention } from '#shared/messages/image-mentions.ts';
import type { Message } from '#shared/messages/message.ts';
import { planUpdateFrame, projectArtifactPaths, type SessionFrame } from './frame-records.ts';
import { historyArtifactSourcePolicy, projectHistoryMessagesWithBoundaries } from './history.ts';
import { createProjectionContext } from './projection-context.ts';
import { outboundTurnId, projectTurnTerminalResponse, TurnProjector } from './turn-frames.ts';
import { cleanUserMessageText, projectUserMessageText } from './user-message-text.ts';

const root = '/home/alice/site';
const context = createProjectionContext({
  sessionId: 'task',
  subChatId: 'sub-chat',
  workspaceId: 'ws_1',
  workspaceRoot: root,
  homeDirectory: '/home/alice',
  memoryDirectory: '/home/alice/.agent/memory',
});

type Logged = { frame: SessionFrame; turnId: string };

/** Reads the log as the window for tasks on other computers does. */
function readLog(logged: readonly Logged[]) {
  const state = new TurnState();
  const events = logged.map(({ frame, turnId }, index) => {
    const message = JSON.parse(JSON.stringify(frame)) as Record<string, unknown>;
    const _meta = { event_id: `e${index}`, seq_id: index + 1, turn_id: turnId, created_at: '' };
    state.note({ ...message, _meta } as SessionEvent);
    const { method = null, params, result, error } = message;
    const { update } = (params ?? {}) as { update?: unknown };
    return { eventId: `e${index}`, turnId, raw: message, method, update, result, error };
  });
  const records = decodeCloudRecords(events as unknown as Parameters<typeof decodeCloudRecords>[0]);
  const { messages, turns } = projectCloudRecords(records);
  const parts = messages.map(({ role, parts: own }) => [
    role,
    ...own.map(({ partId: _id, ...part }) => part),
  ]);
  return { parts, turns: Object.fromEntries(turns), status: state.status };
}

function play(events: readonly Record<string, unknown>[], options = context): Logged[] {
  const projector = new TurnProjector();
  return events.flatMap((fields) => {
    const event = { turnId: 'turn', ...fields } as unknown as AgentTurnEvent;
    const turnId = outboundTurnId('turn', options);
    const response = projectTurnTerminalResponse(event, options);
    const frames = [...projector.projectTurnEvent(event, options), ...(response ? [response] : [])];
    return frames.map((frame) => ({ frame, turnId }));
  });
}

const question = (text: string, files: object[] = []) => ({
  type: 'user.message',
  messageId: 'm1',
  message: { text, createdAt: '', fileReferences: files, annotations: [] },
});
const command = { command: `cat ${root}/a.txt /home/alice/b.txt` };
const display = { action: 'run', subject: `${root}/a.txt` };
const call = { id: 'c1', name: 'Bash', parentToolUseId: null, display };
const answer = 'The file is /home/alice/site/a.txt.';

const liveTurn = [
  { type: 'turn.started' },
  question(`Read @[file:local:${root}/a.txt]`),
  { type: 'assistant.delta', segmentId: 's1', text: answer.slice(0, 20) },
  { type: 'assistant.delta', segmentId: 's1', text: answer.slice(20) },
  { type: 'assistant.segment-finalized', segmentId: 's1', segment: { text: answer } },
  { type: 'tool.started', call: { ...call, state: 'input-streaming' } },
  { type: 'tool.updated', call: { ...call, state: 'input-available', input: command } },
  { type: 'tool.completed', callId: 'c1', result: [{ type: 'text', text: `in ${root}` }] },
  { type: 'plan.updated', entries: [{ content: 'Go', priority: 'medium', status: 'pending' }] },
  { type: 'turn.completed', finalText: answer, finalTextId: 's1', durationMs: 5 },
];

const storedTurn = [
  {
    id: 'm1',
    role: 'user',
    parts: [{ type: 'text', text: `Read @[file:local:${root}/a.txt]` }],
    metadata: {},
  },
  {
    id: 'm2',
    role: 'assistant',
    parts: [
      { type: 'text', text: answer, id: 's1' },
      {
        type: 'tool-Bash',
        toolCallId: 'c1',
        toolName: 'Bash',
        state: 'output-available',
        display,
        input: command,
        output: [{ type: 'text', text: `in ${root}` }],
      },
      {
        type: 'tool-TodoWrite',
        toolCallId: 'c2',
        toolName: 'TodoWrite',
        state: 'output-available',
        input: { todos: [{ content: 'Go' }] },
      },
    ],
    metadata: { status: 'completed' },
  },
] as unknown as Message[];

function logHistory(
  messages: readonly Message[],
  paths: Parameters<typeof projectHistoryMessagesWithBoundaries>[2] = [],
) {
  const { frames, messageFrameEnds, messageTurnIds } = projectHistoryMessagesWithBoundaries(
    messages,
    context,
    paths,
  );
  return frames.map((frame, index) => {
    const owner = messageFrameEnds.findIndex((end) => index < end);
    return { frame, turnId: messageTurnIds.at(owner)! };
  });
}

const shownTurn = [
  [
    'user',
    { type: 'text', text: 'Read ' },
    {
      type: 'resource',
      resourceId: 'dovri-artifact://ws_1/a.txt',
      name: 'a.txt',
      mediaType: 'text/plain',
    },
  ],
  [
    'assistant',
    { type: 'text', text: 'The file is ./a.txt.' },
    {
      type: 'tool-invocation',
      toolCallId: 'c1',
      toolName: 'Bash',
      state: 'success',
      display: { action: 'run', subject: './a.txt' },
      toolInputText: '{"command":"cat ./a.txt ~/b.txt"}',
      outputText: 'in .',
    },
    { type: 'plan', entries: [{ text: 'Go', state: 'pending' }] },
  ],
];

test('a turn looks the same in another window, whether it is followed or read later', () => {
  expect(readLog(play(liveTurn))).toEqual({
    parts: shownTurn,
    turns: { turn: { state: 'completed' } },
    status: 'idle',
  });
  expect(readLog(logHistory(storedTurn))).toEqual({
    parts: shownTurn,
    turns: { 'hist-m1': { state: 'completed' } },
    status: 'idle',
  });
  expect(readLog(play(liveTurn.slice(0, -1))).status).toBe('running');
});

test('a turn has the id of the request that a phone has sent', () => {
  const failed = { type: 'turn.failed', error: { message: 'No file /home/alice/x' } };
  const events = [{ type: 'turn.started' }, question('Go'), failed];
  const error = { code: -32_603, message: 'No file ~/x' };
  const byPhone = play(events, { ...context, promptRequestId: 7, promptUserMessageId: 'm1' });
  expect(byPhone.at(-1)?.frame).toEqual({ jsonrpc: '2.0', id: 7, error });
  expect(byPhone[0]?.frame).toMatchObject({
    params: { _meta: { dovri: { userMessageId: 'm1' } } },
  });
  expect(readLog(byPhone)).toMatchObject({
    turns: { 7: { state: 'failed', error } },
    status: 'error',
  });
  expect(play(events).at(-1)?.frame).toMatchObject({ id: 'turn', error });
});

test('frames say which message and text they belong to', () => {
  const metaOf = (events: readonly object[]) =>
    play(events as Record<string, unknown>[]).map(({ frame }) =>
      'params' in frame ? (frame.params!._meta as { dovri: object }).dovri : undefined,
    );
  const [started, prompt, text] = metaOf(liveTurn);
  expect(started).toEqual({ direction: 'update', subChatId: 'sub-chat' });
  expect(prompt).toMatchObject({ userMessageId: 'm1' });
  expect(text).toMatchObject({ result_view: { version: 1, text_id: 's1' } });
  expect(metaOf(liveTurn).at(-2)).toMatchObject({
    result_view: { version: 1, complete: true, text_id: 's1', duration_ms: 5 },
  });
  const cutOff = { ...liveTurn.at(-1), resultViewComplete: false };
  expect(metaOf([liveTurn[0]!, cutOff])[1]).not.toHaveProperty('result_view');
});

test('a message into the running turn joins its question, and what comes late is left out', () => {
  const late = { type: 'tool.completed', callId: 'c9', result: 'x' };
  expect(play([late])).toEqual([]);
  const log = play([{ type: 'turn.started' }, question('One'), question('Two'), late]);
  expect(log.map(({ frame }) => ('method' in frame ? frame.method : ''))).toEqual([
    'session/update',
    'session/prompt',
    'session/update',
  ]);
  const texts = ['One', 'Two'].map((text) => ({ type: 'text', text }));
  expect(readLog(log)).toMatchObject({ parts: [['user', ...texts]], status: 'running' });
});

test('a form is announced, because it has to be filled in at the computer', () => {
  const ui = { resourceUri: 'a2ui://app/form', mimeType: A2UI_MIME_TYPE };
  const output = { content: [{ type: 'text', text: 'Asked' }], _meta: { ui } };
  const live = play([
    { type: 'turn.started' },
    { type: 'form.available', form: { toolCallId: 'f' } },
  ]);
  const part = { type: 'tool-Ask', toolCallId: 'f', state: 'output-available', input: {}, output };
  const answered = {
    id: 'm2',
    role: 'assistant',
    parts: [part],
    metadata: {},
  } as unknown as Message;
  for (const log of [live, logHistory([answered])]) {
    const [{ frame }] = log.slice(-1) as [Logged];
    expect(frame).toMatchObject({
      params: { update: { _meta: { dovri: { signal: 'form_available', toolUseId: 'f' } } } },
    });
  }
});

describe('history', () => {
  const artifact = (path: string, more: object = {}) => ({
    type: 'artifact',
    artifactId: path,
    disposition: 'published',
    mediaType: 'file',
    state: 'output-available',
    path: `${root}/${path}`,
    ...more,
  });
  const present = (toolCallId: string, path: string, more: object = {}) => ({
    type: 'tool-nuvikwork_file_present_files',
    toolName: 'nuvikwork_file_present_files',
    toolCallId,
    state: 'output-available',
    input: { files: [`${root}/${path}`] },
    ...more,
  });
  const messageOf = (parts: object[], metadata: object = {}) =>
    ({ id: 'm2', role: 'assistant', parts, metadata }) as unknown as Message;
  const linksIn = (log: readonly Logged[]) =>
    log.flatMap(({ frame }) => /"uri":"([^"]+)"/.exec(JSON.stringify(frame))?.[1] ?? []);

  test('shows the pictures and files that the user has attached', () => {
    const parts = [
      { type: 'text', text: 'Look' },
      { type: 'data-image', data: { filePath: '/home/alice/photo.png' } },
      { type: 'data-file', data: { filePath: `${root}/notes.txt` } },
    ];
    const question = { id: 'm1', role: 'user', parts, metadata: {} } as unknown as Message;
    const [{ frame }] = logHistory([question]) as [Logged];
    const { prompt } = ('params' in frame && frame.params) as { prompt: Record<string, string>[] };
    expect(prompt.map(({ text, name }) => text ?? name)).toEqual([
      'Look',
      'photo.png',
      'notes.txt',
    ]);
  });

  test('shows each file once, and none that is outside of the workspace', () => {
    const answerWithFiles = messageOf([
      present('p1', 'same.txt'),
      artifact('same.txt', { sourceToolCallId: 'p1' }),
      present('p2', 'nested.txt', { parentToolUseId: 'agent' }),
      present('p3', 'own parent.txt', { parentToolUseId: 'p3' }),
      artifact('found.txt', { disposition: 'discovered' }),
      artifact('', { path: '/etc/passwd' }),
      {
        type: 'tool-Shot',
        toolCallId: 's',
        state: 'call',
        imagePaths: [{ path: `${root}/a.png` }],
      },
    ]);
    const paths = [
      { path: `${root}/2.txt`, messageId: 'm2' },
      { path: `${root}/1.txt`, messageId: 'm2' },
      { path: `${root}/a.png`, messageId: 'm1' },
      `${root}/last.txt`,
      '/home/alice/secret.txt',
    ];
    const log = logHistory([storedTurn[0]!, answerWithFiles], paths);
    const uris = ['a.txt', 'a.png', 'same.txt', 'own%20parent.txt', '2.txt', '1.txt', 'last.txt'];
    expect(linksIn(log)).toEqual(uris.map((name) => `dovri-artifact://ws_1/${name}`));
    expect(readLog(log).parts.at(-1)).toContainEqual(
      expect.objectContaining({ type: 'resource', name: 'same.txt' }),
    );
    expect(historyArtifactSourcePolicy(answerWithFiles.parts)).toEqual({
      nestedToolIds: new Set(['p2']),
      publishedToolIds: new Set(['p1', undefined]),
      discoveryToolIds: new Set([undefined]),
    });
  });

  test.each([
    [{ status: 'failed' }, [{ type: 'error', errorText: 'Full: /home/alice' }], 'Full: ~'],
    [{ taskStatus: 'interrupted' }, [], 'interrupted'],
    [{ status: 'cancelled' }, [], 'cancelled'],
  ])('tells how a turn with %j has ended', (metadata, parts, expected) => {
    const log = logHistory([storedTurn[0]!, messageOf(parts, metadata)]);
    expect(JSON.stringify(log.at(-1)?.frame)).toContain(`"${expected}"`);
    expect(readLog(log).status).not.toBe('running');
  });

  test('long texts are sent in pieces that the log can join', () => {
    const text = '文😀\n'.repeat(10_000);
    const updates = logHistory([
      messageOf([
        { type: 'text', text },
        { type: 'text', text: ' ' },
      ]),
    ]).map(({ frame }) => 'params' in frame && (frame.params?.update as Record<string, object>));
    const long = updates.slice(0, -1) as { content: { text: string }; _meta: object }[];
    expect(long.map(({ content }) => content.text).join('')).toBe(text);
    expect(long.map(({ _meta }) => _meta)).toEqual(
      long.map((_, chunk_index) => ({
        target_event_id: 'hist-m2#0',
        atom_id: 'hist-m2#0',
        chunk_index,
      })),
    );
  });
});

test('what the user has written keeps its order, without the places of files', () => {
  const image = buildImageAttachmentMention(`${root}/p.png`);
  const file = '@[file:external:/home/alice/tax.pdf]';
  const blocks = projectUserMessageText(`a ${file} b ${file}${image}${image} c`, context);
  expect(blocks.map((block) => block.text ?? block.name)).toEqual([
    'a ',
    'tax.pdf',
    ' b ',
    'p.png',
    'p.png',
    ' c',
  ]);
  expect(JSON.stringify(blocks)).not.toContain('alice');
});

const tab = encodeBrowserTabLabel({ title: 'In /home/alice', origin: 'https://a.example' });

test.each([
  ['@[folder:local:/work/proj/]', '@[folder:external:proj]'],
  ['@[folder:local:/]', ''],
  [`@[browser-tab:chrome:3:${tab}]`, '@[browser-tab:chrome:3:@https%3A%2F%2Fa.example:In%20~]'],
  [`@[browser-tab:chrome:3a:${tab}]`, 'In ~'],
  ['@[task:t-1:Tidy /home/alice]', '@[task:t-1:Tidy ~]'],
  ['@[task:t 1:Tidy]', 'Tidy'],
  ['@[skill:pdf]', '@[skill:pdf]'],
  ['@[agent:helper]', 'agent:helper'],
])('the mention %s is sent as "%s"', (text, expected) => {
  expect(cleanUserMessageText(`See ${text}.`, context)).toBe(`See ${expected}.`);
});

test('plans name their steps, and a plan file its place in the workspace', () => {
  const entry = { content: 'Same', priority: 'medium', status: 'pending' } as const;
  const { entries } = planUpdateFrame([entry, entry, entry], context).params!.update as {
    entries: { _meta: { dovri: { planEntryKey: string } } }[];
  };
  const [key, ...repeated] = entries.map(({ _meta }) => _meta.dovri.planEntryKey);
  expect(repeated).toEqual([`${key}-1`, `${key}-2`]);
});

test('only files in the workspace get a link', () => {
  const paths = [
    'a b.txt',
    `${root}/a b.txt`,
    `${root}/../x`,
    root,
    '',
    '/etc/passwd',
    `${root}-old/x`,
  ];
  expect(projectArtifactPaths(paths, context)).toHaveLength(1);
});
