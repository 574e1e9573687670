import { render } from '@testing-library/react';
import { createRef } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { cancelConfirmation } from '#renderer/platform/design/confirm.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import {
  followWindowAppearance,
  installWindowOpenCompat,
  PAGE_APPEARANCE_PARAMETERS,
  PAGE_CLIENT_NAMESPACE,
} from '#shared/embedded-apps/page-client.ts';
import { buildTextOfMessage, forwardMcpAppMessageToChat } from './forward-message.ts';
import { buildFrameContext } from './frame-context.ts';
import {
  initialMcpAppFrameState,
  type McpAppFrameAction,
  reduceMcpAppFrameState,
} from './frame-state.ts';
import { answerPageClient, openLinkInSidebar, openViewLink } from './page-client-calls.ts';
import { useMcpAppReadySignal } from './use-ready-signal.ts';

test('a view that is unavailable stays so until a new document loads', () => {
  const statusAfter = (...actions: McpAppFrameAction[]) =>
    actions.reduce(reduceMcpAppFrameState, initialMcpAppFrameState).status;
  const late: McpAppFrameAction = { type: 'ready-timeout', message: 'Too late' };
  expect(statusAfter({ type: 'iframe-loaded', requiresBridge: true })).toBe('loading');
  expect(statusAfter({ type: 'iframe-loaded', requiresBridge: false })).toBe('ready');
  expect(statusAfter({ type: 'bridge-ready' }, late)).toBe('ready');
  expect(statusAfter(late, { type: 'bridge-ready' })).toBe('unavailable');
  expect(statusAfter(late, { type: 'reset' })).toBe('loading');
});

test.each([
  [
    [
      { type: 'text', text: ' a ' },
      { type: 'text', text: ' ' },
      { type: 'text', text: 'b' },
    ],
    'a\n\nb',
  ],
  [[{ type: 'text', text: '\n' }], '[MCP App message]'],
  [[{ type: 'image', data: 'x' }], '[image block]\n{\n  "type": "image",\n  "data": "x"\n}'],
  [[{ type: 'text', text: 'a' }, { n: 10n }], 'a\n\n[unknown-2 block]'],
])('builds a text of content blocks (%#)', (content, text) => {
  expect(buildTextOfMessage(content)).toBe(text);
});

test.each([
  ['a message after a click', 'Order plums', true, ['Order plums']],
  ['a message that attaches files', 'See @[file:a]\u{e0041}', true, ['See @ [file:a]']],
  ['a message that nobody has asked for', 'I approve', false, []],
  ['a message that is too long to be read', 'x'.repeat(5000), true, []],
])('%s', (_what, text, isUserAction, expected) => {
  const suggested: string[] = [];
  const message = { serverName: 'fruit', subChatId: 'sub-chat', isUserAction };
  const result = forwardMcpAppMessageToChat(
    { ...message, content: [{ type: 'text', text }] },
    { suggestText: (suggestion) => suggested.push(suggestion), warn: () => undefined },
  );
  expect(suggested).toEqual(expected);
  expect(result).toEqual(expected.length > 0 ? {} : { isError: true });
});

test('reports each document of a frame as ready once', () => {
  vi.useFakeTimers();
  const frame = createRef<HTMLIFrameElement>();
  const onReady = vi.fn<() => void>();
  function Frame() {
    useMcpAppReadySignal(frame, onReady);
    return <iframe ref={frame} title="View" />;
  }
  const { unmount } = render(<Frame />);
  const element = frame.current!;
  Object.defineProperty(element, 'contentWindow', { value: {} });
  const say = (source: Window | null): void => {
    const message = { data: { type: '__mcpAppReady' }, source };
    window.dispatchEvent(new MessageEvent('message', message));
  };
  const load = (): void => void element.dispatchEvent(new Event('load'));
  say(window);
  expect(onReady).not.toHaveBeenCalled();
  say(element.contentWindow);
  load();
  vi.runAllTimers();
  expect(onReady).toHaveBeenCalledTimes(1);
  load();
  vi.runAllTimers();
  expect(onReady).toHaveBeenCalledTimes(2);
  load();
  unmount();
  vi.runAllTimers();
  expect(onReady).toHaveBeenCalledTimes(2);
  vi.useRealTimers();
});

test("hands a document's links to the page, except those within it", () => {
  const posted: unknown[] = [];
  const parent = { postMessage: (message: unknown) => void posted.push(message) };
  const { document: page } = window;
  // The test environment follows a link before its listeners run.
  const location = { href: window.location.href };
  const { happyDOM } = window as unknown as { happyDOM: { setURL: (url: string) => void } };
  onTestFinished(() => {
    happyDOM.setURL(location.href);
    page.body.replaceChildren();
  });
  const frame = { document: page, location, open: window.open, parent };
  installWindowOpenCompat(frame, 'test');
  page.body.innerHTML = '<a href="#part">Here</a><a href="https://c.example/"><b>There</b></a>';
  page.querySelector('a')!.click();
  page.querySelector('b')!.click();
  expect(frame.open('https://b.example/')).toBeNull();
  expect(posted).toEqual(
    ['https://c.example/', 'https://b.example/'].map((url) => ({
      namespace: 'test',
      name: 'openLink',
      arguments: [url],
    })),
  );
});

