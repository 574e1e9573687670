import { readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { RawEngineMessageLog } from './raw-message-log.ts';

function createLog({ isEnabled = true } = {}) {
  const directory = temporaryDirectory();
  let time = Date.now();
  const log = new RawEngineMessageLog({
    isEnabled: () => isEnabled,
    getDirectory: () => directory,
    now: () => time++,
    maxFileBytes: 1000,
    log: silentLogger,
  });
  return { log, directory, names: () => readdirSync(directory).toSorted() };
}

test('starts a private file for each session switch and full file, without secrets or unsafe names', async () => {
  const { log, directory, names } = createLog();
  const secret = { api_key: 'hidden', text: 'Use Bearer hidden-hidden' };
  const writes = [
    ['a', secret],
    ['a', 'x'.repeat(1000)],
    ['a', 1],
    ['b', 2],
    ['../c', 3],
  ] as const;
  await Promise.all(
    writes.map(([sessionId, message]) => log.logRawClaudeMessage(sessionId, message)),
  );

  expect(names().map((name) => name.replace(/_.*Z/, '').replace(/\d+/, 'N'))).toEqual([
    'a.jsonl',
    'a-N.jsonl',
    'b-N.jsonl',
  ]);
  const first = path.join(directory, names()[0]!);
  expect(readFileSync(first, 'utf8')).toMatch(/^\{"timestamp":.*REDACTED.*\n.*xxx.*\n$/);
  expect(readFileSync(first, 'utf8')).not.toContain('hidden');
  expect(statSync(first).mode & 0o777).toBe(0o600);
});

test.for([
  [true, ['new.jsonl', 'old.txt']],
  [false, ['new.jsonl', 'old.jsonl', 'old.txt']],
] as const)(
  'deletes only its own old files, and only while enabled (%s)',
  async ([isEnabled, left]) => {
    const { log, directory, names } = createLog({ isEnabled });
    for (const name of ['new.jsonl', 'old.jsonl', 'old.txt']) {
      writeFileSync(path.join(directory, name), '');
      if (name.startsWith('old')) utimesSync(path.join(directory, name), 0, 0);
    }
    if (!isEnabled) await log.logRawClaudeMessage('a', {});
    await log.cleanupOldLogs();
    expect(names()).toEqual(left);
  },
);
