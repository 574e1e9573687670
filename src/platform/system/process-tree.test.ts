import { expect, it } from 'vitest';
import { killProcessTree } from './process-tree.ts';

it.each([
  ['win32', ['taskkill', ['/pid', '12', '/F', '/T']]],
  ['darwin', [-12, 'SIGTERM']],
])('kills the whole tree on %s', (platform, expected) => {
  const calls: unknown[] = [];
  const record = (...args: unknown[]): void => void calls.push(args);
  killProcessTree(12, 'SIGTERM', { platform, kill: record, launch: record });
  expect(calls).toEqual([expected]);
});
