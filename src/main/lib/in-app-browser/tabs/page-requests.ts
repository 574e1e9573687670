import { lstat } from 'node:fs/promises';
import type { Page } from '#platform/shell/api.ts';
import type { Guest, GuestLoadOptions } from '#platform/shell/guests/api.ts';
import type { InAppBrowserSessionRef } from '#shared/in-app-browser/session-ref.ts';
import { isHtmlPath } from '../restore/restore-entry.ts';
import type { BrowserContentScopeRegistry } from './content-scopes.ts';
import { fail, scopeUnavailable } from './failures.ts';
import type { OpenTabResult, TabOpening } from './tab-opening.ts';
import type { BrowserWindow } from './tab-record.ts';

/** The form that a page sends to the window that it opens. */
export interface BrowserFormBody {
  contentType: string;
  boundary?: string;
  data: readonly Uint8Array[];
}

export interface PageWindowRequest {
  url: string;
  referrer: string;
  disposition: string;
  postBody?: BrowserFormBody;
  /** Keeps the window that the page has opened already, with its opener and its form data. */
  accept?: (options: { host: Page; slot: string }) => Promise<Guest>;
}

export interface DocumentFileRequest {
  /** The content scope of the document that links to the file. */
  scopeId: string;
  filePath: string;
  description?: string;
}

interface Deps {
  opening: TabOpening;
  scopes: BrowserContentScopeRegistry;
}

const sourceHasChanged = fail('page_destroyed', 'Browser source page changed');
const documentHasChanged = fail('page_destroyed', 'Browser source document changed');
/** The content of such a window comes from its opener, and cannot be loaded again. */
const isContent = (url: string): boolean => /^(?:about:blank(?:#|$)|blob:)/.test(url);

/** Opens the tabs that pages and documents ask for. */
export class PageRequests {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async openInAppBrowserTabFromPage(
    session: InAppBrowserSessionRef,
    { url, referrer, disposition, postBody, accept }: PageWindowRequest,
    window: BrowserWindow | undefined,
    isCurrent: () => boolean,
  ): Promise<OpenTabResult> {
    if (!isCurrent()) return sourceHasChanged;
    const options: GuestLoadOptions = referrer ? { referrer } : {};
    if (postBody) {
      const { contentType, boundary, data } = postBody;
      if (/[\r\n]/.test(contentType + (boundary ?? ''))) {
        return fail('invalid_argument', 'Invalid browser form content type');
      }
      options.postBody = Buffer.concat(data);
      options.headers = {
        'Content-Type': contentType + (boundary ? `; boundary=${boundary}` : ''),
      };
    }
    const adopt = accept && window && ((slot: string) => accept({ host: window.page, slot }));
    const target = isContent(url) ? {} : { url };
    const request = { ...session, ...target, activate: disposition !== 'background-tab' };
    return this.#deps.opening.createInAppBrowserTab(request, window, undefined, {
      options,
      current: isCurrent,
      adopt,
    });
  }

  /** `authorize` returns the file's real path, and throws if the document may not open it. */
  async openInAppBrowserFileForDocument(
    { scopeId, filePath, description }: DocumentFileRequest,
    window: BrowserWindow | undefined,
    isCurrent: () => boolean,
    authorize: (file: string) => Promise<string>,
  ): Promise<OpenTabResult> {
    const { opening, scopes } = this.#deps;
    if (!window || !scopes.allows(scopeId, window.id)) return scopeUnavailable;
    if (!isCurrent()) return documentHasChanged;
    try {
      const file = await authorize(filePath);
      if (!isHtmlPath(file) || !(await lstat(file)).isFile()) {
        return fail('not_supported', 'Only local HTML files can be opened');
      }
      if (!isCurrent()) return documentHasChanged;
      const request = { subChatId: scopeId, description, activate: true };
      const localFile = { filePath: file, verifyAccess: authorize, authorizeResource: authorize };
      return await opening.createInAppBrowserTab(request, window, localFile, {
        current: isCurrent,
      });
    } catch {
      return fail('access_denied', 'The local HTML file is not available to this document');
    }
  }
}
