import { expect, test } from 'vitest';
import { resolveSidebarGroupingDirectory } from './grouping-directory.ts';

test.for([
  ['/root/', '/other', ['/root'], '/root'],
  ['/chosen', '/chosen', [], '/chosen'],
  ['/default', '/default', [], null],
  ['/default', '/default', ['/default'], '/default'],
  ['/private', '/chosen', ['/root'], null],
] as const)('a task in %s with the workspace %s', ([worktreePath, path, roots, expected]) => {
  const localProjectRootPaths = new Map([['project', roots]]);
  const request = {
    localProjectId: 'project',
    worktreePath,
    localProjectRootPaths,
    workspace: { path },
  };
  expect(resolveSidebarGroupingDirectory(request, '/default')).toBe(expected);
});
