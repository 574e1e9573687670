import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import { openAddress } from '#main/lib/in-app-browser/browser-operations.ts';
import { StandardWebLinks } from '#main/lib/in-app-browser/links/standard-web-links.ts';
import { createTestBrowser } from '#main/lib/in-app-browser/test/test-browser.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { createTestShell, type TestShell } from '#platform/shell/test-shell.ts';
import { silentLogger } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import type {
  StandardWebGuestName,
  StandardWebNotice,
  StandardWebOpening,
  StandardWebToolCall,
} from '#shared/standard-web/opening.ts';
import { signInTestAccount, type TestAccount } from '#test/account.ts';
import { eventually } from '#test/eventually.ts';
import { BusinessBrowserPages } from './browser-pages.ts';
import { StandardWebTambloNavigationService } from './business-navigation.ts';
import { StandardWebGuestService } from './guest-service.ts';
import type { LinkRuleSnapshot } from './link-rules.ts';
import { StandardWebTambloAutoLoginError } from './opening-failures.ts';
import { identifyDocument, StandardWebOpenings } from './openings.ts';
import { PageCalls } from './page-calls.ts';
import { BusinessPageTools } from './page-tools.ts';

vi.setConfig({ testTimeout: 90_000, hookTimeout: 90_000 });

const documentUrl = 'https://docs.tamblo.test/i/nodes/plan';
const suppliesUrl = 'https://www.felto.test/supplies';
const rules = [
  { business: 'tamblo', domains: ['docs.tamblo.test'] },
  { business: 'felto', domains: ['www.felto.test'] },
];
const source = { chatId: 'chat', subChatId: 'sub' };

let shell: TestShell;
let account: TestAccount | undefined;

beforeAll(async () => {
  shell = createTestShell(
    'headless',
    { 'index.html': '<!doctype html><title>Page</title>' },
    { readAddressMap: () => account?.backend.addressMap },
  );
  await shell.shell.app.start();
});
afterAll(() => shell.stop());

async function createWorld() {
  account = await signInTestAccount('local-harbour');
  const { api } = account;
  const { guests: shellGuests, windows } = shell.shell;
  const window: ShellWindow = await windows.open({ role: 'workspace', address: '/index.html' });
  const owner = { window, page: window.page, isCurrent: true };
  // Each test has a back end of its own, whose certificate the guests' browser learns when it starts.
  const site = { partition: `test-${window.id}` };
  const notices: StandardWebNotice[] = [];
  const notify = (_window: number, notice: StandardWebNotice): void => void notices.push(notice);
  const guests = new StandardWebGuestService({
    guests: shellGuests,
    resolveSession: async () => ({
      partition: site.partition,
      session: await shellGuests.session(site.partition),
      isCurrent: true,
      release: () => {},
    }),
    notify,
    log: silentLogger,
  });
  const links = new StandardWebLinks();
  const snapshot: LinkRuleSnapshot = { rules, environment: '', revision: 1, enabled: true };
  links.replaceStandardWebLinkRules(rules);
  const openings: StandardWebOpenings = new StandardWebOpenings({
    guests,
    navigation: new StandardWebTambloNavigationService({
      service: createServiceClient({
        baseUrl: serviceOrigins.api,
        createSession: () => api,
        errorCodes: ({ status, cause }) => new StandardWebTambloAutoLoginError(status, cause),
      }),
      isAutoLoginEnabled: () => true,
      canUseBrowserSession: () => false,
      async resolveSsoTicket() {
        const path = '/api/v1/organizations/current/sso-tickets';
        const { data } = await api.request({ method: 'POST', path, json: {} });
        return { authToken: (data as { auth_token: string }).auth_token };
      },
    }),
    captureSource: (_owner, target) => ({ target, assertCurrent: () => {} }),
    readSnapshot: () => snapshot,
    listBusinessApps: () => links.standardWebAppCatalog,
    localApps: { registrations: [], origins: [] },
    isResourceNavigationEnabled: () => true,
    notify,
    onReleased: (ticketId) => tools.forget(ticketId),
    getLanguage: () => 'en',
    log: silentLogger,
  });
  const calls = new PageCalls<StandardWebToolCall>();
  const tools = new BusinessPageTools({ openings, guests, calls });
  const open = async (url: string, ordinary = false) => {
    const opened = (await openings.open(
      { kind: 'open', url, source, ordinary },
      owner as never,
    )) as StandardWebOpening;
    expect(openings.admit(opened.id, owner)).toBe(true);
    const opening = await openings.navigate(opened.id, owner);
    const ticket = openings.tickets.get(opened.id)!;
    await eventually(() => ticket.record?.ready).toBe(true);
    return { ticket, opening, record: ticket.record!, guest: ticket.record!.guest! };
  };
  const removeRules = (): void => {
    links.replaceStandardWebLinkRules([]);
    openings.applyLinkRules({ ...snapshot, rules: [], revision: 2 });
  };
  return { window, owner, site, openings, guests, tools, calls, notices, open, removeRules };
}

const nameOf = ({
  ticketId,
  descriptor,
}: {
  ticketId: string;
  descriptor: Omit<StandardWebGuestName, 'ticketId'>;
}): StandardWebGuestName => ({
  ticketId,
  handle: descriptor.handle,
  generation: descriptor.generation,
  documentGeneration: descriptor.documentGeneration,
});

