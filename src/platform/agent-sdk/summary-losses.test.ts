import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { startModelServer } from './test/model-server.ts';
import { openSession } from './test/open-session.ts';
import { createPdf } from './test/pdf-document.ts';

const tooLong = { status: 400, error: 'prompt is too long: 200001 tokens' };

test('a summary that was cut off is finished, or not used at all', async () => {
  const cut = { text: 'Done: the list. Still to do:', stopReason: 'max_tokens' };
  const server = await startModelServer([
    { text: 'Hello.' },
    cut,
    { text: ' the letter to Ms Meyer.' },
    ...Array(4).fill(cut),
    { text: 'Yes.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  await session.turn('Write the list and the letter');
  expect((await session.turn('/compact')).result).toContain('the letter to Ms Meyer');
  expect((await session.turn('/compact')).is_error).toBe(true);
  await session.turn('Do you remember?');
  expect(server.received.at(-1)?.text).toContain('the letter to Ms Meyer');
});

test('what the user said before "go on" outlives a summary that leaves it out', async () => {
  const server = await startModelServer([
    { text: 'Understood.' },
    tooLong,
    { text: 'The offers are being prepared.' },
    { text: 'Sent.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  await session.turn('Send the offers, but nothing may go to Ms Meyer');
  await session.turn('go on');
  expect(server.received.at(-1)?.text).toContain('nothing may go to Ms Meyer');
});

test('the to-do list and the time outlive two summaries', async () => {
  const todos = [{ content: 'Call the landlord', status: 'pending' }];
  const server = await startModelServer([
    { calls: [{ name: 'TodoWrite', input: { todos } }] },
    { text: 'Noted.' },
    { text: 'Summary one.' },
    { text: 'Summary two.' },
    { text: 'The landlord.' },
  ]);
  const session = await openSession(temporaryDirectory(), server.baseUrl);
  await session.turn('Remind me of the lease');
  await session.turn('/compact');
  await session.turn('/compact');
  await session.turn('What is left?');
  const text = server.received.at(-1)?.text;
  expect(text).toContain('Call the landlord');
  expect(text).toContain(Intl.DateTimeFormat().resolvedOptions().timeZone);
});

test('the model sees scanned pages that it has read, even if a summary comes between', async () => {
  const calls = [{ name: 'Read', input: { file_path: 'scan.pdf' } }];
  // The pictures no longer fit into what the window has left.
  const read = { calls, inputTokens: 14_000 };
  const server = await startModelServer([read, ...Array(9).fill({ text: 'Summary.' })]);
  const session = await openSession(temporaryDirectory(), server.baseUrl, {
    model: () => ({ id: 'served', contextWindow: 20_000, maxOutputTokens: 5000 }),
  });
  writeFileSync(path.join(session.cwd, 'scan.pdf'), createPdf(['', '', '', '', '']));
  await session.turn('What does the scan say?');
  const { text = '' } = server.received.at(-1) ?? {};
  expect(text.match(/"type":"image"/g)).toHaveLength(3);
  expect(text).toContain('Only the first 3 of 5 fit');
});
