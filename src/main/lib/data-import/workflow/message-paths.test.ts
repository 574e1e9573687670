import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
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

test('an attached file whose original is gone is opened from its copy', () => {
  const workspace = temporaryDirectory();
  const name = `.dovri-input-files/${'a'.repeat(64)}.pdf`;
  mkdirSync(path.join(workspace, '.dovri-input-files'));
  writeFileSync(path.join(workspace, name), 'copy');
  const kept = path.join(workspace, 'kept.pdf');
  writeFileSync(kept, 'original');
  const message = (file: string, resourcePath = name) => [
    { type: 'text' as const, text: `Read @[file:local:${file}]` },
    { type: 'data-file' as const, data: { filePath: file, filename: 'offer.pdf', resourcePath } },
  ];
  const open = (...parts: ReturnType<typeof message>) =>
    movePartPaths(parts, (value) => value, workspace);
  expect(open(...message('/gone/offer.pdf'))).toEqual(message(path.join(workspace, name)));
  const others = [message(kept), message('/gone/offer.pdf', name.replace('a', 'b'))];
  for (const each of others) expect(open(...each)).toEqual(each);
});
