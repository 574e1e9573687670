import { expect, test } from 'vitest';
import { buildDirectoryAccessReminder, buildEnvironmentReminder } from './reminders.ts';

test('the directory reminder names the mount paths of a sandbox', () => {
  const sandbox = { mountPath: '/mnt/w', agentHome: '/home/agent', storagePath: '/mnt/home' };
  expect(buildDirectoryAccessReminder('/w', [])).toBe(
    'Primary working directory:\n- /w\n\nNo additional directories are connected.',
  );
  expect(buildDirectoryAccessReminder('/w', [], sandbox).split('\n\n')).toEqual([
    'Primary working directory:\n- /w -> mounted in sandbox as /mnt/w',
    'Read-only resource directory: host /home/agent -> sandbox /mnt/home',
    'No additional directories are connected.',
  ]);
  expect(buildDirectoryAccessReminder('/w', ['/a/docs'], sandbox)).toContain(
    '\n- /a/docs -> mounted in sandbox as /mnt/w/docs\n',
  );
});

test.each([
  [-330, /\(UTC\+05:30\)[^]*via Bash /],
  [210, /\(UTC-03:30\)[^]*via Bash /],
])('the environment reminder for the offset %i', (timezoneOffset, text) => {
  const environment = { timeZone: 'Zone', language: 'en', platform: 'linux' };
  expect(buildEnvironmentReminder({ ...environment, timezoneOffset })).toMatch(text);
});