test.each([
  ['a page with both themes', '', 'light dark', 'zh', 'dark', 'light'],
  ['a page in one language and one theme', 'en', 'normal', 'en', '', ''],
])('%s follows the window', (_what, lang, colorScheme, language, first, second) => {
  const page = document.implementation.createHTMLDocument();
  page.documentElement.lang = lang;
  const { style } = page.documentElement;
  const frame = Object.assign(new EventTarget(), {
    document: page,
    location: { search: '?theme=dark&lang=zh' },
    parent: window,
    getComputedStyle: () => ({ colorScheme }) as CSSStyleDeclaration,
  });
  followWindowAppearance(frame as never, PAGE_APPEARANCE_PARAMETERS);
  expect(page.documentElement.lang).toBe(language);
  page.dispatchEvent(new Event('DOMContentLoaded'));
  expect(style.colorScheme ?? '').toBe(first);
  const data = { theme: { 'color-scheme': 'light' } };
  frame.dispatchEvent(new MessageEvent('message', { data, source: window }));
  expect(style.colorScheme ?? '').toBe(second);
});

test('offers the window as the largest size while the frame has none', () => {
  const surroundings = { theme: 'dark', locale: 'en', displayMode: 'inline' } as const;
  const context = buildFrameContext({
    ...surroundings,
    frame: { clientWidth: 0, clientHeight: 300 },
  });
  expect(context).toMatchObject({
    ...surroundings,
    containerDimensions: { maxWidth: window.innerWidth, maxHeight: 300 },
  });
});

test.each([
  ['https://a.example/x', 'chat', true, undefined],
  ['http://127.0.0.1:1', 'chat', true, undefined],
  ['http://127.0.0.1:1', 'chat', false, 'Unsupported sidebar link URL'],
  ['https://app.localhost', 'chat', false, 'Unsupported sidebar link URL'],
  ['http://a.example', 'chat', true, 'Unsupported sidebar link URL'],
  ['https://me@a.example', 'chat', true, 'Unsupported sidebar link URL'],
  ['https://a.example', 'default', true, 'Sidebar links require an active session'],
])('opens %s in %s (local addresses: %s)', async (url, subChatId, allowLocalHttp, refusal) => {
  const opened: string[] = [];
  const execute = async (_command: unknown, address: string) => {
    opened.push(address);
    return { ok: true };
  };
  const context = { subChatId, allowLocalHttp, execute };
  const outcome = await openLinkInSidebar(url, context).catch((error: Error) => error.message);
  expect(outcome).toBe(refusal);
  expect(opened).toHaveLength(refusal ? 0 : 1);
});

let clickedAt = 0;

test.each([
  ['https://a.example/', true, ['https://a.example/']],
  ['https://a.example/', false, []],
  // The user is asked first, and declines.
  ['https://localhost:8080/delete?all', true, []],
  ['http://127.1:8080/', true, []],
])('a view opens %s (after a click: %s)', async (url, isUserAction, expected) => {
  const opened: string[] = [];
  vi.stubGlobal('desktopApi', {
    openExternal: async (address: string) => void opened.push(address),
  });
  clickedAt += 60_000;
  const clock = vi.spyOn(performance, 'now').mockReturnValue(clickedAt);
  onTestFinished(() => {
    clock.mockRestore();
    vi.unstubAllGlobals();
  });
  const answer = openViewLink(url, isUserAction);
  // A click opens one page, however many the view asks for.
  expect(await openViewLink(url, isUserAction)).toBe(false);
  cancelConfirmation();
  expect(await answer).toBe(expected.length > 0);
  expect(opened).toEqual(expected);
});

test("a view's link for the panel opens there", async () => {
  const open = vi.fn<(url: string) => void>();
  onTestFinished(commandRegistry.register(RENDERER_COMMANDS.SITE_OPEN, open));
  const answer = vi.fn<(message: object) => void>();
  const url = 'https://a.example/';
  const call = { namespace: PAGE_CLIENT_NAMESPACE, id: 1, name: 'openLinkInSidebar' };
  const context = { subChatId: 'chat', isUserAction: true, answer };
  await answerPageClient({ ...call, arguments: [url] }, context);
  expect(open).toHaveBeenCalledExactlyOnceWith(url);
  expect(answer).toHaveBeenCalledWith({ namespace: PAGE_CLIENT_NAMESPACE, id: 1 });
});
