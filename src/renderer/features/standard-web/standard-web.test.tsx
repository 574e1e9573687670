import { act, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import * as z from 'zod';
import { PageConnection } from '#renderer/platform/embedded-apps/page-sdk/page-connection.ts';
import { StandardWebConnection } from '#renderer/platform/embedded-apps/page-sdk/standard-web-connection.ts';
import {
  createPage,
  installDesktop,
  type TestPage,
} from '#renderer/platform/embedded-apps/test/page-windows.ts';
import { PageRoot } from '#renderer/bootstrap/page-root.tsx';
import { draftInTask } from '#renderer/platform/composer/draft.ts';
import { readPrivate } from '#renderer/platform/storage/private-storage.ts';
import { PageSessionContext } from '#renderer/platform/identity/page-context.ts';
import { openLink } from '#renderer/platform/workbench/open-link.ts';
import { usePanelLayout, useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelChat } from '#renderer/platform/workbench/panel/panel-types.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type {
  StandardWebAgentEvent,
  StandardWebAgentObservation,
  StandardWebCloseQuestion,
  StandardWebGuest,
  StandardWebNotice,
  StandardWebOpening,
  StandardWebRequest,
  StandardWebToolCall,
} from '#shared/standard-web/opening.ts';
import { eventually } from '#test/eventually.ts';
import BusinessPageTab from './business-page-tab.tsx';
import BusinessPagesCompanion from './business-pages-companion.tsx';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { standardWebContribution } from './contribution.ts';

/** Each test has a task of its own, since the window remembers the tabs of a task. */
let chat: PanelChat;
const url = 'https://orders.example/7';
const info = { name: 'Orders', version: '1' };
const plainClick = { ctrlKey: false, metaKey: false };
type NoticeContent = Pick<StandardWebNotice, 'type'> & Record<string, unknown>;

beforeEach(() => {
  chat = { id: crypto.randomUUID(), hasPrivateWorkspace: false };
  // The shell's pictures of guests have tests of their own.
  const channel = { post() {}, listen: () => () => {} };
  vi.stubGlobal('shell', { channel: () => channel });
  return contributionRegistry.register(standardWebContribution);
});
afterEach(() => vi.unstubAllGlobals());

