import { windowManager } from '#main/lib/desktop/window-manager.ts';
import type { Sender, ShellWindow } from '#platform/shell/api.ts';
import { getDesktopApiDocumentIdentity } from '#shared/desktop-api/access.ts';
import { CodedError } from '#shared/errors.ts';

const mainDocument = getDesktopApiDocumentIdentity('/index.html');

/**
 * Returns a test that fails once the document may not use recognition tasks any more. Throws "ASR_DEV_FORBIDDEN" if it may
 * not now. The shell admits only top-level documents of the application's own origin.
 */
export function captureAsrDevDocument(
  from: Pick<Sender, 'address' | 'isCurrent' | 'page'>,
  documentIdentity: string | undefined,
  resolveWindow: (pageId: number) => Pick<ShellWindow, 'role' | 'isClosed' | 'page'> | undefined,
): () => boolean {
  const isTrusted = (): boolean => {
    try {
      const window = resolveWindow(from.page.id);
      return (
        window !== undefined &&
        !window.isClosed &&
        ['workspace', 'pop'].includes(window.role ?? '') &&
        window.page === from.page &&
        from.isCurrent &&
        documentIdentity !== undefined &&
        getDesktopApiDocumentIdentity(from.address) === documentIdentity
      );
    } catch {
      return false;
    }
  };
  if (!isTrusted()) throw new CodedError('ASR_DEV_FORBIDDEN');
  return isTrusted;
}

/** Does the same for the main page's document, in whose windows users can dictate. */
export function trusted(from: Sender): () => boolean {
  return captureAsrDevDocument(from, mainDocument, (id) => windowManager.findByWebContentsId(id));
}
