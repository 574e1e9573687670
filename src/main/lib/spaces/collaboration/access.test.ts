import { expect, test } from 'vitest';
import { bindConnection, type CollaborationAccount } from './account-binding.ts';
import { authorizeCollaborationWindow, resumeCollaborationRuntime } from './access.ts';

const page = { id: 7, address: '/index.html#/spaces' };
const window = { role: 'workspace', isClosed: false, page };
const request = { webContentsId: 7, senderFrameIsMain: true, senderFrameUrl: '/index.html' };

function authorize(changed: object = {}, shown: object = {}): number {
  return authorizeCollaborationWindow(
    { ...request, ...changed },
    {
      findWindow: (id) => (id === 7 ? { ...window, ...shown } : undefined),
      getRole: ({ role }) => role,
      rendererPage: '/index.html',
    },
  );
}

test('only the main page of a main window is admitted', () => {
  expect(authorize()).toBe(7);
  expect(authorize({}, { role: 'pop' })).toBe(7);
  for (const [changed, shown] of [
    [{ webContentsId: 8 }],
    [{ webContentsId: 7.5 }],
    [{ senderFrameIsMain: false }],
    [{ senderFrameUrl: '' }],
    [{ senderFrameUrl: 'https://index.html/index.html' }],
    [{}, { role: 'preview' }],
    [{}, { isClosed: true }],
    [{}, { page: { ...page, id: 9 } }],
    [{}, { page: { ...page, address: '/preview.html' } }],
  ])
    expect(() => authorize(changed, shown)).toThrow('UNTRUSTED_WINDOW');
});

test('a page can have the spaces reconnected for its own identity only', async () => {
  let isSame = true;
  let isTrusted = true;
  const seen: boolean[] = [];
  const deps = {
    authorizeWindow() {
      if (!isTrusted) throw new Error('UNTRUSTED_WINDOW');
      return 7;
    },
    captureRecoveryIdentity: () => () => isSame,
    async recoverIdentity(isCurrent: () => boolean) {
      seen.push(isCurrent());
    },
    recoveryBlocked: () => false,
  };
  const resume = (changed: Partial<Parameters<typeof resumeCollaborationRuntime>[1]> = {}) =>
    resumeCollaborationRuntime(request, { ...deps, ...changed });
  await resume();
  expect(seen).toEqual([true]);
  await expect(resume({ recoverIdentity: undefined })).rejects.toThrow('NOT_READY');
  await expect(resume({ recoveryBlocked: () => true })).rejects.toThrow('CONFIGURATION');
  const none = { captureRecoveryIdentity: () => null };
  await expect(resume(none)).rejects.toThrow('IDENTITY_NOT_CALIBRATED');
  const closed = resume({
    async recoverIdentity(isCurrent) {
      isTrusted = false;
      seen.push(isCurrent());
    },
  });
  await expect(closed).rejects.toThrow('UNTRUSTED_WINDOW');
  isTrusted = true;
  const switched = resume({ recoverIdentity: async () => void (isSame = false) });
  await expect(switched).rejects.toThrow('IDENTITY_NOT_CALIBRATED');
  expect(seen).toEqual([true, true, false]);
});

test('an account that changes during a request gives nothing to the old connection', async () => {
  let isCurrent = true;
  const account = {
    isIdentityCalibrated: () => true,
    getUser: () => ({ id: 'alex' }),
    async ensureFreshAccessTokenResult() {
      isCurrent = false;
      return { token: 'of the next user' };
    },
    bootstrap: async () => true,
  } as unknown as CollaborationAccount;
  expect(bindConnection(account)).toBe(account);
  const bound = bindConnection(account, () => isCurrent);
  expect([bound.isIdentityCalibrated(), bound.getUser()]).toEqual([true, { id: 'alex' }]);
  const signedOut = { token: null, failureReason: 'no_credentials' };
  expect(await bound.ensureFreshAccessTokenResult()).toEqual(signedOut);
  expect([bound.isIdentityCalibrated(), bound.getUser(), await bound.bootstrap()]).toEqual([
    false,
    null,
    false,
  ]);
  const broken = bindConnection(account, () => {
    throw new Error('gone');
  });
  expect(broken.isIdentityCalibrated()).toBe(false);
});
