import { expect, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { boundShellOutputHeadTail, redactBasicShellSecrets } from './output-text.ts';
import { projectNativeShellOutputSafety, summaryThreshold } from './prepare-summary.ts';
import { ShellSummaries } from './shell-summaries.ts';

test.each([
  ['Authorization:  Bearer abc.def', 'Authorization:  Bearer [REDACTED]'],
  ['DB_PASSWORD="a b" API_KEY=x1 HOME=/h', 'DB_PASSWORD="[REDACTED]" API_KEY=[REDACTED] HOME=/h'],
  [`ghp_${'a'.repeat(15)} ghp_${'a'.repeat(16)}`, `ghp_${'a'.repeat(15)} [REDACTED]`],
  ['https://ann:pw@host/x', 'https://ann:[REDACTED]@host/x'],
])('redacts %s', (text, expected) => expect(redactBasicShellSecrets(text)).toBe(expected));

test('the bounded text has exactly the allowed length and counts what it omits', () => {
  expect(boundShellOutputHeadTail('x'.repeat(10_000), 100)).toMatch(
    /^x{39}\n\.{3} \[9935 characters omitted] \.{3}\nx{26}$/,
  );
  expect(boundShellOutputHeadTail('x'.repeat(10_000), 20)).toHaveLength(20);
});

test('a long table keeps its first and last rows, and no model is asked about it', async () => {
  const ask = vi.fn<() => Promise<string>>(async () => 'Nine hundred rows.');
  const summaries = new ShellSummaries({ isEnabled: () => true, log: silentLogger, ask });
  const rows = Array.from({ length: 3000 }, (_, row) => `C-${row},City ${row % 9},${row * 7}`);
  const call = { command: 'cat orders.csv', exitCode: 0, toolUseId: 't' };
  const { signal } = new AbortController();
  const text = await summaries.condense('s', { ...call, output: rows.join('\n'), signal });
  expect(text).toMatch(/C-1,City 1,7[^]*characters omitted[^]*C-2999,City 2,20993/);
  expect(ask).not.toHaveBeenCalled();
});

test('long output is summarised once and without secrets; a failure and binary data fall back', async () => {
  const prompts: string[] = [];
  const summaries = new ShellSummaries({
    isEnabled: () => true,
    log: silentLogger,
    async ask({ prompt }) {
      if (prompts.push(prompt) > 1) throw new Error('Overloaded');
      return 'All fine.';
    },
  });
  const { signal } = new AbortController();
  const condense = (output: string) =>
    summaries.condense('s', { command: 'make', output, exitCode: 0, toolUseId: 't', signal });
  const long = `TOKEN=hunter2\n${'ok\n'.repeat(summaryThreshold)}`;
  expect(await condense('x'.repeat(summaryThreshold))).toBeUndefined();
  expect(await condense('\0'.repeat(summaryThreshold + 1))).toContain('Binary output omitted');
  for (const text of await Promise.all([condense(long), condense(long)]))
    expect(text).toContain('All fine.');
  expect(prompts).toHaveLength(1);
  expect(prompts[0]).not.toContain('hunter2');
  expect(await condense(long)).toContain('TOKEN=[REDACTED]\nok\n[repeated 29999 more times]');
  expect(
    projectNativeShellOutputSafety({ stdout: long, exitCode: 0, isEnabled: true })?.text,
  ).not.toContain('hunter2');
});
