import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { watchBranches } from './watch-branches.ts';

it('streams the changes of branch until the reader aborts', async () => {
  const [repository, plainFolder] = [temporaryDirectory(), temporaryDirectory()];
  mkdirSync(path.join(repository, '.git'));
  let checkouts = 0;
  const checkOut = () =>
    writeFileSync(path.join(repository, '.git', 'HEAD'), `ref: refs/heads/work-${checkouts++}\n`);
  checkOut();
  const reader = new AbortController();
  const changes = watchBranches([plainFolder, repository], reader.signal);
  // Nothing tells when the watch has started, so branches are switched until a change is reported.
  const switching = setInterval(checkOut, 250);
  const first = await changes.next().finally(() => clearInterval(switching));
  expect(first.value).toEqual({
    projectPath: repository,
    branch: expect.stringMatching(/^work-[1-9]/),
  });
  const next = changes.next();
  reader.abort();
  expect(await next).toMatchObject({ done: true });
});
