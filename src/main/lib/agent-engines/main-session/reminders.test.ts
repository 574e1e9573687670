import { expect, test } from 'vitest';
import { buildDirectoryAccessReminder } from './reminders.ts';

test('the directory reminder names the mount paths of a sandbox', () => {
  const mounts = new Map([
    ['/w', '/mnt/w'],
    ['/a/docs', '/mnt/w/docs'],
    ['/uploads', '/mnt/uploads'],
  ]);
  const findMount = (directory: string) => mounts.get(directory);
  const sandbox = { findMount, readOnlyDirectory: '/uploads' };
  expect(buildDirectoryAccessReminder('/w', [])).toBe(
    'Primary working directory:\n- /w\n\nNo additional directories are connected.',
  );
  expect(buildDirectoryAccessReminder('/w', [], sandbox).split('\n\n')).toEqual([
    'Primary working directory:\n- /w -> mounted in sandbox as /mnt/w',
    'Read-only resource directory: host /uploads -> sandbox /mnt/uploads',
    'No additional directories are connected.',
  ]);
  const additional = ['/a/docs', '/uploads', '/elsewhere'];
  expect(buildDirectoryAccessReminder('/w', additional, sandbox)).toContain(
    ':\n- /a/docs -> mounted in sandbox as /mnt/w/docs\n- /elsewhere\n\nRead-only',
  );
});
