import { expect, test } from 'vitest';
import {
  assertPaString,
  assertPermissionResponseById,
  assertProjectMembershipUpdate,
  assertProjectRequest,
  assertRelativeWorkspacePath,
  assertRuntimeContext,
  assertSessionExtraData,
  assertUpdateMask,
  normalizeSessionTurnMeta,
} from './checks.ts';
import {
  assertControlReceipt,
  assertOutputReceipt,
  assertProjectReceipt,
  boundedPaResponse,
  prepareExecutionContext,
} from './receipts.ts';

const projectId = 'prj_01234567-89ab-4def-8123-456789abcdef';
const smiley = '🙂';
const loneSurrogate = smiley.slice(0, 1);

const checkContext = (fields: object) => () =>
  assertRuntimeContext({ requestId: 'r', runtimeId: 'here', ...fields }, 'here');
const checkMembership = (fields: object) => () =>
  assertProjectMembershipUpdate({ updateMask: ['projectId'], patch: { projectId }, ...fields });
const checkProject = (fields: object) => () =>
  assertProjectRequest({ context: {}, idempotencyKey: 'k', ...fields }, { name: true });
const answer = (fields: object) => () =>
  assertPermissionResponseById(
    {
      method: 'session/question_response',
      params: {
        sessionId: 's',
        permissionRequestId: 'p',
        outcome: 'selected',
        optionId: 'o',
        ...fields,
      },
    },
    's',
  );
const control = (fields: object) => () =>
  assertControlReceipt(
    {
      sessionId: 's',
      control: {
        ownerType: 'user',
        revision: '1',
        sessionStatus: 'idle',
        releaseAt: null,
        ...fields,
      },
    },
    's',
  );
const output = (files: object[]) => () =>
  assertOutputReceipt({ sessionId: 's', files, degraded: [] }, 's');
const file = { relativePath: 'a.md', type: 'file', sizeBytes: 1, updatedAt: 0 };
const archived = { projectId, archivedAt: '2026-01-02T03:04:05+01:00', archivedCount: 0 };

test.each<[string, () => unknown]>([
  ['a deadline', checkContext({ deadlineAt: '2026-01-02T03:04:05Z', actorType: 'user' })],
  ['256 emoji', () => assertPaString(smiley.repeat(256))],
  ['audio', () => assertSessionExtraData({ eva_audio_stream: {} })],
  ['an empty title', () => assertUpdateMask({ updateMask: ['title'], patch: { title: null } })],
  ['a move into a project', checkMembership({})],
  [
    'a move out of a project',
    checkMembership({ patch: { projectId: null }, expectedProjectId: projectId }),
  ],
  ['a long Chinese name', checkProject({ name: '项'.repeat(255) })],
  ['a "." in a path', () => assertRelativeWorkspacePath('a/./b')],
  ['an answer with texts', answer({ answerTexts: ['yes'] })],
  ['control of the user', control({ releaseAt: '2026-01-02T03:04:05Z' })],
  ['a file', output([file])],
  ['an archived project', () => assertProjectReceipt(archived, { isArchive: true })],
])('accepts %s', (_name, check) => {
  expect(check).not.toThrow();
});

