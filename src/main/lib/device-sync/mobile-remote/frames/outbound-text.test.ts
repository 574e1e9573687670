import { expect, test } from 'vitest';
import {
  cutUncleanText,
  MAX_CARRY_LENGTH,
  SegmentBodyRedactor,
  splitForOutbound,
  truncateForOutbound,
} from './outbound-text.ts';
import { createProjectionContext } from './projection-context.ts';

const { clean } = createProjectionContext({
  sessionId: 'task',
  subChatId: 'sub-chat',
  workspaceId: 'ws_1',
  workspaceRoot: '/home/alice/projects/site',
  homeDirectory: '/home/alice',
  memoryDirectory: '/home/alice/.agent/memory',
}).redact;

/** Matches one half of a surrogate pair. */
const half = /\p{Surrogate}/u;

test('a text is cut in the middle, between whole characters', () => {
  expect(truncateForOutbound('x'.repeat(100), 100)).toBe('x'.repeat(100));
  for (let limit = 0; limit < 100; limit++) {
    const cut = truncateForOutbound('😀'.repeat(50), limit);
    const [marker, omitted] = /⟨truncated (\d+) characters⟩/.exec(cut) ?? [''];
    expect(cut).not.toMatch(half);
    expect(cut.length).toBeLessThanOrEqual(Math.max(limit, marker.length));
    expect(Number(omitted) + cut.length - marker.length).toBe(100);
  }
});

test('a text that was cut before still tells how long it was', () => {
  const cut = truncateForOutbound(truncateForOutbound('x'.repeat(1e6), 1000), 100);
  const [marker, omitted] = /⟨truncated (\d+) characters⟩/.exec(cut) ?? [''];
  expect(Number(omitted) + cut.length - marker.length).toBe(1e6);
});

test('a text is split after a line break, or else between characters', () => {
  expect(splitForOutbound('aaaaaa\nbbbbbb', 10)).toEqual(['aaaaaa\n', 'bbbbbb']);
  expect(splitForOutbound('aa\nbbbbbbbbbb', 10)).toEqual(['aa\nbbbbbbb', 'bbb']);
  // The line break is the first character that does not fit.
  expect(splitForOutbound('aaaaaaaaaa\nb', 10)).toEqual(['aaaaaaaaaa', '\nb']);
  const text = 'añ😀文'.repeat(30);
  for (const size of [4, 7, 64]) {
    const pieces = splitForOutbound(text, size);
    expect(pieces.join('')).toBe(text);
    expect(Math.max(...pieces.map((piece) => Buffer.byteLength(piece)))).toBeLessThanOrEqual(size);
    expect(pieces.some((piece) => half.test(piece))).toBe(false);
  }
  expect(splitForOutbound('😀文', 1)).toEqual(['😀', '文']);
});

const privateKey = `-----BEGIN PRIVATE KEY-----\n${'MIIEvQIBADANBgkq\n'.repeat(20)}-----END PRIVATE KEY-----`;

const secretTexts = [
  ['a path', 'See /home/alice/Documents/tax.pdf for it.', 'See ~/Documents/tax.pdf for it.'],
  ['a file of the task', 'In /home/alice/projects/site/src/a.ts: 1', 'In ./src/a.ts: 1'],
  ['a key', 'Use sk-proj-4f9a8b7c6d5e4f3a2b1c0d9e now.', 'Use [REDACTED] now.'],
  ['a password', 'The password is "hunter2-horse" again', 'The password is "[REDACTED]" again'],
  ['a named key', 'The api key is hunter2-horse9 here', 'The api key is [REDACTED] here'],
  [
    'a token',
    'Authorization: Bearer a1b2c3d4e5f6a7b8c9d0e1f2 ok',
    'Authorization: Bearer [REDACTED] ok',
  ],
  ['a private key', `Key:\n${privateKey}\nDone 😀`, 'Key:\n[REDACTED]\nDone 😀'],
  [
    'Chinese',
    '密码是abc12345678，文件在/home/alice/文档/a.txt。好',
    '密码是[REDACTED]，文件在~/文档/a.txt。好',
  ],
] as const;

test.each(secretTexts)('%s is redacted wherever a chunk ends', (_name, text, expected) => {
  expect(clean(text)).toBe(expected);
  for (let first = 0; first <= text.length; first++) {
    const redactor = new SegmentBodyRedactor(clean);
    const sent = [redactor.push(text.slice(0, first)), redactor.push(text.slice(first))];
    expect(sent.some((chunk) => half.test(chunk))).toBe(false);
    expect([...sent, redactor.flush()].join('')).toBe(expected);
  }
});

test('secrets that follow each other are redacted in chunks of any size, and before any cut', () => {
  const text = secretTexts.map(([, secret]) => secret).join(' ');
  const expected = secretTexts.map(([, , shown]) => shown).join(' ');
  for (let size = 1; size < 80; size++) {
    const redactor = new SegmentBodyRedactor(clean);
    let sent = '';
    for (let start = 0; start < text.length; start += size)
      sent += redactor.push(text.slice(start, start + size));
    expect(sent + redactor.flush()).toBe(expected);
  }
  for (let limit = 0; limit < text.length; limit++) {
    const cut = clean(cutUncleanText(text, limit));
    expect(cut).not.toMatch(/alice|hunter2|4f9a|a1b2|abc1|MIIE/);
  }
});

test('an answer keeps flowing, and an endless word is not held back for ever', () => {
  const redactor = new SegmentBodyRedactor(clean);
  expect(redactor.push('')).toBe('');
  expect(redactor.push('The first sentence. The second')).toBe('The first sentence. The ');
  expect(redactor.push('a'.repeat(3 * MAX_CARRY_LENGTH))).not.toBe('');
});
