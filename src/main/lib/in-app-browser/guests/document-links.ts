import type { PageIdentities } from '../sites/page-identity.ts';
import type { LocalDocuments } from '../documents/local-documents.ts';
import { isHtmlPath } from '../restore/restore-entry.ts';
import type { PageRequests } from '../tabs/page-requests.ts';
import type { TabOpening } from '../tabs/tab-opening.ts';
import type { BrowserWindow, InAppBrowserTab, LocalFile } from '../tabs/tab-record.ts';

interface Deps {
  documents: LocalDocuments;
  identities: PageIdentities;
  opening: TabOpening;
  requests: PageRequests;
  toLocalFile: (subChatId: string, filePath: string) => LocalFile;
  isCurrent: (tab: InAppBrowserTab) => boolean;
  findWindow: (id: number) => BrowserWindow | undefined;
  getPartition: (tab: InAppBrowserTab) => string | undefined;
}

/** Opens the local HTML document that another one links to, in a new tab. */
export async function openLocalDocumentLink(
  tab: InAppBrowserTab,
  url: string,
  deps: Deps,
): Promise<void> {
  const { documents, identities, opening, requests, toLocalFile } = deps;
  if (!('subChatId' in tab) || !deps.isCurrent(tab)) return;
  const partition = deps.getPartition(tab);
  const filePath = partition && documents.resolveResource(url, partition);
  if (!filePath || !isHtmlPath(filePath)) return;
  const { subChatId } = tab;
  const window = deps.findWindow(tab.windowId);
  await identities.runWithPageIdentity(tab, async () => {
    const authorize = tab.localFile?.authorizeResource;
    if (authorize) {
      const request = { scopeId: subChatId, filePath };
      const isCurrent = (): boolean => deps.isCurrent(tab);
      return requests.openInAppBrowserFileForDocument(request, window, isCurrent, authorize);
    }
    const file = toLocalFile(subChatId, filePath);
    return opening.createInAppBrowserTab({ subChatId, activate: true }, window, file);
  });
}
