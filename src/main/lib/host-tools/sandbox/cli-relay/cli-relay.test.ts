import { expect, test } from 'vitest';
import { buildVzxBashPathPolicy, buildVzxCliSafePath } from './command-path.ts';
import { withVzxProcessRuntime } from './process-runtime.ts';

test('paths are merged for bash, and cleared of dispatchers for the host', () => {
  const input = {
    platform: 'win32',
    preferredPaths: [String.raw`C:\Git`],
    requestPath: '/c/git:/d/my tools',
  } as const;
  expect(buildVzxBashPathPolicy({ ...input, includeExistingShellPath: true }).exportCommand).toBe(
    `export PATH='/c/Git':'/d/my tools':"$PATH"`,
  );
  expect(
    buildVzxBashPathPolicy({ ...input, executionPathFilter: () => false }).exportCommand,
  ).toBeNull();
  expect(
    buildVzxCliSafePath('/tool', '"/agent/bin":/agent/bin/ext::/usr/bin:/tool', [], '/agent/bin'),
  ).toBe('/tool:/usr/bin');
});

test('the worker runtime is selected only while it is active in the sandbox', () => {
  const options = { env: {} };
  expect(withVzxProcessRuntime(options, 'vzx', () => true).env).toEqual({
    NK_DOVRI_PROCESS_WORKER_RUNTIME: '1',
  });
  expect(withVzxProcessRuntime(options, 'local', () => true)).toBe(options);
  expect(withVzxProcessRuntime(options, 'vzx')).toBe(options);
});
