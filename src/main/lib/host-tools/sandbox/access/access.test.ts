import { linkSync, mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { SettledInteraction } from '#main/lib/permissions/interactions/interaction-settlement.ts';
import { toolOutputDirectory } from '#platform/agent-sdk/session/output-store.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { type AccessArguments, VzxAccessBroker } from './access-broker.ts';
import type { AccessRequest } from './access-request.ts';
import { takeLinuxExecutionAccess, VzxDirectoryAccessStore } from './directory-access-store.ts';
import { captureExecutionGrant } from './execution-grants.ts';
import {
  canonicalizeRuntimePath,
  isVzxRuntimeAccessPreauthorized,
  resolveVzxSdkSessionTempDirectory,
} from './runtime-paths.ts';

const policy = {
  strictReadControl: true,
  homeDirectory: '/home/u',
  readwritePaths: ['/work'],
  readonlyPaths: ['/usr'],
  deniedPaths: ['/work/denied'],
  sensitivePaths: [],
};

function toRequest(operation: AccessRequest['operation'], file: string, more = {}): AccessRequest {
  return {
    requestId: 'r',
    sessionId: 's',
    executionId: 'e',
    objectType: 'file',
    operation,
    path: file,
    ...more,
  };
}

function createBroker() {
  const cards: ((answer: Partial<SettledInteraction>) => void)[] = [];
  const broker = new VzxAccessBroker({
    ask: (_question, signal) =>
      new Promise((resolve) => {
        cards.push((answer) =>
          resolve({ approved: true, settlementReason: 'resolved', ...answer }),
        );
        signal.addEventListener('abort', () =>
          resolve({ approved: false, settlementReason: 'cancelled' }),
        );
      }),
    clearHostShellGrants: () => {},
    t: createTranslator('en'),
    log: silentLogger,
  });
  const permissionModeState = { mode: 'restricted_access' as const };
  const ask = (request: AccessRequest, more: Partial<AccessArguments> = {}) =>
    broker.requestAccess({
      subChatId: 'a',
      request,
      policy,
      permissionModeState,
      signal: new AbortController().signal,
      ...more,
    });
  return { broker, cards, ask };
}

test('an approval for the task is reused only in its conversation, and never for deletions or secrets', async () => {
  const { broker, cards, ask } = createBroker();
  const decision = ask(toRequest('write', '/data'));
  cards[0]!({ scope: 'task' });
  expect(await decision).toMatchObject({ decision: 'allow', authorizationSource: 'user' });
  expect(broker.reuseSessionApproval('a', toRequest('read', '/data/x'))?.decision).toBe('allow');
  expect(broker.reuseSessionApproval('b', toRequest('read', '/data/x'))).toBeNull();
  expect(broker.reuseSessionApproval('a', toRequest('delete', '/data/x'))).toBeNull();
  expect(
    broker.reuseSessionApproval('a', toRequest('read', '/data/x', { sensitiveRead: true })),
  ).toBeNull();
  broker.clearSessionApprovals('a');
  expect(broker.getApprovedWriteCapabilities('a')).toEqual([]);
});

test('simultaneous reads share one card, which outlasts a reader that gives up', async () => {
  const { broker, cards, ask } = createBroker();
  const first = new AbortController();
  const read = toRequest('read', '/data/x');
  const decisions = [ask(read, { signal: first.signal }), ask({ ...read, requestId: 'second' })];
  first.abort();
  expect(await decisions[0]).toMatchObject({
    decision: 'deny',
    reasonCode: 'interaction.cancelled',
  });
  expect(cards).toHaveLength(1);
  cards[0]!({});
  expect(await decisions[1]).toMatchObject({ decision: 'allow', requestId: 'second' });
  const waiting = ask(read);
  broker.clearSessionApprovals('a');
  expect((await waiting).authorizationSource).toBe('cancelled');
});

test('writes that are approved for a retry serve one execution', async () => {
  const { broker, ask } = createBroker();
  const permissionModeState = { mode: 'full_access' as const };
  for (const file of ['/a', '/a', '/stale']) {
    await ask(toRequest('write', file), {
      permissionModeState,
      retry: { isValid: () => file === '/a' },
    });
  }
  expect(broker.getApprovedWriteCapabilities('a')).toMatchObject([{ path: '/a' }]);
  expect(broker.getApprovedWriteCapabilities('a')).toEqual([]);
});

test.each([
  ['gains a hard link', (file: string) => linkSync(file, `${file}2`)],
  ['is replaced', (file: string) => (writeFileSync(`${file}2`, ''), renameSync(`${file}2`, file))],
  [
    'loses its review',
    (_file: string, store: VzxDirectoryAccessStore) => store.clearLinuxExecutionGrants(),
  ],
])('a taken grant ends when its file %s', (_change, change) => {
  const file = path.join(temporaryDirectory(), 'file');
  writeFileSync(file, '');
  const store = new VzxDirectoryAccessStore({
    broker: createBroker().broker,
    environments: { get: () => 'vzx' },
  });
  store.addLinuxExecutionGrant(
    'a',
    captureExecutionGrant({ path: file, access: 'readwrite' }),
    () => true,
  );
  const { isStillAuthorized } = takeLinuxExecutionAccess({ subChatId: 'a' }, store);
  expect(isStillAuthorized()).toBe(true);
  change(file, store);
  expect(isStillAuthorized()).toBe(false);
});

test.each([
  [toRequest('write', '/work/a'), true],
  [toRequest('delete', '/work/a'), false],
  [toRequest('rename', '/work/a', { targetPath: '/work/denied/a' }), false],
  [toRequest('list', '/usr/bin'), true],
  [toRequest('write', '/usr/bin/a'), false],
  [toRequest('read', '/work2'), false],
])('%j is pre-authorised: %s', (request, expected) => {
  expect(isVzxRuntimeAccessPreauthorized(request, policy)).toBe(expected);
});

test('reported paths are resolved through links, and the tool outputs stay inside their base', () => {
  const [base, outside] = [temporaryDirectory(), temporaryDirectory()];
  const session = (id: string): string => toolOutputDirectory(base, '/work', id);
  mkdirSync(session('1'), { recursive: true });
  symlinkSync(outside, session('2'));
  expect(canonicalizeRuntimePath('new/file', session('2'))).toBe(path.join(outside, 'new/file'));
  expect(canonicalizeRuntimePath(String.raw`\\?\UNC\server\share`, base)).toBeNull();
  const found = ['1', '2', '../1'].map((id) =>
    resolveVzxSdkSessionTempDirectory({ sdkSessionId: id, cwd: '/work' }, base),
  );
  expect(found).toEqual([session('1'), undefined, undefined]);
});
