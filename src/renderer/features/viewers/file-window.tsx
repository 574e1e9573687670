import { LogIn } from 'lucide-react';
import { useEffect, useMemo } from 'react';
import * as z from 'zod/mini';
import type { PreviewReference } from '#renderer/platform/annotations/reference.ts';
import { draftInTask, useDraft } from '#renderer/platform/composer/draft.ts';
import { useDraftReferences } from '#renderer/platform/composer/use-draft-references.ts';
import { FileLinksContext } from '#renderer/platform/design/markdown/file-links.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import {
  useIdentityReading,
  usePageServices,
  usePageSession,
} from '#renderer/platform/identity/page-context.ts';
import { PageSessionProvider } from '#renderer/platform/identity/page-session-provider.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { usePrivateStorage } from '#renderer/platform/storage/use-private-storage.ts';
import { FileView } from '#renderer/platform/viewers/file-view.tsx';
import { useFileActions } from '#renderer/platform/viewers/use-file-actions.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { useFileLinks } from './use-file-links.ts';

const shownFileSchema = z.object({ chatId: z.string(), subChatId: z.string(), path: z.string() });
type ShownFile = z.infer<typeof shownFileSchema>;

/** Shows the file that the window's address names, in a window without a conversation. */
export function FileWindow({ address }: { address: string }) {
  const { identity } = usePageServices();
  const reading = useIdentityReading();
  const file = useMemo(
    () => shownFileSchema.parse(Object.fromEntries(new URLSearchParams(address))),
    [address],
  );
  const { scope } = identity;
  if (reading.kind === 'loading') return null;
  if (reading.kind === 'failed' || !reading.account.loggedIn || !scope) {
    return (
      <div className="flex h-full">
        <EmptyState icon={LogIn} title={t('viewer.signedOut')} />
      </div>
    );
  }
  return (
    <PageSessionProvider key={scope.activationId}>
      <OwnFile {...file} />
    </PageSessionProvider>
  );
}

/** Waits for what the user has typed in other windows, to which annotations are added. */
function OwnFile(file: ShownFile) {
  return usePrivateStorage(usePageSession()) && <DetachedFile {...file} />;
}

function DetachedFile({ chatId, subChatId, path }: ShownFile) {
  const name = fileNameOf(path);
  useEffect(() => void (document.title = name), [name]);
  const annotate = useAnnotateElsewhere(draftInTask(chatId, subChatId));
  const { openWindow } = useFileActions(subChatId);
  const links = useFileLinks({ subChatId, path }, openWindow);
  return (
    <main className="flex h-full flex-col pt-1">
      <FileLinksContext value={links}>
        <FileView file={{ subChatId, path, name }} onAnnotate={annotate} />
      </FileLinksContext>
    </main>
  );
}

/** Returns a function that adds an annotation to a message that the user writes in another window. */
function useAnnotateElsewhere(draftName: string): (added: PreviewReference) => void {
  const references = useDraftReferences();
  // Only a draft that is in use follows what the other window changes.
  useDraft(draftName);
  return (added) => {
    references
      .setReferences(draftName, [...references.read(draftName), added])
      .then(() => toast.success(t('annotation.added')), showErrorToast);
  };
}
