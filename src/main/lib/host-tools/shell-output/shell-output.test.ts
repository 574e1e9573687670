import { expect, test } from 'vitest';
import { boundShellOutputHeadTail, redactBasicShellSecrets } from './output-text.ts';
import {
  condenseShellOutput,
  projectNativeShellOutputSafety,
  summaryThreshold,
} from './condense-output.ts';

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

test('long output keeps its beginning and its end, without repeated lines and secrets', () => {
  const rows = Array.from({ length: 3000 }, (_, row) => `C-${row},City ${row % 9},${row * 7}`);
  expect(condenseShellOutput(rows.join('\n'))).toMatch(
    /C-1,City 1,7[^]*characters omitted[^]*C-2999,City 2,20993/,
  );
  const long = `TOKEN=hunter2\n${'ok\n'.repeat(summaryThreshold)}`;
  expect(condenseShellOutput(long)).toContain('TOKEN=[REDACTED]\nok\n[repeated 29999 more times]');
  expect(condenseShellOutput('x'.repeat(summaryThreshold))).toBeUndefined();
  expect(condenseShellOutput('\0'.repeat(summaryThreshold + 1))).toContain('is no text');
  expect(
    projectNativeShellOutputSafety({ stdout: long, exitCode: 0, isEnabled: true })?.text,
  ).not.toContain('hunter2');
});