test('links open signed in, without a trace of the ticket, until their rule is gone', async () => {
  const { open, openings, notices, removeRules, owner } = await createWorld();
  expect(
    await openings.open({ kind: 'open', url: 'https://other.example/', source }, owner as never),
  ).toBeNull();

  for (const url of [documentUrl, suppliesUrl]) {
    const { guest, record, opening } = await open(url);
    expect(await guest.evaluate('document.querySelector("#user").textContent')).toBe(
      'Signed in as Alex',
    );
    expect(record.descriptor.documentUrl).toBe(url);
    expect(JSON.stringify([opening, notices])).not.toContain('sso_ticket');
  }
  const pages = Array.from(openings.tickets.values(), ({ record }) => record!.guest!);
  removeRules();
  await eventually(() => pages.every(({ isClosed }) => isClosed)).toBe(true);
  await eventually(() => openings.tickets.size).toBe(0);
  expect(notices.filter(({ type }) => type === 'ticket-released')).toHaveLength(2);
});

test('a page that is opened without sign-in does not know the user', async () => {
  const { open } = await createWorld();
  const { guest } = await open(documentUrl, true);
  expect(await guest.evaluate('document.querySelector("#user").textContent')).toBe(
    'You are not signed in',
  );
});

/** Connects as the SDK does, and answers each message with an echo. */
const connectScript = `new Promise((resolve) => {
  addEventListener('message', ({ data, ports: [port] }) => {
    if (data.role !== 'business') return (window.wasRevoked = true);
    port.onmessage = ({ data }) => port.postMessage({ jsonrpc: '2.0', id: data.id, result: data.params });
    resolve(true);
  });
  __nuvikworkNativeEndpoint.request({ type: 'connect' });
})`;

test('a document and the page that shows it talk over a port, which other sites do not get', async () => {
  const { open, guests, owner, tools, calls, openings } = await createWorld();
  const { guest, record, ticket } = await open(suppliesUrl, true);
  const ownerId = owner.window.id;
  const ticketId = ticket.descriptor.id;
  const name = nameOf({ ticketId, descriptor: record.descriptor });
  const connected = guest.evaluate(connectScript);
  expect(() => guests.connect(ownerId, { ...name, documentGeneration: 0 })).toThrow('unavailable');
  guests.connect(ownerId, name);
  expect(await connected).toBe(true);
  const received: unknown[] = [];
  guests.listen(ownerId, name, (message) => received.push(message));
  guests.post(ownerId, name, { jsonrpc: '2.0', id: 1, method: 'ping', params: { text: '✓' } });
  await eventually(() => received).toEqual([{ jsonrpc: '2.0', id: 1, result: { text: '✓' } }]);

  const tool = { name: 'request_item', inputSchema: { type: 'object' } };
  tools.report(owner, { ...name, tools: [tool] });
  expect(tools.list('another')).toEqual([]);
  const { signal } = new AbortController();
  const request = {
    page: identifyDocument(ticket),
    tool: 'request_item',
    arguments: { item: 'pens' },
  };
  calls.listen(ownerId, ({ callId, arguments: input }) =>
    calls.answer(ownerId, callId, { content: [{ type: 'text', text: String(input.item) }] }),
  );
  expect(await tools.call('sub', request, signal)).toMatchObject({ content: [{ text: 'pens' }] });

  // The guest leaves for another site, and its tools and its port go.
  await guest.load('https://skills.nuvikwork.test/').catch(() => {});
  await eventually(() => tools.list('sub')).toEqual([]);
  expect(await guest.evaluate('typeof __nuvikworkNativeEndpoint')).toBe('undefined');
  expect(() => guests.post(ownerId, name, {})).toThrow('unavailable');
  expect(await tools.call('sub', request, signal)).toMatchObject({ isError: true });
  await openings.release(ticketId);
  expect(guest.isClosed).toBe(true);
});

test('a page that the user opens in the in-app browser can connect too', async () => {
  const { window, owner, site, openings, guests } = await createWorld();
  const { browser } = createTestBrowser({
    guests: shell.shell.guests,
    findWindow: () => window,
  });
  site.partition = browser.identity.profile.partition;
  const pages = new BusinessBrowserPages({
    openings,
    findWindow: () => window,
    askClose: async () => 'cancelled',
    onPagesChanged: () => {},
    log: silentLogger,
  });
  onTestFinished(pages.follow(browser));
  const opened = await openAddress(browser, { subChatId: 'sub', url: suppliesUrl }, window);
  if (!opened.ok) throw new Error(opened.message);
  const request = { subChatId: 'sub', tabId: opened.tabId };
  await browser.mounting.mount(request, window);
  const tab = browser.tabs.get(opened.tabId)!;
  await eventually(() => tab.loadState).toBe('loaded');
  expect(openings.listBrowserPages(owner)).toEqual([]);

  const guest = browser.tabs.guestOf(tab)!;
  const connected = guest.evaluate(connectScript);
  await eventually(() => openings.listBrowserPages(owner)).toHaveLength(1);
  const [{ id }] = openings.listBrowserPages(owner) as [StandardWebOpening];
  openings.admit(id, owner);
  const { record } = openings.tickets.get(id)!;
  guests.connect(window.id, nameOf({ ticketId: id, descriptor: record!.descriptor }));
  expect(await connected).toBe(true);
  expect(await browser.tabClosing.closeInAppBrowserTab(request, window)).toMatchObject({
    ok: false,
  });
});
