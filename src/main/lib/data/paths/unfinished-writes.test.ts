import { mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { removeUnfinishedWrites } from './unfinished-writes.ts';

test('removes what a kill during an atomic write has left, and nothing else', async () => {
  const root = temporaryDirectory();
  const copy = 'runtime.0f8fad5b-d9cb-469f-a165-70867728950e.tmp';
  for (const name of ['identities', 'workspace', copy]) mkdirSync(path.join(root, name));
  let temporary = '';
  await writeFileAtomic(path.join(root, 'settings.json'), '{}', {
    beforePublish: () => (temporary = readdirSync(root).find((name) => name.endsWith('.tmp'))!),
  });
  const fresh = temporary.replace('settings', 'fresh');
  const visible = temporary.replace('.settings', 'icon');
  const old = [
    'notes.tmp',
    temporary,
    visible,
    'tabs.json.tmp-123-1790000000000',
    'attempt-0f8fad5b-d9cb-469f-a165-70867728950e.json.tmp',
    `identities/${temporary}`,
    `workspace/${temporary}`,
    `workspace/${visible}`,
  ];
  for (const name of [...old, fresh]) writeFileSync(path.join(root, name), '');
  for (const name of [...old, copy]) utimesSync(path.join(root, name), 1, 1);
  await removeUnfinishedWrites([root, path.join(root, 'missing')]);
  const kept = [fresh, 'identities', 'notes.tmp', 'settings.json', 'workspace'];
  expect(new Set(readdirSync(root, { recursive: true, encoding: 'utf8' }))).toEqual(
    new Set([...kept, `workspace/${visible}`]),
  );
});
