import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { createChatAggregate } from '../chats/create-chat.ts';
import { SessionDrafts, type SessionDraftTarget } from './session-drafts.ts';

function openDrafts() {
  openTestDatabase();
  const released: string[] = [];
  const disk = { isFull: false };
  const drafts = new SessionDrafts({
    async releaseSessionResources({ chatId }) {
      if (disk.isFull) throw new Error('The disk is full');
      released.push(chatId);
    },
    log: silentLogger,
  });
  return { drafts, released, disk };
}

it('gives a draft up with what was gathered for it, at the latest when the next one is wanted', async () => {
  const { drafts, released, disk } = openDrafts();
  await runWithTestIdentity(async () => {
    const first = drafts.getOrCreateSessionDraft('main');
    const second = drafts.getOrCreateSessionDraft('main', { forceNew: true });
    const preferred = { preferredSubChatId: second.subChatId };
    expect(drafts.getOrCreateSessionDraft('main', preferred)).toEqual(second);
    expect(drafts.getOrCreateSessionDraft('main')).toEqual(first);

    await expect(drafts.discardSessionDraft(first.subChatId, 'another window')).rejects.toThrow(
      'DRAFT_WINDOW_MISMATCH',
    );
    disk.isFull = true;
    await expect(drafts.discardSessionDraft(first.subChatId, 'main')).rejects.toThrow('disk');
    disk.isFull = false;
    expect(drafts.getOrCreateSessionDraft('main')).toEqual(second);
    await eventually(() => released).toEqual([first.chatId]);
    expect(() => drafts.getSessionDraft(first.subChatId, 'main')).toThrow('DRAFT_INACTIVE');
  });
});

it.each([
  ['is no longer made once its draft is given up', false],
  ['that is there already stays', true],
])('a task %s', async (_name, isStored) => {
  const { drafts, released } = openDrafts();
  await runWithTestIdentity(async () => {
    const { chatId, subChatId } = drafts.getOrCreateSessionDraft('main');
    let goOn = (): void => {};
    const pause = new Promise<void>((resolve) => (goOn = resolve));
    const store = (target: SessionDraftTarget, check: () => void): void => {
      check();
      createChatAggregate({ chat: { id: target.chatId }, subChat: { id: target.subChatId } });
    };
    const attempt = { subChatId, windowStorageId: 'main', submissionId: 'm', requestHash: 'h' };
    const creation = drafts.runSessionDraftCreation(attempt, async (target, check) => {
      if (isStored) store(target, check);
      await pause;
      if (!isStored) store(target, check);
    });
    const discard = drafts.discardSessionDraft(subChatId, 'main');
    goOn();
    const [created] = await Promise.allSettled([creation, discard]);
    expect(created.status).toBe(isStored ? 'fulfilled' : 'rejected');
    expect(released).toEqual(isStored ? [] : [chatId]);
    await discard;
  });
});
