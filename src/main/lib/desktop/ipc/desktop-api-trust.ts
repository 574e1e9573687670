import type { Page, Sender, ShellWindow, Windows } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { getDesktopApiDocumentIdentity } from '#shared/desktop-api/access.ts';

/**
 * Identifies the document that sent a message. The shell admits only top-level documents of the application's
 * own origin, so frames and other origins never produce one.
 */
type TrustEvent = Pick<Sender, 'page' | 'address' | 'isCurrent'>;

interface Entry {
  readonly documents: ReadonlySet<string | undefined>;
  generation: number;
}

export type DesktopApiTrustRegistry = ReturnType<typeof createDesktopApiTrustRegistry>;

/** Creates a registry of the documents that each page may show while it uses `desktopApi`. */
export function createDesktopApiTrustRegistry() {
  const entries = new WeakMap<Page, Entry>();

  const isAllowedDocument = (page: Page, address: string): boolean =>
    entries.get(page)?.documents.has(getDesktopApiDocumentIdentity(address)) ?? false;

  const isTrusted = (event: TrustEvent): boolean => {
    try {
      return event.isCurrent && isAllowedDocument(event.page, event.address);
    } catch {
      // A sender that cannot be inspected is not trusted.
      return false;
    }
  };

  return {
    isAllowedDocument,
    isTrusted,

    /** Replaces the page's documents. Throws, and changes nothing, if one is not the application's own. */
    register(page: Page, addresses: readonly string[]): void {
      const documents = new Set(addresses.map(getDesktopApiDocumentIdentity));
      if (documents.size === 0 || documents.has(undefined)) {
        throw new Error('Invalid desktopApi document registration');
      }
      entries.set(page, { documents, generation: 0 });
    },

    unregister(page: Page): void {
      entries.delete(page);
    },

    /** Makes every earlier capture of the page fail. New calls stay trusted. */
    invalidate(page: Page): void {
      const entry = entries.get(page);
      if (entry) entry.generation += 1;
    },

    /** Returns a check for long operations. It fails for good once the page's registration changes. */
    capture(event: TrustEvent): () => boolean {
      const entry = entries.get(event.page);
      const generation = entry?.generation;
      return () =>
        entry !== undefined &&
        entries.get(event.page) === entry &&
        entry.generation === generation &&
        isTrusted(event);
    },
  };
}

export const desktopApiTrust = createDesktopApiTrustRegistry();

/** Builds a trust event for the document that the window shows now. */
export function createTrustEvent({ page, isClosed }: ShellWindow): TrustEvent {
  return { page, address: page.address, isCurrent: !isClosed };
}

/** Registers each new window for the document that it was opened with. The shell's dialogs have none. */
export function trustApplicationWindows(
  windows: Pick<Windows, 'onCreated'>,
  trust = desktopApiTrust,
): Dispose {
  return windows.onCreated((window) => {
    const { page } = window;
    if (!getDesktopApiDocumentIdentity(page.address)) return;
    trust.register(page, [page.address]);
    page.onUnloaded(() => trust.invalidate(page));
    window.onClosed(() => trust.unregister(page));
  });
}
