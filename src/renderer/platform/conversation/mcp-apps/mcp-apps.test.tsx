import { render } from '@testing-library/react';
import { createRef } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createRpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { connectTestProcedures } from '#renderer/test/main-process.ts';
import { installWindowOpenCompat } from '#shared/embedded-apps/page-client.ts';
import { buildTurnOfMessage, forwardMcpAppMessageToChat } from './forward-message.ts';
import { buildFrameContext } from './frame-context.ts';
import {
  initialMcpAppFrameState,
  type McpAppFrameAction,
  reduceMcpAppFrameState,
} from './frame-state.ts';
import { mcpAppModelContextStore } from './model-context-store.ts';
import { openLinkInSidebar } from './page-client-calls.ts';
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
])('builds a message of content blocks (%#)', (content, prompt) => {
  expect(buildTurnOfMessage(content)).toEqual({
    prompt,
    userMessageParts: [{ type: 'text', text: prompt, literal: true }],
  });
});

function createChat({ submit = async (): Promise<void> => undefined } = {}) {
  const sent: unknown[] = [];
  const chat = { worktreePath: '/work', additionalDirectories: [], outputDirectory: null };
  const { raw } = connectTestProcedures({
    'chats.getSubChat': ({ id }: { id: string }) =>
      (id === 'sub-chat' ? { id, chatId: 'chat', mode: 'agent', chat } : null) as never,
    'agent.submitMessage': async (input: unknown) => {
      await submit();
      sent.push(input);
      return { queued: false, queueItemId: 'a' };
    },
  });
  const send = (text: string, subChatId = 'sub-chat', assertCurrent = () => undefined as void) =>
    forwardMcpAppMessageToChat(
      { serverName: 'fruit', subChatId, content: [{ type: 'text', text }], assertCurrent },
      createRpcApi(raw, ''),
    );
  return { send, sent };
}

test('sends a message of a view with the context that the view has prepared', async () => {
  const context = { serverName: 'fruit', content: [] };
  const newer = { serverName: 'fruit', structuredContent: {} };
  mcpAppModelContextStore.set('sub-chat', context);
  const { send, sent } = createChat({
    submit: async () => mcpAppModelContextStore.set('sub-chat', newer),
  });
  let isClosed = false;
  const assertCurrent = (): void => {
    if (isClosed) throw new Error('Closed');
    // The view is closed while its message is on the way.
    isClosed = sent.length > 0;
  };
  expect(await send('Hello', 'sub-chat', assertCurrent)).toEqual({});
  expect(sent).toEqual([
    {
      chatId: 'chat',
      subChatId: 'sub-chat',
      prompt: 'Hello',
      userMessageParts: [{ type: 'text', text: 'Hello', literal: true }],
      isFromApp: true,
      cwd: '/work',
      mode: 'agent',
      mcpAppModelContext: context,
    },
  ]);
  expect(mcpAppModelContextStore.get('sub-chat')).toBe(newer);
});

test('refuses a message that selects a skill or has nowhere to go', async () => {
  const { send, sent } = createChat();
  expect(await send('Use @[skill:host:create-skill]')).toEqual({ isError: true });
  expect(await send('Hello', 'unknown')).toEqual({ isError: true });
  expect(sent).toEqual([]);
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
  ['http://a.example', 'chat', true, 'Unsupported sidebar link URL'],
  ['https://me@a.example', 'chat', true, 'Unsupported sidebar link URL'],
  ['https://a.example', 'default', true, 'Sidebar links require an active session'],
])('opens %s in %s (local addresses: %s)', async (url, subChatId, allowLocalHttp, refusal) => {
  const opened: string[] = [];
  const execute = async (_command: unknown, request: { url: string }) => {
    opened.push(request.url);
    return { ok: true };
  };
  const context = { subChatId, allowLocalHttp, execute };
  const outcome = await openLinkInSidebar(url, context).catch((error: Error) => error.message);
  expect(outcome).toBe(refusal);
  expect(opened).toHaveLength(refusal ? 0 : 1);
});
