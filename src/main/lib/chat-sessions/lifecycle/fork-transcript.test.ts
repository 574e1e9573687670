import { expect, test } from 'vitest';
import { sharedSessionIdentityDigest } from '#main/auth/identity/shared-owner.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import { captureForkRuntimeIdentity } from './fork-runtime-identity.ts';
import { remapForkedMessageSdkUuids, resolveForkPointSdkMessageUuid } from './fork-transcript.ts';

const records = ['Looking.', 'Done.', 'Next', 'Done.'].map((text, index) => ({
  type: 'assistant',
  uuid: `r${index}`,
  message: { content: [{ type: 'text', text }] },
}));

function answer(text: string, metadata: MessageMetadata) {
  return { role: 'assistant' as const, parts: [{ type: 'text' as const, text }], metadata };
}

test.each([
  ['the last id that exists', { sdkMessageUuids: ['r0', 'r1', 'lost'] }, false, 'r1'],
  ['an id before a text', { sdkMessageUuid: 'r0' }, true, 'r0'],
  ['the last equal text', {}, true, 'r3'],
  ['nothing without a text match', { sdkMessageUuid: 'lost' }, false, null],
])('the fork point is %s', (_name, metadata, allowTextMatch, expected) => {
  const request = { messages: records, forkPoint: answer(' Done.\n', metadata), allowTextMatch };
  expect(resolveForkPointSdkMessageUuid(request)).toBe(expected);
});

test('copied answers point at the new transcript, and those of other sessions at nothing', () => {
  const messages = [
    answer('Looking.', { sessionId: 'older', sdkMessageUuid: 'foreign', status: 'completed' }),
    answer('Done.', { sdkMessageUuids: ['old'] }),
    answer('No such text', { sessionId: 'source' }),
    answer('Reworded', { sdkMessageUuid: 'r3' }),
    answer('Done.', { sessionId: 'source', sdkMessageUuid: 'late' }),
  ];
  const source = { sessionId: 'source', messageUuids: new Set(['old']) };
  expect(
    remapForkedMessageSdkUuids(messages, records, source).map(({ metadata }) => metadata),
  ).toEqual([
    { status: 'completed' },
    { sdkMessageUuid: 'r1' },
    { sessionId: 'source', sdkMessageUuid: 'r2' },
    { sdkMessageUuid: 'r3' },
    { sessionId: 'source' },
  ]);
});

test('a shared session can be forked only by its owner, and only while they stay signed in', () => {
  let user = { id: 'ann' };
  const accounts = { getUser: () => user, captureStrictAuthOperationIdentity: () => () => true };
  const deps = { isSharedMode: () => true, getAccounts: () => accounts };
  const source = { sessionId: 's', owner: sharedSessionIdentityDigest(user) };
  expect([
    captureForkRuntimeIdentity(source, 's', { ...deps, isSharedMode: () => false }),
    captureForkRuntimeIdentity(source, 'other', deps),
    captureForkRuntimeIdentity({ ...source, owner: 'somebody' }, 's', deps),
  ]).toEqual([null, null, null]);
  const identity = captureForkRuntimeIdentity(source, 's', deps)!;
  identity.assertSource(source);
  expect(() => identity.assertSource({ ...source, sessionId: 'x' })).toThrow('SCOPE_STALE');
  user = { id: 'bob' };
  expect(() => identity.assertCurrent()).toThrow('IDENTITY_SCOPE_STALE');
});
