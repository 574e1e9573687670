import { mkdirSync, renameSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildMountArguments } from './mounts.ts';
import { PinnedMounts } from './pinned-mounts.ts';

test.runIf(process.platform === 'linux')(
  'what a command could replace by a link is mounted as it was checked',
  () => {
    const home = temporaryDirectory();
    const task = path.join(home, 'task');
    const repository = path.join(task, 'shop/.git');
    mkdirSync(repository, { recursive: true });
    const policy = {
      strictReadControl: true,
      homeDirectory: home,
      readwritePaths: [task],
      readonlyPaths: [repository],
      openedPaths: [],
      sensitivePaths: [],
      deniedPaths: [],
    };
    const pinned = new PinnedMounts(5);
    onTestFinished(() => pinned.close());
    const options = buildMountArguments(policy, [], pinned).join(' ');
    expect(options).toContain(`--bind ${task} ${task}`);
    expect(options).toContain(`--bind-fd 5 ${path.dirname(repository)}`);
    expect(options).toContain(`--ro-bind-fd 6 ${repository}`);
    expect(pinned.descriptors).toHaveLength(2);

    for (const place of [repository, path.dirname(repository)]) {
      renameSync(place, `${place}.old`);
      symlinkSync(`${place}.old`, place);
      expect(() => pinned.pin(repository)).toThrow('has become a link');
    }
  },
);
