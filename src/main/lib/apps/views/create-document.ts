import { toFrameAddress } from '#main/lib/files/viewing/enclosing-page.ts';
import {
  APP_VIEW_SCHEME,
  type AppViewConversation,
  type AppViewDocument,
  type InstalledAppEntry,
} from '#shared/apps/views.ts';
import { createAppViewHost } from '../constants.ts';

/** Describes a new document to the page that shows it. */
export function createDocument(
  { appId, installationId, name, installationRevision }: InstalledAppEntry,
  {
    documentId,
    viewInstanceId,
    viewId,
    title,
  }: Pick<AppViewDocument, 'documentId' | 'viewInstanceId' | 'viewId' | 'title'>,
  conversation: AppViewConversation | undefined,
): AppViewDocument {
  const origin = `${APP_VIEW_SCHEME}://${createAppViewHost({ appId, installationId })}`;
  const query = new URLSearchParams({
    nk_revision: installationRevision,
    nk_routeId: documentId,
  });
  return {
    documentId,
    viewInstanceId,
    appId,
    appName: name,
    viewId,
    title,
    address: toFrameAddress(`${origin}/${viewId}/index.html?${query}`),
    origin,
    // Only the user sends messages.
    operations: ['input.prefill', 'input.addAttachment', 'open-link'],
    conversation: conversation ?? null,
    bindingRevision: 1,
  };
}
