import { createComposerInput } from '#renderer/platform/app-views/composer-input.ts';
import type { DocumentOwners } from '#renderer/platform/app-views/document-owners.ts';
import {
  StandardAppDraftSessions,
  ViewReferences,
} from '#renderer/platform/app-views/input-material.ts';
import { draftInTask } from '#renderer/platform/composer/draft.ts';
import { ViewDrafts } from '#renderer/platform/composer/view-references.ts';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { openLink } from '#renderer/platform/workbench/open-link.ts';
import type { BusinessPagesOptions, PagePlace } from './business-pages.ts';

export const noKeys = { ctrlKey: false, metaKey: false };

/** Returns the slot of the `GuestView` in which the user works now. */
function findFocusedSlot(): string | undefined {
  const view = document.activeElement?.closest<HTMLElement>('[data-guest-slot]');
  return view?.dataset.guestSlot;
}

export const confirmClose = (): Promise<boolean> =>
  confirm({
    title: t('panel.view.close', { name: t('businessPage.title') }),
    text: t('panel.view.close.text'),
    action: t('panel.view.close.action'),
    isDangerous: true,
  });

/** What a page may do beside its conversation. It writes only while the user works in it, and the user sends. */
export function createPageOwners(
  { session, store }: Pick<BusinessPagesOptions, 'session' | 'store'>,
  { chatId, subChatId, cloudScope }: PagePlace,
  findSlot: () => string | undefined,
): Omit<DocumentOwners, 'isCurrent'> {
  const sessions = new StandardAppDraftSessions();
  const drafts = new ViewDrafts(store, session.scope.identityKey);
  const references = new ViewReferences({ drafts, sessions });
  const input = createComposerInput({
    drafts,
    references,
    showComposer() {
      commandRegistry.execute(RENDERER_COMMANDS.COMPOSER_SHOW).catch(() => undefined);
    },
    async saveUpload(upload) {
      const { chats } = session.rpc;
      // Files for a task in the background wait with those of a new task.
      const owner = cloudScope ? await chats.getOrCreateSessionDraft.mutate({}) : { subChatId };
      return chats.saveUpload.mutate({ subChatId: owner.subChatId, ...upload });
    },
  });
  const draft = {
    sessionKey: draftInTask(chatId, subChatId, !cloudScope),
    scope: { chatId, subChatId },
  };
  return {
    authorize() {
      const slot = findSlot();
      return slot !== undefined && findFocusedSlot() === slot;
    },
    openLink: async (url) => {
      if (!/^https?:/i.test(url)) return false;
      await openLink(url, noKeys);
      return true;
    },
    prefill: async (text, mode, context) => {
      sessions.register(context.binding, draft);
      await input.prefill(text, mode, context);
    },
    addAttachment: async (content, context) => {
      sessions.register(context.binding, draft);
      await input.addAttachment(content, context);
    },
    confirmClose,
  };
}