/** Plays the main process: it issues tickets and connects the window with the page in the guest. */
class MainProcess {
  readonly requests: StandardWebRequest[] = [];
  readonly tools: string[][] = [];
  readonly answers: { result?: unknown; error?: string }[] = [];
  readonly #notices = new Emitter<StandardWebNotice>();
  readonly #calls = new Emitter<StandardWebToolCall>();
  readonly #messages = new Emitter<unknown>();
  readonly #agentEvents = new Emitter<StandardWebAgentEvent>();
  readonly observations: StandardWebAgentObservation[] = [];
  readonly closeQuestions = new Emitter<StandardWebCloseQuestion>();
  readonly closeDecisions: string[] = [];
  #port: MessagePort | undefined;
  #guest: StandardWebGuest = {
    handle: 'guest',
    generation: 1,
    documentGeneration: 0,
    deliveryNonce: 'first',
    partition: 'persist:site',
    documentUrl: '',
  };
  opening: Partial<StandardWebOpening> | null = {};
  /** The page itself objects to being closed. */
  holdsWork = false;
  readonly replies: Partial<Record<StandardWebRequest['kind'], unknown>> = {
    admit: true,
    'capture-guest-close': 4,
    'authorize-resource': true,
    'suspend-guest': true,
    'browser-pages': [],
  };

  readonly procedures = {
    'settings.getFeatureFlags': () => ({ businessPagesEnabled: true }),
    'standardWeb.request': (request: StandardWebRequest) => {
      this.requests.push(request);
      const { kind } = request;
      const ticket = { id: 'ticket', appId: 'orders', url, guest: this.#guest, ...this.opening };
      if (kind === 'open' && !this.opening) return null;
      if (kind === 'close-guest') return request.confirmed || !this.holdsWork;
      return ['open', 'navigate', 'recover'].includes(kind) ? ticket : this.replies[kind];
    },
    'standardWeb.notices': () => eventStream(this.#notices.on),
    'standardWeb.toolCalls': () => eventStream(this.#calls.on),
    'standardWeb.closeQuestions': () => eventStream(this.closeQuestions.on),
    'standardWeb.answerClose': ({ decision }: { decision: string }) =>
      void this.closeDecisions.push(decision),
    'standardWeb.port': () => eventStream(this.#messages.on),
    'standardWeb.post': ({ message }: { message: unknown }) => this.#port?.postMessage(message),
    'standardWeb.tools': ({ tools }: { tools: { name: string }[] }) =>
      void this.tools.push(tools.map(({ name }) => name)),
    'standardWeb.answerTool': (answer: object) => void this.answers.push(answer),
    'standardWeb.agentEvents': () => eventStream(this.#agentEvents.on),
    'standardWeb.observeAgent': (observation: StandardWebAgentObservation) => {
      this.observations.push(observation);
      return true;
    },
    'app.trackMarketEvent': () => undefined,
    'app.trackPageEvent': () => undefined,
  };

  countOf(kind: StandardWebRequest['kind']): number {
    return this.requests.filter((request) => request.kind === kind).length;
  }

  notify(content: NoticeContent): void {
    const { handle, generation, documentGeneration, deliveryNonce } = this.#guest;
    const about = {
      ticketId: 'ticket',
      guestHandle: handle,
      guestGeneration: generation,
      documentGeneration,
      deliveryNonce,
    };
    act(() => this.#notices.emit({ ...about, ...content } as StandardWebNotice));
  }

  /** Loads a page in the guest, and lets it connect. */
  async load(page: TestPage, sdk: StandardWebConnection): Promise<void> {
    const { ports } = installDesktop(page);
    const documentGeneration = this.#guest.documentGeneration + 1;
    this.#guest = { ...this.#guest, documentGeneration, documentUrl: page.location.href };
    const former = { previousDocumentGeneration: 0, previousDeliveryNonce: '' };
    const change = { type: 'document-changed' as const, guest: this.#guest, ...former };
    this.notify({ ...change, phase: 'committed' });
    this.notify({ ...change, phase: 'ready' });
    await eventually(() => this.countOf('connect')).toBe(documentGeneration);
    const connecting = sdk.connect();
    await eventually(() => ports.length).toBe(1);
    this.#port = ports[0]!;
    this.#port.addEventListener('message', ({ data }) => this.#messages.emit(data));
    this.#port.start();
    await connecting;
  }

  /** Tells the page that follows the agent about an event. */
  async tellAgentEvent(): Promise<void> {
    await eventually(() => this.observations.length).toBe(1);
    const { documentId, subscriptionId } = this.observations[0]!;
    const events = [{ type: 'content_blocked' as const, session_id: 'session' }];
    this.#agentEvents.emit({ documentId, subscriptionId, type: 'events', events });
  }

  async callTool(name: string): Promise<unknown> {
    const { handle, generation, documentGeneration } = this.#guest;
    const guest = { ticketId: 'ticket', handle, generation, documentGeneration };
    this.answers.length = 0;
    this.#calls.emit({ ...guest, callId: 'call', name, arguments: {} });
    await eventually(() => this.answers.length).toBe(1);
    return this.answers[0];
  }
}

function Task({ isActive = true, subChatId = 'chat' }) {
  const panel = useTaskPanel(chat.id);
  const { tabs } = usePanelLayout(chat.id);
  return (
    <>
      <BusinessPagesCompanion chat={chat} subChatId={subChatId} />
      {tabs.map((tab) => (
        <section key={tab.id} aria-label={tab.title ?? 'Page'}>
          <BusinessPageTab chat={chat} subChatId={subChatId} tab={tab} isActive={isActive} />
          <button type="button" onClick={() => panel.requestClose(tab)}>
            Close the tab
          </button>
        </section>
      ))}
    </>
  );
}

async function openPage(main = new MainProcess(), task = <Task />) {
  const page = await renderScreen(task, main.procedures as never);
  await eventually(() => main.countOf('browser-pages')).toBe(1);
  await act(() => openLink(url, plainClick));
  return { main, ...page };
}

function createSdk() {
  const page = createPage('https://orders.example');
  const sdk = new StandardWebConnection(
    info,
    () => new PageConnection(info, page as unknown as Window),
  );
  return { page, sdk };
}

test('a business page opens beside the conversation, and the agent can use its tools', async () => {
  const { main, user } = await openPage();
  const field = await screen.findByRole('textbox');
  const { page, sdk } = createSdk();
  sdk.registerTool('find-order', {}, () => 'Order 7 was sent');
  await main.load(page, sdk);
  main.notify({ type: 'metadata-changed', metadata: { title: 'Order 7', icon: null } });
  await screen.findByRole('region', { name: 'Order 7' });
  await eventually(() => main.tools).toEqual([['find-order']]);
  expect(await main.callTool('find-order')).toMatchObject({
    result: { content: [{ text: 'Order 7 was sent' }] },
  });
  expect(await main.callTool('missing')).toMatchObject({ error: 'Unknown tool' });

  // Only a page in which the user works may write into the message box.
  await expect(sdk.prefill('Ask for the invoice')).rejects.toMatchObject({ code: -32000 });
  act(() => field.focus());
  await sdk.prefill('Ask for the invoice');

  const followed = new Promise((resolve) => sdk.onAgentEvent(({ event }) => resolve(event.type)));
  await main.tellAgentEvent();
  expect(await followed).toBe('content_blocked');

  sdk.onbeforeclose = () => true;
  await user.click(screen.getByRole('button', { name: 'Close the tab' }));
  await user.click(await screen.findByRole('button', { name: 'Cancel' }));
  expect(main.countOf('close-guest')).toBe(0);
  await user.click(screen.getByRole('button', { name: 'Close the tab' }));
  await user.click(await screen.findByRole('button', { name: 'Close anyway' }));
  await waitFor(() => expect(screen.queryByRole('region')).toBeNull());
  expect(main.requests.find(({ kind }) => kind === 'close-guest')).toMatchObject({
    revision: 4,
    confirmed: true,
  });
  await eventually(() => main.countOf('release')).toBe(1);
});

test('a link without a rule is left to the browser, and a removed rule closes its page', async () => {
  const main = new MainProcess();
  main.opening = null;
  await openPage(main);
  expect(screen.queryByRole('region')).toBeNull();
  main.opening = {};
  // Users click twice, and come back to the link later.
  await act(() => Promise.all([openLink(url, plainClick), openLink(url, plainClick)]));
  await act(() => openLink(url, plainClick));
  await screen.findByRole('region');
  await screen.findByRole('textbox');
  await act(() => openLink(url, plainClick));
  expect(main.countOf('open')).toBe(2);
  main.notify({ type: 'ticket-released' });
  await waitFor(() => expect(screen.queryByRole('region')).toBeNull());
});

test('a page that cannot be signed in to can be opened without that', async () => {
  const main = new MainProcess();
  main.opening = { openingFailure: 'auto-login' };
  const { user } = await openPage(main);
  const button = await screen.findByRole('button', { name: 'Open without signing in' });
  main.opening = {};
  await user.click(button);
  await screen.findByRole('textbox');
  expect(main.requests.findLast(({ kind }) => kind === 'open')).toMatchObject({ ordinary: true });
});

test('a page that nobody looks at can be suspended, and opens again for the user', async () => {
  const { main, session, rerender, ...page } = await openPage();
  await screen.findByRole('textbox');
  const show = (isActive: boolean): void =>
    rerender(
      <PageRoot services={page} queryClient={page.queryClient}>
        <PageSessionContext value={session}>
          <Task isActive={isActive} />
        </PageSessionContext>
      </PageRoot>,
    );
  // The user sees the page, so it stays.
  main.notify({ type: 'suspend-request', teardownId: 'one' });
  main.notify({ type: 'business-url-changed', url: `${url}/invoice` });
  main.notify({ type: 'metadata-changed', metadata: { title: 'Order 7', icon: null } });
  await screen.findByRole('region', { name: 'Order 7' });
  show(false);
  await eventually(() => main.requests.at(-1)).toMatchObject({ presented: false });
  expect(main.countOf('suspend-guest')).toBe(0);
  main.notify({ type: 'suspend-request', teardownId: 'two' });
  await eventually(() => main.countOf('suspend-guest')).toBe(1);
  await waitFor(() => expect(screen.queryByRole('textbox')).toBeNull());
  show(true);
  await eventually(() => main.countOf('open')).toBe(2);
  expect(main.requests.findLast(({ kind }) => kind === 'open')).toMatchObject({
    url: `${url}/invoice`,
  });
  await screen.findByRole('textbox');
  const sequence = main.requests.flatMap((request) =>
    request.kind === 'present-guest' ? [request.presentationSequence] : [],
  );
  expect(sequence).toEqual(sequence.map((_, index) => index + 1));
});

test('a hidden page keeps unsaved work, and one link leads to one tab while it is suspended', async () => {
  const { main, session, rerender, ...page } = await openPage();
  await screen.findByRole('textbox');
  const { page: site, sdk } = createSdk();
  let hasUnsavedWork = true;
  const check = vi.fn<() => boolean>(() => hasUnsavedWork);
  sdk.onbeforeclose = check;
  sdk.registerTool('find-order', {}, () => 'found');
  await main.load(site, sdk);
  await eventually(() => main.tools.length).toBe(1);
  rerender(
    <PageRoot services={page} queryClient={page.queryClient}>
      <PageSessionContext value={session}>
        <Task isActive={false} />
      </PageSessionContext>
    </PageRoot>,
  );
  await eventually(() => main.requests.at(-1)).toMatchObject({ presented: false });
  main.notify({ type: 'suspend-request', teardownId: 'one' });
  await eventually(() => check.mock.calls.length).toBe(1);
  expect(await main.callTool('find-order')).toMatchObject({ result: {} });
  expect(main.countOf('suspend-guest')).toBe(0);

  hasUnsavedWork = false;
  main.notify({ type: 'suspend-request', teardownId: 'two' });
  await eventually(() => main.countOf('suspend-guest')).toBe(1);
  await waitFor(() => expect(screen.queryByRole('textbox')).toBeNull());
  await act(() => openLink(url, plainClick));
  expect(screen.getAllByRole('region')).toHaveLength(1);
});

test('the user can close a page that objects by itself', async () => {
  const main = new MainProcess();
  main.holdsWork = true;
  const { user } = await openPage(main);
  await screen.findByRole('textbox');
  const close = () => user.dblClick(screen.getByRole('button', { name: 'Close the tab' }));
  await close();
  await user.click(await screen.findByRole('button', { name: 'Cancel' }));
  await screen.findByRole('textbox');
  await close();
  await user.click(await screen.findByRole('button', { name: 'Close anyway' }));
  await waitFor(() => expect(screen.queryByRole('region')).toBeNull());
  expect(main.countOf('close-guest')).toBe(3);
});

test('a page that can do so shows another resource itself', async () => {
  const main = new MainProcess();
  main.opening = { resourceNavigation: { resourceId: '7' } };
  await openPage(main);
  await screen.findByRole('textbox');
  const { page, sdk } = createSdk();
  const navigate = vi.fn<(target: unknown) => void>();
  sdk.onnavigate = navigate;
  await main.load(page, sdk);
  await eventually(() => main.tools.length).toBe(1);
  const follow = async (id: string): Promise<void> => {
    const next = `https://orders.example/${id}`;
    main.opening = { id, url: next, resourceNavigation: { resourceId: id } };
    await act(() => openLink(next, plainClick));
  };
  await follow('8');
  expect(navigate).toHaveBeenCalledExactlyOnceWith({
    url: 'https://orders.example/8',
    resourceId: '8',
  });
  expect(screen.getAllByRole('region')).toHaveLength(1);
  expect(main.requests.at(-1)).toEqual({ kind: 'release', ticketId: '8' });
  sdk.onnavigate = undefined;
  await follow('9');
  await waitFor(() => expect(screen.getAllByRole('region')).toHaveLength(2));
});

test('a page beside a task in the background writes into the message box of that task', async () => {
  const main = new MainProcess();
  chat = { ...chat, isBackground: true, cloudScope: { runtimeId: 'here', generation: 1 } };
  await openPage(main, <Task subChatId={chat.id} />);
  const field = await screen.findByRole('textbox');
  expect(main.requests.find(({ kind }) => kind === 'open')).toMatchObject({
    source: { cloudSource: { kind: 'cloud', taskId: chat.id, scope: { runtimeId: 'here' } } },
  });
  const { page, sdk } = createSdk();
  await main.load(page, sdk);
  act(() => field.focus());
  await sdk.prefill('Ask for the invoice');
  const draftName = `draft:${draftInTask(chat.id, chat.id, false)}`;
  const draft = () => readPrivate(draftName, z.object({ text: z.string() }))?.text;
  await eventually(draft).toBe('Ask for the invoice');
});

test('the in-app browser asks a connected page before it closes the tab', async () => {
  const main = new MainProcess();
  const browserPage = { tabId: 'tab', subChatId: 'chat', presented: true };
  main.replies['browser-pages'] = [{ id: 'ticket', appId: 'orders', url, browserPage }];
  const { user } = await renderScreen(<Task />, main.procedures as never);
  await eventually(() => main.countOf('admit')).toBe(1);
  const { page, sdk } = createSdk();
  sdk.onbeforeclose = () => true;
  sdk.registerTool('find-order', {}, () => 'found');
  await main.load(page, sdk);
  await eventually(() => main.tools).toEqual([['find-order']]);

  // The user works in this page, and not in another one.
  const focusIn = (slot: string) => {
    const view = document.body.appendChild(document.createElement('div'));
    onTestFinished(() => view.remove());
    view.dataset.guestSlot = slot;
    view.appendChild(document.createElement('textarea')).focus();
  };
  focusIn('other');
  await expect(sdk.prefill('Ask for the invoice')).rejects.toMatchObject({ code: -32000 });
  focusIn('tab');
  await sdk.prefill('Ask for the invoice');

  main.closeQuestions.emit({ callId: 'close', ticketId: 'ticket', tabId: 'tab' });
  await user.click(await screen.findByRole('button', { name: 'Close anyway' }));
  await eventually(() => main.closeDecisions).toEqual(['confirmed']);
  expect(main.countOf('present-guest')).toBe(0);
});
