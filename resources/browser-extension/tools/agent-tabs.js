// Remembers which tabs the agent uses, which site it last saw in each, and where the user has stopped it.

const stops = new EventTarget();

/** The browser may end the service worker at any time, so the state is kept in the session's storage. */
async function read() {
  const { sites = {}, stopped = {} } = await chrome.storage.session.get(['sites', 'stopped']);
  return { sites, stopped };
}

// Changes are made one after the other, so that none is lost.
let lastChange = Promise.resolve();
function change(update) {
  lastChange = lastChange.then(async () => {
    const state = await read();
    update(state);
    await chrome.storage.session.set(state);
  });
  return lastChange;
}

export function siteOf(url) {
  if (!url || !URL.canParse(url)) return '';
  const { origin, protocol } = new URL(url);
  return origin === 'null' ? protocol : origin;
}

/** Throws if the tab shows the application itself or its page for phones, where the agent could approve its own requests. */
export async function assertForeign({ id, url }) {
  const isOwn = URL.canParse(url) && new URL(url).hostname === 'app.localhost';
  if (!isOwn && !(await isForPhones(id))) return;
  throw new Error(`Tab ${id} shows this application, which you cannot use here. Name another tab.`);
}

/** The page for phones has an address of the user's choice. */
async function isForPhones(tabId) {
  const func = () => document.querySelector('meta[name="nuvikwork-control"]') !== null;
  const results = await chrome.scripting.executeScript({ target: { tabId }, func }).catch(() => []);
  return results[0]?.result === true;
}

export const noteSite = (tab) =>
  change(({ sites }) => {
    sites[tab.id] = siteOf(tab.url);
  });

/** Throws unless the tab still shows the site that the agent last saw there. */
export async function assertSameSite(tab) {
  const known = (await read()).sites[tab.id];
  if (known === undefined) throw new Error(`Read tab ${tab.id} before you act in it.`);
  const current = siteOf(tab.url);
  if (known === current) return;
  throw new Error(
    `Tab ${tab.id} has moved from ${known} to ${current} since you last looked at it. Nothing was done. Read the page again before you go on.`,
  );
}

export async function stopAgent(tabId) {
  await change(({ stopped }) => {
    stopped[tabId] = true;
  });
  stops.dispatchEvent(new CustomEvent('stop', { detail: tabId }));
}

export const allowAgent = (tabId) => change(({ stopped }) => delete stopped[tabId]);

export const isStopped = async (tabId) => (await read()).stopped[tabId] === true;

export const forgetTab = (tabId) =>
  change(({ sites, stopped }) => {
    delete sites[tabId];
    delete stopped[tabId];
  });

const createRefusal = (tabId) =>
  Object.assign(
    new Error(
      `The user has stopped you in tab ${tabId}. Do not go on there. The user can allow it again in the extension's menu.`,
    ),
    { code: 'CAPTURE_UNAVAILABLE', details: { reason: 'stopped_by_user' } },
  );

/** Throws if the user has stopped the agent in the tab. Call it before each step that changes a page. */
export async function assertNotStopped(tabId) {
  if (await isStopped(tabId)) throw createRefusal(tabId);
}

/** Runs the work unless the user has stopped the agent in the tab, and fails as soon as the user does. */
export async function untilStopped(tabId, work) {
  await assertNotStopped(tabId);
  let onStop;
  const stopped = new Promise((_resolve, reject) => {
    onStop = ({ detail }) => detail === tabId && reject(createRefusal(tabId));
    stops.addEventListener('stop', onStop);
  });
  try {
    return await Promise.race([work(), stopped]);
  } finally {
    stops.removeEventListener('stop', onStop);
  }
}
