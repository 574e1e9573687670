import { expect, it } from 'vitest';
import {
  applyReflectionCalls,
  summarizeReflectionActions,
  toReflectionToolCalls,
} from './reflection-actions.ts';
import { buildReflectionPrompt, parseReflectionReport } from './reflection-prompt.ts';
import { createPreReflectionSnapshot, validatePostReflection } from './retention-check.ts';
import { ReflectionRetryWindow } from './retry-window.ts';

const words = (count: number, from = 0): string[] =>
  Array.from({ length: count }, (_, index) => `fact${from + index}`);

it.for([
  // The fewer entries are left, the more words may be gone.
  { kept: 66, entries: 10, isAccepted: true },
  { kept: 64, entries: 10, isAccepted: false },
  { kept: 79, entries: 30, isAccepted: false },
  { kept: 80, entries: 30, isAccepted: true },
])('accepts $kept of 100 words in $entries of 20 entries: $isAccepted', (scenario) => {
  const { kept, entries, isAccepted } = scenario;
  const snapshot = { keyTokens: new Set(words(100)), numbers: new Set<string>(), entryCount: 20 };
  const after = Array.from({ length: entries }, (_, index) =>
    index ? '-' : words(kept).join(' '),
  );
  const refusal = validatePostReflection(snapshot, after, []);
  expect(refusal === null).toBe(isAccepted);
});

it.each([
  ['Tax office: 040 4711 0815', 'The tax office has a telephone', 'The number 40 is missing'],
  [
    'Meyer in Hamburg has paid the first invoice for heating, water, cleaning and electricity on 2026-05-01',
    'Meyer in Hamburg has paid the first invoice for heating, water, cleaning and electricity on 2026-5-1',
    null,
  ],
  [
    'Portal of Meyer, whose password is Hunter2-Blue!',
    'Portal of Meyer, whose password is known',
    null,
  ],
])('after "%s", "%s" is judged %j', (before, after, expected) => {
  expect(validatePostReflection(createPreReflectionSnapshot([before]), [after], [])).toBe(expected);
});

it('says why a result was refused', () => {
  const snapshot = { keyTokens: new Set(words(4)), numbers: new Set<string>(), entryCount: 2 };
  expect(validatePostReflection(snapshot, ['fact0'], [])).toBe(
    'token_retain_rate=0.250 < 0.650 (retained=1/4, entries: 2→1, threshold adjusted from 0.8)',
  );
});

it('reads only the first report and counts a removal with an addition elsewhere as a move', () => {
  expect(
    parseReflectionReport(
      'merged: 9 <REFLECTION_REPORT> merged: 2\ndeleted:1\nsummary:  Tidy \n</REFLECTION_REPORT><REFLECTION_REPORT>merged: 7</REFLECTION_REPORT>',
    ),
  ).toMatchObject({ merged: 2, deleted: 1, movedToUser: 0, summary: 'Tidy' });
  expect(parseReflectionReport('done')).toBeNull();

  const ok = '{"success":true}';
  const calls = toReflectionToolCalls([
    {
      name: 'memory',
      input: { action: 'add', target: 'user', content: 'Likes green tea very much' },
      resultText: ok,
    },
    {
      name: 'memory',
      input: { action: 'remove', target: 'memory', old_text: 'Likes green tea very m' },
      resultText: ok,
    },
    {
      name: 'memory',
      input: { action: 'replace', target: 'memory', old_text: 'Plan', content: 'Plan B' },
      resultText: ok,
    },
    {
      name: 'memory',
      input: { action: 'remove', target: 'memory', old_text: 'X' },
      resultText: '{"success":false}',
    },
    { name: 'other', input: {}, resultText: ok },
  ]);
  expect(summarizeReflectionActions(calls)).toEqual({
    added: 1,
    merged: 1,
    removed: 0,
    movedToUser: 1,
    movedToMemory: 0,
    deduplicated: 0,
    failed: 1,
  });
  const before = { memory: ['Likes green tea very much', 'Plan A'], user: [] };
  expect(applyReflectionCalls(before, calls)).toEqual({
    memory: ['Plan B'],
    user: ['Likes green tea very much'],
  });
});

it('lists both files for the model', () => {
  const prompt = buildReflectionPrompt('user', ['A'], [], 10, 100, 0, 0, ['pdf - Reads PDFs']);
  expect(prompt).toContain('Target file this round: USER.md\nCurrent usage: 0 / 0 bytes (0%).');
  expect(prompt).toContain('Full MEMORY.md entries (indexed):\n[0] A\n');
  expect(prompt).toContain('Full USER.md entries (indexed):\n(empty)\n');
});

it('stops after three failures of one model until a day has passed', () => {
  let stored: unknown = null;
  const storage = { read: () => stored, write: (state: unknown) => void (stored = state) };
  const open = () => new ReflectionRetryWindow(storage);
  const day = 24 * 60 * 60_000;
  const window = open();
  for (const now of [1000, 2000, 3000, 4000]) window.recordReflectionFailure('a', now);
  expect(stored).toMatchObject({ failureCount: 3, windowStartedAt: 1000, lastFailureAt: 4000 });
  expect(open().checkReflectionRetryAllowed('a', 5000)).toEqual({
    allowed: false,
    failureCount: 3,
    blockedUntil: 1000 + day,
  });
  const blocked = stored;
  expect(open().checkReflectionRetryAllowed('b', 5000)).toMatchObject({
    allowed: true,
    resetReason: 'route_changed',
  });
  stored = blocked;
  expect(open().checkReflectionRetryAllowed('a', 1000 + day).resetReason).toBe('window_expired');
  // The clock was set back, and an earlier version wrote the state.
  for (const invalid of [blocked, { ...(blocked as object), executionEpoch: 'older' }]) {
    stored = invalid;
    expect(open().checkReflectionRetryAllowed('a', 2000)).toEqual({
      allowed: true,
      failureCount: 0,
    });
    expect(stored).toBeNull();
  }
});
