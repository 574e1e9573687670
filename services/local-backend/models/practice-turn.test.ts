import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openSession } from '#platform/agent-sdk/test/open-session.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { startTestBackend } from '../test-backend.ts';

test('the practice model and the agent work through whole turns', async () => {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const { modelKey } = backend.signIn();
  let isAllowed = true;
  const session = await openSession(temporaryDirectory(), serviceOrigins.models, {
    transport: { fetch: backend.fetch, fetchPage: fetch, baseUrl: serviceOrigins.models },
    auth: () => ({ authorization: `Bearer ${modelKey}` }),
    canUseTool: async () =>
      isAllowed
        ? { behavior: 'allow' }
        : { behavior: 'deny', message: '[interaction.user-rejected] Alex said no.' },
  });
  writeFileSync(path.join(session.cwd, 'budget.xlsx'), '');

  const report = path.join(session.cwd, 'practice-report.md');
  const { result } = await session.turn('Please write a report about this folder');
  expect(result).toContain('practice-report.md');
  expect(result, 'the first answer says how to connect a real model').toContain(
    'connect a real one',
  );
  expect(readFileSync(report, 'utf8')).toContain('- budget.xlsx');

  await session.turn('Write a report into the subfolder plans/2027.');
  await session.turn('把报告写到子文件夹“计划”里');
  await session.turn('Write another report into the folder plans/2027');
  const written = ['plans/2027/practice-report.md', '计划/practice-report.md'];
  for (const file of [...written, 'plans/2027/practice-report-2.md']) {
    expect(readFileSync(path.join(session.cwd, file), 'utf8')).toContain('- budget.xlsx');
  }

  expect(await session.turn('fail with 402')).toMatchObject({
    terminal_reason: 'credit-exhausted',
  });
  isAllowed = false;
  const refused = await session.turn('run date');
  expect(refused.result).toBe('You said no, so I have not done it.');

  isAllowed = true;
  const continued = await session.turn('Continue where you stopped.');
  expect(continued.result).toContain('The command ran.');

  for (const name of readdirSync(session.cwd)) {
    rmSync(path.join(session.cwd, name), { recursive: true });
  }
  await session.turn('Write a report');
  expect(readFileSync(report, 'utf8')).toMatch(/^# .*\n\nThis folder is empty\.\n$/);
});
