// The extension's background part. It answers the application and the extension's own menu.

import { Connection } from './connection.js';
import {
  allowAgent,
  forgetTab,
  isStopped,
  siteOf,
  stopAgent,
  untilStopped,
} from './tools/agent-tabs.js';
import { findTab, readFrames, showIndicator } from './tools/pages.js';
import { invokeTool, toolList } from './tools/tools.js';

const maxContextLength = 100_000;
const { version } = chrome.runtime.getManifest();

const connection = new Connection({
  onMessage: receive,
  onOpen: async () => connection.send({ method: 'extensionInfo', params: await describeSelf() }),
});

/** The answers to the extension's own requests, by id. */
const waiting = new Map();
let lastId = 0;

const requests = {
  'tools/discover': () => ({ tools: toolList }),
  'tools/invoke': ({ tool, arguments: input }) => invokeTool(tool, input),
  'tabs/list': async () => ({ tabs: (await chrome.tabs.query({})).map(summarize) }),
  'tabs/captureContext': captureContext,
};

async function receive(message) {
  const { id, method, params = {} } = message;
  if (method === 'ping') connection.send({ method: 'pong' });
  else if (method === 'appInfo') await followUpdate(params);
  else if (method === undefined) {
    waiting.get(id)?.(message);
    waiting.delete(id);
  } else if (requests[method]) {
    try {
      connection.send({ id, result: await requests[method](params) });
    } catch (error) {
      const { code, details } = error;
      connection.send({ id, error: { message: error.message, code, details } });
    }
  }
}

async function describeSelf() {
  const { installType } = (await chrome.management?.getSelf?.().catch(() => ({}))) ?? {};
  const brands = navigator.userAgentData?.brands.map(({ brand }) => brand) ?? [];
  const [browserType, displayName] = brands.includes('Microsoft Edge')
    ? ['edge', 'Microsoft Edge']
    : brands.includes('Google Chrome')
      ? ['chrome', 'Google Chrome']
      : ['chromium', 'Chromium'];
  return {
    displayName,
    browserType,
    extensionVersion: version,
    extensionInstallType: installType,
    browserConnectorInstallSourceId: await readInstallSource(),
    browserId: await readBrowserId(),
    capabilities: ['mcp-tools', 'browser-tab-handoff', 'selected-page-read'],
  };
}

/** Stays the same for this profile of the browser, so that the application knows it again after an interruption. */
async function readBrowserId() {
  const { browserId = crypto.randomUUID() } = await chrome.storage.local.get('browserId');
  await chrome.storage.local.set({ browserId });
  return browserId;
}

/** Says which copy this is. The application writes the file beside the extension. */
async function readInstallSource() {
  const response = await fetch(chrome.runtime.getURL('deployment.json')).catch(() => undefined);
  return (await response?.json().catch(() => undefined))?.installSourceId;
}

/** The application replaces the extension's files when it is updated. The browser must then load them again. */
async function followUpdate({ browserConnectorVersion, browserConnectorInstallSourceId }) {
  if (!browserConnectorVersion || browserConnectorVersion === version) return;
  if ((await readInstallSource()) === browserConnectorInstallSourceId) chrome.runtime.reload();
}

const summarize = ({ id, title, url, active, status, windowId }) => ({
  tabId: id,
  title,
  url,
  active,
  status,
  windowId,
});

function captureContext({ tabId, expectedOrigin }) {
  return untilStopped(tabId, async () => {
    const tab = await findTab(tabId);
    await showIndicator(tabId);
    const frames = await readFrames(tab, 'text', [], expectedOrigin);
    const text = frames.map(({ value }) => value).join('\n\n');
    return {
      tab: summarize(tab),
      text: text.slice(0, maxContextLength),
      isTruncated: text.length > maxContextLength,
    };
  });
}

function openInTask(tab) {
  const id = ++lastId;
  return new Promise((resolve) => {
    waiting.set(id, ({ result }) => resolve(result?.ok === true));
    connection.send({ id, method: 'tabs/openInChat', params: { tab: summarize(tab) } });
  });
}

/** The messages of the menu and of the indicator in a page. */
const ownMessages = {
  stop: ({ tabId }, sender) => stopAgent(tabId ?? sender.tab.id),
  allow: ({ tabId }) => allowAgent(tabId),
  status: async () => {
    if (!connection.isOpen) await connection.connect();
    const tab = await findTab();
    return {
      isConnected: connection.isOpen,
      isStopped: await isStopped(tab.id),
      isWebPage: siteOf(tab.url).startsWith('http'),
      tabId: tab.id,
    };
  },
  ask: async ({ tabId }) => connection.isOpen && openInTask(await findTab(tabId)),
};

chrome.runtime.onMessage.addListener((message, sender, answer) => {
  const run = Object.hasOwn(ownMessages, message.type) && ownMessages[message.type];
  if (!run) return false;
  run(message, sender).then(answer, () => answer(undefined));
  return true;
});
chrome.tabs.onRemoved.addListener((tabId) => forgetTab(tabId));
connection.start();
