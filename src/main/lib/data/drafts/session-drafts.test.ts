import { expect, it } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import type { AuthContextChange } from '#shared/auth-events.ts';
import { silentLogger } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { createChatAggregate } from '../chats/create-chat.ts';
import type { SessionDraftTarget } from './created-chat.ts';
import { SessionDrafts } from './session-drafts.ts';
import { mainWindow } from './test/draft-window.ts';

function openDrafts() {
  openTestDatabase();
  const released: string[] = [];
  const disk = { isFull: false };
  const authChanges = new Emitter<Pick<AuthContextChange, 'reason'>>();
  const readiness = { boundaryKey: 'first', state: 'ready' };
  const accounts = {
    onAuthContextChanged: authChanges.on,
    getBusinessIdentityReadiness: () => readiness,
    getCalibratedOrInheritedAccountId: () => 'account',
  };
  const drafts = new SessionDrafts({
    async releaseSessionResources({ chatId }) {
      if (disk.isFull) throw new Error('The disk is full');
      released.push(chatId);
    },
    getAccounts: () => accounts,
    log: silentLogger,
  });
  return { drafts, released, disk, authChanges, readiness };
}

it('gives a draft up with what was gathered for it, at the latest when the next one is wanted', async () => {
  const { drafts, released, disk } = openDrafts();
  await runWithTestIdentity(async () => {
    const first = drafts.getOrCreateSessionDraft(mainWindow);
    const second = drafts.getOrCreateSessionDraft(mainWindow, { forceNew: true });
    const preferred = { preferredSubChatId: second.subChatId };
    expect(drafts.getOrCreateSessionDraft(mainWindow, preferred)).toEqual(second);
    expect(drafts.getOrCreateSessionDraft(mainWindow)).toEqual(first);

    await expect(
      drafts.discardSessionDraft(first.subChatId, { ...mainWindow, storageId: 'other' }),
    ).rejects.toThrow('DRAFT_WINDOW_MISMATCH');
    disk.isFull = true;
    await expect(drafts.discardSessionDraft(first.subChatId, mainWindow)).rejects.toThrow('disk');
    disk.isFull = false;
    expect(drafts.getOrCreateSessionDraft(mainWindow)).toEqual(second);
    await eventually(() => released).toEqual([first.chatId]);
    expect(() => drafts.getSessionDraft(first.subChatId, mainWindow)).toThrow('DRAFT_INACTIVE');
  });
});

it.each([
  ['is no longer made once its draft is given up', false],
  ['that is there already stays', true],
])('a task %s', async (_name, isStored) => {
  const { drafts, released } = openDrafts();
  await runWithTestIdentity(async () => {
    const { chatId, subChatId } = drafts.getOrCreateSessionDraft(mainWindow);
    let goOn = (): void => {};
    const pause = new Promise<void>((resolve) => (goOn = resolve));
    const store = (target: SessionDraftTarget, check: () => void): void => {
      check();
      createChatAggregate({ chat: { id: target.chatId }, subChat: { id: target.subChatId } });
    };
    const attempt = { subChatId, window: mainWindow, submissionId: 'm', requestHash: 'h' };
    const creation = drafts.runSessionDraftCreation(attempt, async (target, check) => {
      if (isStored) store(target, check);
      await pause;
      if (!isStored) store(target, check);
    });
    const discard = drafts.discardSessionDraft(subChatId, mainWindow);
    goOn();
    const [created] = await Promise.allSettled([creation, discard]);
    expect(created.status).toBe(isStored ? 'fulfilled' : 'rejected');
    expect(released).toEqual(isStored ? [] : [chatId]);
    await discard;
  });
});

it.each([
  ['credential-refresh', {}, 'fulfilled'],
  ['credential-refresh', { boundaryKey: 'second' }, 'rejected'],
  ['credential-refresh', { state: 'unavailable' }, 'rejected'],
  ['identity-switch', {}, 'rejected'],
] as const)('a creation that meets %s with %o is %s', async (reason, change, status) => {
  const { drafts, authChanges, readiness } = openDrafts();
  await runWithTestIdentity(async () => {
    const { chatId, subChatId } = drafts.getOrCreateSessionDraft(mainWindow);
    const attempt = { subChatId, window: mainWindow, submissionId: 'm', requestHash: 'h' };
    const creation = drafts.runSessionDraftCreation(attempt, async (_target, check) => {
      await Promise.resolve();
      check();
      createChatAggregate({ chat: { id: chatId }, subChat: { id: subChatId } });
    });
    // A second window that looks at the draft must not disturb the creation.
    drafts.getSessionDraft(subChatId, { ...mainWindow, id: 'second' });
    Object.assign(readiness, change);
    authChanges.emit({ reason });
    expect(await Promise.allSettled([creation])).toMatchObject([{ status }]);
  });
});
