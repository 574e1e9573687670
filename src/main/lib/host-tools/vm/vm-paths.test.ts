import { expect, test } from 'vitest';
import { translateHostToVm, translateVmToHost } from './vm-paths.ts';

test('paths translate both ways, unless they are ambiguous or leave the mount', () => {
  const mounts = ['/data/docs', '/a/twin', '/b/twin'];
  const toVm = (file: string) => translateHostToVm(file, '/work', mounts);
  const toHost = (file: string) => translateVmToHost(file, '/work', mounts);
  for (const file of ['/work', '/work/a/b', '/data/docs/c']) expect(toHost(toVm(file)!)).toBe(file);
  for (const file of ['/a/twin/x', '/etc/passwd']) expect(toVm(file)).toBeUndefined();
  const root = toVm('/work');
  for (const file of [`${root}/../x`, `${root}/twin/x`, '/sessions/other/mnt/x'])
    expect(toHost(file)).toBeUndefined();
});
