import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { readVzxInitializationDiagnostics } from './startup-diagnostics.ts';

const line = (stage: string, sincePreviousMs: number) =>
  JSON.stringify({ stage, timestampMs: 500, sincePreviousMs });

test('a slow step is named after the stage before the gap, and an unfinished line is ignored', async () => {
  const file = path.join(temporaryDirectory(), 'trace.jsonl');
  expect(await readVzxInitializationDiagnostics(file)).toEqual({ status: 'unavailable' });
  writeFileSync(
    file,
    [line('logon', 0), 'junk', line('grant', 150), line('spawn', 99), line('cut', 900)].join('\n'),
  );
  expect(await readVzxInitializationDiagnostics(file, 700)).toMatchObject({
    last: { stage: 'spawn' },
    lastStageAgeMs: 200,
    slowSteps: [{ stage: 'logon', durationMs: 150 }],
  });
});
