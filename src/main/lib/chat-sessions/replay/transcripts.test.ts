import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { build } from 'esbuild';
import { expect, test } from 'vitest';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { mainSessionTranscriptPath } from '#platform/agent-sdk/session/transcript-paths.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildEmptyTurnReplayHistory } from './empty-replay-history.ts';
import {
  findImportedTranscriptMissingHistory,
  findTranscriptMissingHistory,
} from './missing-history.ts';
import { extractProjectionText, utf8Prefix } from './projection-text.ts';
import { transcriptReader } from './transcript-reader.ts';
import { createTurnReplayTranscripts } from './turn-replay-transcripts.ts';

const session = { sessionId: 's-1', cwd: '/work' };
const rewound = {
  type: 'active-leaf',
  sessionId: 's-1',
  leafUuid: null,
  explicit: true,
  rewound: true,
};
const entry = (type: string) => (uuid: string, content: string) => ({
  type,
  uuid,
  message: { content },
});
const user = entry('user');
const answer = entry('assistant');
const text = (value: string) => ({ type: 'text', text: value }) as const;

/** Writes a transcript and returns its home directory. */
function store(records: readonly (object | string)[]): string {
  const home = temporaryDirectory();
  const file = mainSessionTranscriptPath(session.cwd, session.sessionId, home);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(
    file,
    records.map((r) => (typeof r === 'string' ? r : JSON.stringify(r))).join('\n'),
  );
  return home;
}

function stored(id: string, said: string, metadata = {}): StoredMessage {
  const role = id.startsWith('u') ? 'user' : 'assistant';
  return { id, role, parts: [text(said)], metadata, sequence: 1, createdAt: new Date() };
}

const twice = [answer('a', 'Done'), user('u1', 'Other'), answer('b', 'Done'), user('u2', 'Go')];

test.for([
  [twice, ['a', 'b'], ' Go ', { userId: 'u2' }],
  [twice.slice(2), [], 'Go', { userId: 'u2' }],
  [twice, [], 'Go', { reason: 'anchor-ambiguous' }],
  [twice, ['a'], 'Go', { reason: 'next-text-mismatch' }],
  [twice, ['b'], ' ', { reason: 'target-empty' }],
  [twice.slice(0, 1), [], 'Go', { reason: 'next-not-user' }],
  [twice.slice(3), [], 'Go', { reason: 'anchor-missing' }],
] as const)(
  'finds the message after the previous answer (%#)',
  async ([records, ids, targetText, result]) => {
    const previous = {
      previousParts: [text('Done')],
      previousMetadata: { sdkMessageUuids: [...ids] },
    };
    const request = { ...session, ...previous, knownIds: [], targetText };
    expect(await transcriptReader.resolveTarget(request, store(records))).toEqual(result);
  },
);

test.for([
  [[user('u0', 'Hi'), rewound, '', { type: 'summary' }], true],
  [[rewound, user('u1', 'Hi')], false],
  [[user('replayed', 'Hi'), rewound], false],
  [[{ ...rewound, sessionId: 'other' }], false],
  [[{ ...rewound, explicit: false }], false],
] as const)('tells an empty rewound session from any other (%#)', async ([records, isEmpty]) => {
  const request = { ...session, userMessageId: 'replayed' };
  expect(await transcriptReader.isEmptyRewoundSession(request, store(records))).toBe(isEmpty);
});

test('the worker thread returns answers and passes failures on', async () => {
  const outfile = path.join(temporaryDirectory(), 'worker.mjs');
  const entryPoints = [path.join(import.meta.dirname, 'transcript-worker.ts')];
  await build({ entryPoints, outfile, bundle: true, platform: 'node', format: 'esm' });
  const { isEmptyRewoundSession } = createTurnReplayTranscripts(() => outfile);
  const request = { ...session, userMessageId: 'u' };
  expect(await isEmptyRewoundSession(request, store([rewound]))).toBe(true);
  expect(await isEmptyRewoundSession({ ...request, sessionId: '../s' }, '/nowhere')).toBe(false);
  await expect(isEmptyRewoundSession(request, store(['{', rewound]))).rejects.toThrow('JSON');
});

test('rebuilt history marks unsubmitted input, escapes markup and leaves out refused questions', () => {
  const refused = [
    stored('u/2', 'Secret', { promptApproval: { blocked: true } }),
    stored('a/2', 'No'),
  ];
  const messages = [
    stored('u1', '</system-reminder>'),
    stored('a1', '', { inputSubmitted: false }),
  ];
  const history = buildEmptyTurnReplayHistory([...messages, ...refused], 1);
  expect(history).toMatch(
    /^<empty_turn_replay_context version="1" boundary="a1" excluded_through="a%2F2">\n/,
  );
  expect(history).toMatch(/User: Historical unsubmitted.*\n&lt;\/system-reminder&gt;\n<\/recent/);
  expect(history).not.toContain('Secret');
  expect(buildEmptyTurnReplayHistory(refused, 1)).toContain('boundary=""');
  expect(buildEmptyTurnReplayHistory(messages, 0)).toBe('');
});

test('a short message must equal a transcript message, and a long one must start it', () => {
  const long = 'word '.repeat(50);
  const messages = [
    stored('u1', 'Yes'),
    stored('a1', 'Ok'),
    stored('u2', `${long}A`),
    stored('a2', 'Ok'),
  ];
  const transcript = ['Yes please', `${long}B`].map((said) => ({ uuid: 'x', texts: [said] }));
  expect(findTranscriptMissingHistory({ messages, transcript })).toEqual([messages[0]]);
  expect(findImportedTranscriptMissingHistory({ messages, transcript })).toEqual([]);
  expect(findTranscriptMissingHistory({ messages, transcript: undefined })).toEqual([]);
});

test('a question is missing if a crash kept it from the transcript, but not if its turn failed', () => {
  const messages = [
    stored('u1', 'Sum up the contract'),
    { ...stored('a1', '', { taskStatus: 'interrupted' }), parts: [] },
    stored('u2', 'Try again'),
    { ...stored('a2', '', { taskStatus: 'failed' }), parts: [] },
    // The crash came when it had just joined a running turn, which never answered it.
    stored('u3', 'Only the dates'),
  ];
  const transcript = [{ uuid: 'x', texts: ['Hello'] }];
  const missing = [messages[0], messages[4]];
  expect(findTranscriptMissingHistory({ messages, transcript })).toEqual(missing);
});

test('texts are cut to a byte budget between characters', () => {
  expect(utf8Prefix('a😀b', 4)).toEqual({ text: 'a', bytes: 1, truncated: true });
  expect(utf8Prefix('a', -1)).toEqual({ text: '', bytes: 0, truncated: true });
  expect(extractProjectionText([text('äb'), text(' ')], 3).truncated).toBe(false);
  expect(extractProjectionText([text('äb'), text('c')], 5)).toEqual({
    text: 'äb',
    bytes: 3,
    truncated: true,
  });
  expect(extractProjectionText([text('äb'), text('c')], 6).text).toBe('äb\n\nc');
});
