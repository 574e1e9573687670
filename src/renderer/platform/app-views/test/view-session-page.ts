import { createStore } from 'jotai';
import type { AppViewDocument } from '#shared/apps/views.ts';
import { ViewDrafts } from '../../composer/view-references.ts';
import { draftInTask } from '../../composer/draft.ts';
import type { RpcApi } from '../../rpc/rpc-api.ts';
import { keepFocusWithUser } from '../../design/frame-focus.ts';
import { ViewSession } from '../view-session.ts';

/**
 * Shows a view beside a composer that the user writes in. Its test reads `calls` and `readDraft`. The main process knows
 * nothing of the first `lostDocuments` documents when they connect.
 */
async function showSession(
  grant: Pick<AppViewDocument, 'address' | 'origin'>,
  { lostDocuments = 0 } = {},
) {
  const conversation = { chatId: 'chat', subChatId: 'sub' };
  const calls: string[] = [];
  let documents = 0;
  const procedures = {
    openView: {
      mutate: async () => ({
        documentId: `document-${(documents += 1)}`,
        viewInstanceId: 'instance',
        appId: 'app',
        viewId: 'view',
        title: 'View',
        operations: ['input.prefill'],
        conversation,
        bindingRevision: 1,
        ...grant,
      }),
    },
    sendViewMessage: {
      async mutate({ message }: { message: { kind: string; operation?: string } }) {
        if (message.operation) calls.push(message.operation);
        if (message.kind === 'connect' && documents <= lostDocuments) {
          const error = { code: 'CAPABILITY_REVOKED', message: 'The View document has changed' };
          return { ok: false, error };
        }
        const result = { ok: true, value: null };
        const binding = { bindingId: 'binding', bindingRevision: 1, preparesClose: false };
        return {
          ok: true,
          value: message.kind === 'connect' ? binding : { lastProgressSequence: 0, result },
        };
      },
    },
    viewPushes: { subscribe: () => ({ unsubscribe: () => undefined }) },
  };
  const drafts = new ViewDrafts(createStore(), 'owner');
  const composer = document.body.appendChild(document.createElement('textarea'));
  const session = new ViewSession({
    opening: { appId: 'app', viewId: 'view', layoutId: 'layout', conversation },
    title: 'View',
    procedures: procedures as unknown as RpcApi['nkapp'],
    drafts,
    saveUpload: () => () => Promise.reject(new Error('The test uploads nothing')),
    showComposer: () => composer.focus(),
    reveal: () => undefined,
    showFeedback: () => () => undefined,
    bindTitle: () => ({ publish: () => undefined, dispose: () => undefined }),
    environment: { theme: 'light', locale: 'en' },
  });
  document.body.append(session.frame);
  session.setVisible(true);
  session.load();
  return {
    calls,
    readDraft: () => drafts.read(draftInTask('chat', 'sub')).text,
  };
}

keepFocusWithUser();
Object.assign(window, { showSession });
