// Reaches into the pages of the browser's tabs.

import { siteOf } from './agent-tabs.js';

const loadTimeoutMs = 15_000;

/** Returns the tab, or the one that the user looks at. */
export async function findTab(tabId) {
  if (tabId !== undefined) {
    const tab = await chrome.tabs.get(tabId).catch(() => undefined);
    if (!tab) throw new Error(`There is no tab ${tabId}. Call list_tabs.`);
    if (!tab.discarded && tab.status !== 'unloaded') return tab;
    // The browser puts tabs to sleep to save memory, and wakes them only when the user looks at them.
    await chrome.tabs.reload(tabId);
    return whenLoaded(tabId);
  }
  const { id: windowId } = await chrome.windows.getLastFocused({ windowTypes: ['normal'] });
  const [tab] = await chrome.tabs.query({ active: true, windowId });
  if (!tab) throw new Error('The browser has no open tab.');
  return tab;
}

export const describeTab = (tab) => `tab ${tab.id}: ${tab.title || 'Untitled'} (${tab.url})`;

/** Waits until the tab has loaded. Returns it as it is then, also if it takes too long. */
export async function whenLoaded(tabId, timeoutMs = loadTimeoutMs) {
  const end = Date.now() + timeoutMs;
  let tab = await chrome.tabs.get(tabId);
  while (tab.status !== 'complete' && Date.now() < end) {
    await new Promise((resolve) => setTimeout(resolve, 100));
    tab = await chrome.tabs.get(tabId);
  }
  return tab;
}

/** Calls a function of "page-tools.js" in the frames of a page. The result says which document answered. */
export async function callPage(tabId, name, args = [], frameIds = undefined) {
  const target = frameIds ? { tabId, frameIds } : { tabId, allFrames: true };
  try {
    await chrome.scripting.executeScript({ target, files: ['page/page-tools.js'] });
    const results = await chrome.scripting.executeScript({
      target,
      func: (method, values) => ({
        origin: location.origin,
        value: globalThis.pageTools[method](...values),
      }),
      args: [name, args],
    });
    return results.flatMap(({ frameId, documentId, result }) =>
      result ? [{ frameId, documentId, ...result }] : [],
    );
  } catch (error) {
    throw new Error(
      `The browser does not let extensions use this page (${error.message}). Tell the user if you need it.`,
    );
  }
}

/** Reads all frames of a page. Throws if the page does not belong to the expected site. */
export async function readFrames(tab, name, args, expectedOrigin) {
  const frames = await callPage(tab.id, name, args);
  const main = frames.find(({ frameId }) => frameId === 0);
  const after = await chrome.tabs.get(tab.id);
  const isExpected =
    expectedOrigin === undefined ||
    (main?.origin === expectedOrigin && siteOf(after.url) === expectedOrigin);
  if (isExpected) return frames;
  throw Object.assign(new Error('The selected page changed site. Reselect the page.'), {
    code: 'CAPTURE_UNAVAILABLE',
    details: { reason: 'site_changed' },
  });
}

export async function showIndicator(tabId) {
  const target = { tabId };
  // Pages that extensions cannot use have no indicator, and the agent cannot use them either.
  await chrome.scripting
    .executeScript({ target, files: ['page/indicator.js'] })
    .then(() =>
      chrome.scripting.executeScript({ target, func: () => globalThis.agentIndicator.show() }),
    )
    .catch(() => {});
}

/** Keeps the indicator out of pictures and from under the mouse. */
export async function hideIndicator(tabId) {
  await chrome.scripting
    .executeScript({ target: { tabId }, func: () => globalThis.agentIndicator?.hide() })
    .catch(() => {});
}
