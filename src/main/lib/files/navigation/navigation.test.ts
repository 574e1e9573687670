import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { accessDenied } from '#main/lib/data/workspaces/authorize-path.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { FileInspector } from '../access/inspect-file.ts';
import { ArtifactFileNavigationService } from './artifact-file-navigation-service.ts';

function setUp() {
  const home = realpathSync(temporaryDirectory());
  const at = (name: string) => path.join(home, name);
  for (const name of ['work/sub/a', 'extra/deep/b', 'outside/c', 'outside/secret']) {
    mkdirSync(path.dirname(at(name)), { recursive: true });
    writeFileSync(at(name), name);
  }
  symlinkSync(at('outside/c'), at('work/link'));
  symlinkSync(at('outside/none'), at('work/dangling'));
  const state = { executionEnv: 'local', isAllowed: async () => true };
  const service = new ArtifactFileNavigationService({
    context: () => ({
      chatId: 'chat',
      worktreePath: at('work'),
      allowedRoots: ['work', 'work/sub', 'extra', 'extra/deep'].map(at),
    }),
    environment: () => ({ executionEnv: state.executionEnv, assertCurrent() {} }),
    relocationSourceWorktree: () => at('old'),
    sandbox: { canonicalize: (file) => file, isAllowed: () => state.isAllowed() },
  });
  return {
    at,
    state,
    service,
    request: (name: string) => ({ subChatId: 'sub', filePath: at(name) }),
  };
}

test.each([
  ['work/sub/a', { isWorktreeRoot: true, relativeSegments: ['sub', 'a'] }],
  ['extra/deep/b', { isWorktreeRoot: false, relativeSegments: ['b'] }],
  ['work/deleted', { relativeSegments: ['deleted'] }],
  ['work/sub', { reason: 'not-supported' }],
  ['work/link', { reason: 'access-denied' }],
  ['work/dangling', { reason: 'access-denied' }],
])('navigates to %s', async (name, expected) => {
  const { service, request } = setUp();
  expect(await service.navigate(request(name))).toMatchObject(expected);
});

test('the sandbox decides, and a change of environment during the check refuses', async () => {
  const { service, request, state } = setUp();
  const navigate = async () => (await service.navigate(request('work/sub/a'))).success;
  state.executionEnv = 'vzx';
  expect(await navigate()).toBe(true);
  state.isAllowed = async () => false;
  expect(await navigate()).toBe(false);
  state.isAllowed = async () => Boolean((state.executionEnv = 'local'));
  expect(await navigate()).toBe(false);
});

test('opens an imported path at its new place, and inspects an outside file unless it is secret', async () => {
  const { service, request, at, state } = setUp();
  expect(await service.resolveLocalArtifactOpen(request('old/sub/a'))).toEqual({
    success: true,
    filePath: at('work/sub/a'),
    outsideAllowedRoots: false,
  });
  const inspector = new FileInspector({
    authorize: () => Promise.reject(accessDenied('Outside')),
    isSecret: async (file) => file.endsWith('secret'),
    navigation: service,
  });
  const inspect = (name: string, contentSampleByteLimit = 3) =>
    inspector.inspectFile({ ...request(name), contentSampleByteLimit }, undefined, () => {});
  expect(await inspect('outside/c')).toMatchObject({ contentSample: { content: 'out' } });
  expect(await inspect('outside/secret')).toEqual({ state: 'failed', reason: 'access-denied' });
  await expect(inspect('outside/c', 0)).rejects.toThrow(TypeError);
  state.executionEnv = 'vm';
  expect(await inspect('outside/c')).toEqual({ state: 'failed', reason: 'access-denied' });
});
