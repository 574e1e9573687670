import { randomUUID } from 'node:crypto';
import type { Sender } from '#platform/shell/api.ts';
import type { BrowserResult } from '#shared/in-app-browser/records.ts';
import {
  getInAppBrowserSessionKey,
  type InAppBrowserSessionRef,
} from '#shared/in-app-browser/session-ref.ts';
import { captureBrowserTaskSource } from './cloud/task-source.ts';
import type { InAppBrowser } from './in-app-browser.ts';
import { isHtmlPath } from './restore/restore-entry.ts';
import { fail } from './tabs/failures.ts';
import type { TabRequest } from './tabs/tab-admission.ts';
import type { OpenTabOptions, OpenTabRequest, OpenTabResult } from './tabs/tab-opening.ts';
import type { BrowserWindow } from './tabs/tab-record.ts';

export interface OpenFileRequest {
  subChatId: string;
  filePath: string;
  description?: string;
  /** An `inline` preview gets a session of its own, which the page closes. */
  presentation?: 'tab' | 'inline';
}

/** Opens what the user or the agent has chosen. The session's saved tabs come back first, so that none is lost. */
export async function openAddress(
  browser: InAppBrowser,
  request: OpenTabRequest,
  window: BrowserWindow,
  from?: Sender,
): Promise<OpenTabResult> {
  const restored = await browser.restore.queryInAppBrowserSession(request, window);
  if (!restored.ok) return restored;
  const options: OpenTabOptions = { isChosen: true };
  if ('cloudSource' in request) {
    try {
      if (!from) throw new Error('Only pages show cloud tasks');
      const { cloudSources } = browser;
      options.cloudSource = captureBrowserTaskSource(from, request.cloudSource, cloudSources);
    } catch {
      return fail('access_denied', 'Browser cloud source is unavailable');
    }
  }
  const { url } = request;
  const isOpen = browser.tabs.listBySession(request).some((tab) => tab.url === url);
  const address = url && !isOpen ? { url: await browser.resolveLink(url) } : {};
  const resolved = { ...request, ...address };
  const opened = await browser.opening.createInAppBrowserTab(resolved, window, undefined, options);
  const { cloudSource } = options;
  if (opened.ok && !opened.reused && cloudSource) {
    const { tabs, identities, sessions } = browser;
    // Nobody could use or close its pages any more.
    cloudSource.subscribe(() => {
      const isOpen = tabs
        .listBySession(request)
        .some((tab) => identities.sourceOf(tab) === cloudSource);
      if (isOpen) sessions.releaseSession(request);
    });
  }
  return opened;
}

/** Opens an HTML document of the conversation. */
export async function openFile(
  browser: InAppBrowser,
  { subChatId, filePath, description, presentation = 'tab' }: OpenFileRequest,
  window: BrowserWindow,
): Promise<OpenTabResult> {
  const restored = await browser.restore.queryInAppBrowserSession({ subChatId }, window);
  if (!restored.ok) return restored;
  if (!isHtmlPath(filePath)) return fail('not_supported', 'Only local HTML files can be opened');
  const file = browser.toLocalFile(subChatId, filePath);
  file.filePath = await file.verifyAccess(filePath);
  const { opening } = browser;
  if (presentation === 'tab') {
    return opening.createInAppBrowserTab({ subChatId, description }, window, file);
  }
  const scopeId = `html-preview-${randomUUID()}`;
  const generation = browser.identity.getInAppBrowserIdentityGeneration();
  browser.inlineFiles.add(scopeId, {
    windowId: window.id,
    hostCurrent: () => !window.isClosed,
    current: () => browser.identity.peekInAppBrowserIdentityGeneration() === generation,
    release: () => browser.sessions.releaseContentScope(scopeId),
  });
  const request = { subChatId: scopeId, description };
  const opened = await opening.createInAppBrowserTab(request, window, file, {
    isWindowLocal: true,
  });
  if (!opened.ok) browser.inlineFiles.release(scopeId);
  return opened;
}

export function activateTab(
  browser: InAppBrowser,
  request: TabRequest,
  window: BrowserWindow,
): BrowserResult {
  const admitted = browser.admission.requireTab(request, window);
  if (!admitted.ok) return admitted;
  browser.opening.activate(admitted.record);
  return { ok: true, snapshot: browser.publisher.publish(admitted.record) };
}

/**
 * Moves a session's tabs to another window, where their pages load again. Returns the reason if that is impossible,
 * and never throws.
 */
export async function transferInAppBrowserSession(
  browser: InAppBrowser,
  session: InAppBrowserSessionRef,
  fromWindowId: number,
  toWindow: BrowserWindow,
): Promise<{ ok: true } | { ok: false; error: string }> {
  const { tabs, events, mounting, publisher } = browser;
  const moved = tabs.listBySession(session).filter(({ windowId }) => windowId === fromWindowId);
  if (toWindow.isClosed) return { ok: false, error: 'No browser host window exists' };
  try {
    await Promise.all(moved.map((tab) => mounting.unmount(tab)));
  } catch {
    return { ok: false, error: 'The pages could not be moved; retry the operation' };
  }
  for (const tab of moved) tab.windowId = toWindow.id;
  const key = getInAppBrowserSessionKey(session);
  if (events.cloudWindows.has(key)) events.cloudWindows.set(key, toWindow.id);
  publisher.publish({ ...session, windowId: toWindow.id });
  return { ok: true };
}
