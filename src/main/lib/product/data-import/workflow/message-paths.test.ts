import { expect, test } from 'vitest';
import { createMessagePathMover, movePartPaths } from './message-paths.ts';

test('files that were handed over are found in the new workspace', () => {
  const present = (...files: object[]) => ({
    type: 'tool-nuvikwork_file_present_files' as const,
    toolCallId: 'call',
    toolName: 'nuvikwork_file_present_files',
    state: 'output-available' as const,
    input: { files },
  });
  const move = createMessagePathMover('/old/w', '/new');
  const before = [{ file_path: 'a.md' }, { path: '/old/w/b.md' }, { file_path: 'file:///etc/c' }];
  const after = [{ file_path: '/new/a.md' }, { path: '/new/b.md' }, { file_path: '/etc/c' }];
  expect(movePartPaths([present(...before)], move, '/new')).toEqual([present(...after)]);
  const other = { ...present(...before), type: 'tool-Read' as const };
  expect(movePartPaths([other], (value) => value, '/new')).toEqual([other]);
});