test.each<[string, () => unknown]>([
  ['missing context', () => assertRuntimeContext(undefined, 'here')],
  ['must be user or personal_assistant', checkContext({ actorType: 'admin' })],
  ['does not match this desktop runtime', checkContext({ runtimeId: 'there' })],
  ['must be an ISO timestamp', checkContext({ deadlineAt: 'soon' })],
  ['at most 256 Unicode characters', () => assertPaString(smiley.repeat(257))],
  ['must contain valid Unicode', () => assertPaString(`a${loneSurrogate}`)],
  ['unsupported extraData field', () => assertSessionExtraData({ other: {} })],
  [
    'eva_audio_stream must be an empty object',
    () => assertSessionExtraData({ eva_audio_stream: { rate: 1 } }),
  ],
  [
    'must contain only pa_str',
    () => assertSessionExtraData({ personal_assistant: { pa_str: 'a', more: 1 } }),
  ],
  ['INVALID_REQUEST', () => normalizeSessionTurnMeta({ pa_str: loneSurrogate })],
  ['INVALID_REQUEST', () => normalizeSessionTurnMeta({ turnId: ' ' })],
  ['updateMask must not be empty', () => assertUpdateMask({ updateMask: [], patch: {} })],
  [
    'unsupported update field: owner',
    () => assertUpdateMask({ updateMask: ['title', 'owner'], patch: { title: 'a', owner: 'b' } }),
  ],
  ['patch.pinned must be provided', () => assertUpdateMask({ updateMask: ['pinned'], patch: {} })],
  ['must be updated separately', checkMembership({ updateMask: ['projectId', 'title'] })],
  ['only valid for removal', checkMembership({ expectedProjectId: projectId })],
  ['expectedProjectId is not a project id', checkMembership({ patch: { projectId: null } })],
  ['must not exceed 128 bytes', checkProject({ name: 'a', idempotencyKey: '项'.repeat(43) })],
  ['unsupported project field', checkProject({ name: 'a', projectId })],
  ['name must contain 1–255 Unicode characters', checkProject({ name: '   ' })],
  ['relativePath must be relative', () => assertRelativeWorkspacePath('\\a')],
  ['must not contain null bytes', () => assertRelativeWorkspacePath('a\0')],
  ['inside the session workspace', () => assertRelativeWorkspacePath('a/../b')],
  ['inside the session workspace', () => assertRelativeWorkspacePath('a/')],
  ['invalid permission response', answer({ answerTexts: [] })],
  ['invalid permission response', answer({ answerTexts: ['x'.repeat(8001)] })],
  ['invalid permission response', answer({ sessionId: 'other' })],
  ['invalid permission response', answer({ outcome: 'cancelled' })],
  ['invalid control state', control({ sessionStatus: 'busy' })],
  [
    'cannot arm a user return deadline',
    control({ ownerType: 'personal_assistant', releaseAt: '2026-01-02T03:04:05Z' }),
  ],
  ['a unique top-level entry name', output([file, file])],
  ['a unique top-level entry name', output([{ ...file, relativePath: '..' }])],
  ['a unique top-level entry name', output([{ ...file, relativePath: 'a/b' }])],
  ['invalid output timestamp', output([{ ...file, updatedAt: 'now' }])],
  ['invalid receipt', () => assertProjectReceipt({ projectId, updatedAt: '2026-01-02T03:04:05' })],
  ['invalid receipt', () => assertProjectReceipt(archived)],
  ['a non-JSON response', () => boundedPaResponse({ size: 1n })],
])('refuses with "%s"', (message, check) => {
  expect(check).toThrow(message);
});

test('other messages are no answers', () => {
  const message = { method: 'session/question_response', params: { sessionId: 'other' } };
  expect(assertPermissionResponseById(message, 's')).toBe(false);
});

test('the notes of the assistant about a turn are taken over', () => {
  const meta = { pa_str: 'a', channel: 'phone', turnId: null, externalTurnId: 't', other: 1 };
  expect(normalizeSessionTurnMeta(meta)).toEqual({
    pa_str: 'a',
    channel: 'phone',
    externalTurnId: 't',
  });
});

test('what leaves the computer is a copy that nobody can change', () => {
  const context = {
    sessionId: 's',
    runtimeState: 'action_required',
    currentTurnId: 't',
    pendingRequests: [{ id: 'p' }],
  };
  const copy = prepareExecutionContext(context, 's');
  context.pendingRequests[0]!.id = 'changed';
  expect(copy.pendingRequests).toEqual([{ id: 'p' }]);
  expect(Object.isFrozen(copy.pendingRequests[0])).toBe(true);
  const large = { ...context, pendingRequests: [{ text: 'x'.repeat(500_000) }] };
  expect(() => prepareExecutionContext(large, 's')).toThrow('exceeds the response byte budget');
  expect(() => prepareExecutionContext(context, 'other')).toThrow('invalid execution context');
});
