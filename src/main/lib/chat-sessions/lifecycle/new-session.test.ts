import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { copySessionDataToSdkProject } from './new-session.ts';

test('session data is copied once, and only under a safe id', async () => {
  const [source, home] = [temporaryDirectory(), temporaryDirectory()];
  const target = path.join(home, 'projects', '-work');
  mkdirSync(path.join(source, 's1'));
  for (const content of ['first', 'second']) {
    writeFileSync(path.join(source, 's1.jsonl'), content);
    await copySessionDataToSdkProject(source, 's1', '/work', home);
  }
  expect(readdirSync(target)).toEqual(['s1', 's1.jsonl']);
  expect(readFileSync(path.join(target, 's1.jsonl'), 'utf8')).toBe('first');
  await expect(copySessionDataToSdkProject(source, '../s1', '/work', home)).rejects.toThrow(
    'SESSION_ID_INVALID',
  );
});
