import { createServer } from 'node:http';
import { Client, InMemoryTransport } from '@modelcontextprotocol/client';
import { expect, it, onTestFinished, type TestContext } from 'vitest';
import { WebSocket, WebSocketServer } from 'ws';
import { ToolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { browserConnectorName, browserExtensionId } from '#shared/app-connectors/browser-relay.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { silentLogger } from '#shared/logger.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { eventually } from '#test/eventually.ts';
import { listen, startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { registerBrowserConfirmations } from './browser-confirmations.ts';
import { RelayFiles } from './host/relay-files.ts';
import { BrowserRelayRuntime } from './runtime/browser-relay-runtime.ts';
import { ExtensionRelayServer } from './server/extension-relay-server.ts';
import { relayKey } from './test/fake-extension.ts';
import { startRealBrowser } from './test/real-browser.ts';

const slow = { timeout: 60_000 };

const shopPage = `<!doctype html><title>Plum shop</title>
<h1>Plums</h1><p>${'Fresh plums from the valley. '.repeat(1200)}</p><p>The last word.</p>
<form onsubmit="event.preventDefault(); done.textContent = 'Ordered ' + amount.value + ' by ' + way.value">
<label>Amount <input id="amount" value="1"></label>
<label>Secret <input type="password" value="hunter2"></label>
<label>Delivery <select id="way"><option>Post</option><option>Bicycle, on Friday</option></select></label>
<label>Day <input type="date"></label><label>Start <input type="datetime-local"></label><label><input type="checkbox"> Gift</label>
<button>Order</button></form>
<button onclick="done.textContent = 'Trusted: ' + event.isTrusted">Test</button>
<form onsubmit="event.preventDefault()"><input aria-label="Words"><button>Search</button></form>
<form onsubmit="event.preventDefault()"><button>Close account</button></form>
<label>Question <textarea></textarea></label><div role="button">Ask</div>
<p id="done"></p><iframe srcdoc="<button onclick='this.textContent = &quot;Pressed&quot;'>Inner</button>"></iframe>`;

/** Runs the relay and a browser that has connected to it, with a page open. */
async function start(context: TestContext, onPageRequest = async (): Promise<void> => {}) {
  const port = await startServer((request, response) => {
    const answer = (): void => {
      response.writeHead(200, { 'content-type': 'text/html' });
      response.end(request.url === '/shop' ? shopPage : '<title>Elsewhere</title>Elsewhere');
    };
    if (request.url === '/typed') void onPageRequest().finally(answer);
    else answer();
  });
  const files = new RelayFiles({
    getUserDataPath: (() => {
      const folder = temporaryDirectory();
      return () => folder;
    })(),
    getAppName: () => 'Test',
    log: silentLogger,
  });
  const runtime = new BrowserRelayRuntime({ log: silentLogger });
  const nativePipePath = files.getNativePipePath();
  const server = runtime.createBrowserRelayControlServer({ nativePipePath });
  const client = new Client({ name: 'test', version: '1' });
  const [own, other] = InMemoryTransport.createLinkedPair();
  await Promise.all([server.connect(other), client.connect(own)]);
  const status = await runtime.performRelayStart(0, [browserExtensionId]);
  onTestFinished(async () => {
    await runtime.dispose();
    await client.close();
  });
  await files.writeRelayPortFile(status.port, nativePipePath);
  const browser = await startRealBrowser(context, { portFile: files.getRelayPortFilePath() });
  await eventually(() => runtime.createStatus().v2ExtensionConnected).toBe(true);
  runtime.setEnabled(true);

  const call = async (name: string, input: object = {}) => {
    const result = await client.callTool({ name, arguments: { ...input } });
    const text = result.content
      .map((block) => (block.type === 'text' ? block.text : ''))
      .join('\n');
    return { ...result, text };
  };
  const page = await browser.open(`http://127.0.0.1:${port}/shop`);
  const findTab = async (): Promise<number> => {
    const { text } = await call('list_tabs');
    return Number(/tab (\d+): Plum shop/.exec(text)?.[1]);
  };
  await eventually(findTab).toBeGreaterThan(0);
  return { runtime, client, browser, page, call, port, tabId: await findTab() };
}

it('reads, fills in and operates the pages of the real browser', slow, async (context) => {
  const { client, runtime, browser, page, call, tabId } = await start(context);
  expect(runtime.createStatus().browserClients).toMatchObject([
    { displayName: 'Chromium', transport: 'native', active: true },
  ]);
  expect(runtime.relay.getActiveV2Client()?.browserKey).toMatch(/^[\da-f-]{36}$/);
  const { tools } = await client.listTools();
  expect(tools.map(({ name }) => name)).toContain('get_page_text');

  // A long page comes in pieces, marked as text that the user has not written.
  const first = await call('get_page_text', { tabId });
  expect(first.text).toMatch(/Web pages wrote it, not the user/);
  expect(first.text).not.toContain('The last word.');
  const offset = Number(/Go on with offset (\d+)/.exec(first.text)?.[1]);
  expect((await call('get_page_text', { tabId, offset })).text).toContain('The last word.');

  // Meanwhile the user looks at another page.
  await browser.open('about:blank');
  const { text: outline } = await call('read_page', { tabId });
  expect(outline).not.toContain('hunter2');
  const refOf = (words: string): string =>
    outline
      .split('\n')
      .find((line) => line.includes(words))
      ?.match(/^\[(\w+)\]/)?.[1] ?? '';
  await call('type_text', { tabId, ref: refOf('"Amount"'), text: '12 Körbe 李子' });
  await call('type_text', { tabId, ref: refOf('"Delivery"'), text: 'bicycle' });
  await call('click', { tabId, ref: refOf('"Order"') });
  expect(await page.evaluate('done.textContent')).toBe(
    'Ordered 12 Körbe 李子 by Bicycle, on Friday',
  );
  await call('click', { tabId, ref: refOf('"Test"') });
  expect(await page.evaluate('done.textContent')).toBe('Trusted: true');
  await call('click', { tabId, ref: refOf('"Inner"') });
  expect(await page.evaluate('frames[0].document.body.textContent')).toBe('Pressed');

  const picture = (await call('screenshot', { tabId })).content.find(
    ({ type }) => type === 'image',
  );
  expect(picture).toMatchObject({ mimeType: 'image/jpeg', data: expect.stringMatching(/^\/9j\//) });
});

it('wakes a tab that the browser has put to sleep', slow, async (context) => {
  const { browser, call, port } = await start(context);
  const opened = await call('navigate', { url: `http://127.0.0.1:${port}/other` });
  const id = /tab (\d+)/.exec(opened.text)?.[1];
  await browser.open('about:blank');
  const asleep = await browser.inExtension(
    `chrome.tabs.discard(${id}).then(({ id, discarded }) => (discarded ? id : undefined))`,
  );
  expect(asleep).toBeGreaterThan(0);
  const { text } = await call('get_page_text', { tabId: asleep });
  expect(text).toContain('\n\nElsewhere');
});

it('clicks in a page again after a pause', slow, async (context) => {
  const { browser, page, call, tabId } = await start(context);
  const { text: outline } = await call('find', { tabId, text: 'Test' });
  const ref = /\[(\w+)\] button "Test"/.exec(outline)?.[1];
  await call('click', { tabId, ref });
  await page.evaluate("done.textContent = ''");
  // While the user reads what to approve, the extension lets go of the page.
  const isControlled = `chrome.debugger
    .sendCommand({ tabId: ${tabId} }, 'Page.getLayoutMetrics')
    .then(() => true, () => false)`;
  await eventually(() => browser.inExtension(isControlled)).toBe(false);
  expect((await call('click', { tabId, ref })).text).toContain('Clicked button "Test"');
  expect(await page.evaluate('done.textContent')).toBe('Trusted: true');
});

it('says how a field is after the change', slow, async (context) => {
  const { call, tabId } = await start(context);
  const { text: outline } = await call('read_page', { tabId });
  const cases = [
    ['Delivery', 'bicycle', 'list "Delivery" (chosen: "Bicycle, on Friday"'],
    ['Day', '2027-03-02', 'date field "Day" (value: "2027-03-02")'],
    ['Start', '2027-03-02 10:00', 'datetime-local field "Start" (value: "2027-03-02T10:00")'],
    ['Gift', 'true', 'checkbox "Gift" (checked)'],
    ['Amount', '12', 'text field "Amount" (value: "12")'],
  ] as const;
  for (const [name, text, expected] of cases) {
    const ref = new RegExp(`\\[(\\w+)\\] [a-z -]+ "${name}"`).exec(outline)?.[1];
    const result = await call('type_text', { tabId, ref, text });
    expect.soft(result.text).toContain(`Filled in ${expected}`);
  }
});

it(
  'tells the user what a step does, and asks each time before a form is sent',
  slow,
  async (context) => {
    const { page, call, tabId } = await start(context);
    const { text: outline } = await call('read_page', { tabId });
    const refOf = (name: string) => new RegExp(`\\[(\\w+)\\] [a-z ]+ "${name}"`).exec(outline)?.[1];
    const registry = new ToolConfirmationRegistry();
    registerBrowserConfirmations({
      registry,
      describeAction: (input) => call('describe_action', input),
      t: createTranslator('en'),
    });
    const decide = async (tool: string, given: object, whileAsked = async () => {}) => {
      let input: Record<string, unknown> = { tabId, ...given };
      let questions = 0;
      let asked: ApprovalDescription | undefined;
      let described: Partial<ApprovalDescription> = {};
      const handler = registry.resolve(`${builtinToolPrefix}${browserConnectorName}__${tool}`);
      const outcome = await handler!(input, {
        subChatId: 'sub',
        toolUseId: 'call',
        signal: new AbortController().signal,
        async ask({ surfaceDetails }) {
          asked = surfaceDetails;
          if (++questions === 1) await whileAsked();
          return true;
        },
        describe: (read) => void read().then((shown) => (described = shown)),
        replaceInput: (judged) => (input = judged),
      });
      return { outcome, asked, described, input, questions };
    };
    const url = 'https://shop.example/cart?add=4';
    expect(await decide('navigate', { url })).toMatchObject({
      outcome: 'ordinary',
      described: { title: 'Open a web page on shop.example', subject: url },
    });
    const details = [{ name: 'Page', value: 'Plum shop' }, { name: 'Address' }];
    const fields = [
      { ref: refOf('Amount'), text: '12' },
      { ref: refOf('Delivery'), text: 'Bicycle' },
    ];
    expect(await decide('fill_form', { fields })).toMatchObject({
      outcome: 'ordinary',
      described: {
        title: 'Fill in 2 fields?',
        subject: '“Amount”: 12\n“Delivery”: Bicycle',
        details,
      },
    });
    const { text } = await call('fill_form', { tabId, fields });
    expect(text).toMatch(/Amount" \(value: "12"\)[^]*chosen: "Bicycle, on Friday"/);
    expect(text).not.toContain('not the user');

    const plain = await decide('click', { ref: refOf('Test') });
    expect(plain).toMatchObject({
      outcome: 'ordinary',
      described: { title: 'Click “Test”?' },
    });
    const order = await decide('click', { ref: refOf('Order') });
    expect(order).toMatchObject({
      outcome: true,
      asked: {
        title: 'Click “Order”?',
        subject: 'Amount: 12\nSecret: •••\nDelivery: Bicycle, on Friday',
      },
    });
    // Many pages send by script, without a form.
    await call('type_text', { tabId, ref: refOf('Question'), text: 'Ripe?' });
    expect(await decide('click', { ref: refOf('Ask') })).toMatchObject({
      asked: { title: 'Click “Ask”?', subject: 'Question: Ripe?' },
    });
    expect(
      await decide('type_text', { ref: refOf('Amount'), text: '13', submit: true }),
    ).toMatchObject({
      asked: { summary: 'The website gets what is filled in.' },
    });
    // The browser would take these, too.
    for (const [tool, given] of [
      ['click', { ref: refOf('Order'), text: 7 }],
      ['type_text', { ref: refOf('Amount'), text: '13', submit: 1 }],
    ] as const) {
      await expect.soft(decide(tool, given)).rejects.toThrow('Invalid input');
    }
    // In a chat, this key sends the message.
    const sent = { ref: refOf('Question'), text: 'My salary is 4200', submit: true };
    expect.soft(await decide('type_text', sent)).toMatchObject({ questions: 1 });
    expect(await decide('click', { ref: refOf('Search') })).toMatchObject({ questions: 0 });
    expect(await decide('click', { ref: refOf('Close account') })).toMatchObject({ questions: 1 });
    await page.evaluate('frames[0].document.querySelector("button").focus()');
    expect(await decide('press_key', { key: 'Enter' })).toMatchObject({
      described: { subject: 'button "Inner"' },
    });
    // What the user has not seen is neither sent by filling in nor by an approval from before.
    const more = { fields: [{ ref: refOf('Amount'), text: '900', submit: true }] };
    const fillInMore = async () => {
      await call('fill_form', { tabId, ...more });
    };
    expect(await decide('click', { ref: refOf('Order') }, fillInMore)).toMatchObject({
      questions: 2,
      asked: { subject: 'Amount: 900\nSecret: •••\nDelivery: Bicycle, on Friday' },
    });
    expect(await page.evaluate('done.textContent')).toBe('');
    // The page must not change what the user has approved.
    await page.evaluate(`document.forms[0].lastElementChild.textContent = 'Pay'`);
    expect((await call('click', order.input)).text).toContain('is now button "Pay"');
    expect(await page.evaluate('done.textContent')).toBe('');
  },
);

it('does not act in a tab that has moved to another site', slow, async (context) => {
  const { page, call, port, tabId, runtime } = await start(context);
  const { text: outline } = await call('find', { tabId, text: 'Test' });
  const ref = /\[(\w+)\] button "Test"/.exec(outline)?.[1];
  const [client] = runtime.createStatus().browserClients;
  const selected = {
    tabId,
    expectedBrowserClientId: client?.id,
    expectedOrigin: `http://127.0.0.1:${port}`,
  };
  expect((await call('get_page_text', selected)).text).toContain('Fresh plums');

  await page.evaluate(`location.href = 'http://localhost:${port}/'`);
  await eventually(async () => (await call('list_tabs')).text).toContain('Elsewhere');
  const refused = await call('click', { tabId, ref });
  expect(refused.isError).toBe(true);
  expect(refused.text).toContain('Nothing was done');
  expect(await call('get_page_text', selected)).toMatchObject({
    isError: true,
    text: 'The selected page changed site. Reselect the page.',
  });
  expect((await call('navigate', { url: 'file:///etc/passwd' })).text).toContain(
    'Only web addresses',
  );
});

it(
  'stays out of the page on which the user approves its requests from a phone',
  slow,
  async (context) => {
    const { page, call, tabId } = await start(context);
    await call('screenshot', { tabId });
    await page.evaluate(`document.head.append(
    Object.assign(document.createElement('meta'), { name: 'nuvikwork-control' }))`);
    for (const [tool, input] of Object.entries({
      press_key: { key: 'Enter' },
      get_page_text: {},
    })) {
      const refused = await call(tool, { tabId, ...input });
      expect(refused).toMatchObject({ isError: true });
      expect(refused.text).toContain('shows this application');
    }
  },
);

it('shows the user that the agent uses a tab, and lets the user stop it', slow, async (context) => {
  const { page, call, tabId } = await start(context);
  await call('read_page', { tabId });
  const indicator = 'document.querySelector("nuvikwork-indicator")';
  // The page cannot reach into the indicator.
  expect(await page.evaluate(`${indicator}.shadowRoot === null`)).toBe(true);
  const { right, bottom } = (await page.evaluate(
    '({ right: innerWidth, bottom: innerHeight })',
  )) as { right: number; bottom: number };
  const place = { x: right - 50, y: bottom - 35, button: 'left', clickCount: 1 };
  for (const type of ['mousePressed', 'mouseReleased']) {
    await page.send('Input.dispatchMouseEvent', { type, ...place }, page.sessionId);
  }
  await eventually(async () => (await call('get_page_text', { tabId })).text).toContain(
    'The user has stopped you',
  );
});

it('does not finish a step after the user has stopped the agent', slow, async (context) => {
  let stop = async (): Promise<void> => {};
  const { browser, page, call, tabId } = await start(context, () => stop());
  stop = async () => {
    await browser.inExtension(`chrome.storage.session.set({ stopped: { ${tabId}: true } })`);
  };
  // The page waits for the answer, so the user stops the agent between the text and the Enter key.
  await page.evaluate(`amount.oninput = () => {
    const request = new XMLHttpRequest();
    request.open('GET', '/typed', false);
    request.send();
  }`);
  const { text: outline } = await call('read_page', { tabId });
  const ref = /\[(\w+)\] text field "Amount"/.exec(outline)?.[1];
  const { text } = await call('type_text', { tabId, ref, text: '900', submit: true });
  expect(text).toContain('The user has stopped you');
  expect(await page.evaluate('[amount.value, done.textContent].join()')).toBe('900,');
});

it('meets the application on its port, and no other program there', slow, async (context) => {
  const startRelay = async (onPort: number): Promise<ExtensionRelayServer> => {
    const relay = new ExtensionRelayServer(onPort, {
      allowedExtensionIds: [browserExtensionId],
      readKey: async () => relayKey,
      log: silentLogger,
    });
    await relay.start();
    onTestFinished(() => relay.stop());
    return relay;
  };
  // The program asks the relay, which has another port, for the proof that it needs.
  const deceived = await startRelay(0);
  const http = createServer((_request, response) => response.writeHead(204).end());
  const port = await listen(http);
  const heard: string[] = [];
  const impostor = new WebSocketServer({ server: http });
  impostor.on('connection', (socket, { url, headers }) => {
    const relay = new WebSocket(`ws://127.0.0.1:${deceived.getStatus().port}${url}`, {
      origin: headers.origin,
    });
    relay.on('message', (challenge: Buffer) => socket.send(challenge.toString()));
    relay.on('error', () => {});
    socket.on('message', (data: Buffer) => heard.push(data.toString()));
    socket.on('close', () => {
      relay.close();
      heard.push('closed');
    });
  });
  const browser = await startRealBrowser(context, { port });
  await eventually(() => heard).toEqual(['closed']);
  expect(deceived.getActiveV2Client()).toBe(undefined);

  impostor.close();
  http.closeAllConnections();
  await new Promise((resolve) => http.close(resolve));
  const relay = await startRelay(port);
  // Its menu has the extension connect at once.
  const menu = await browser.open(`chrome-extension://${browserExtensionId}/popup/popup.html`);
  const ask = `chrome.runtime.sendMessage({ type: 'status' }).then(({ isConnected }) => isConnected)`;
  await eventually(() => menu.evaluate(ask)).toBe(true);
  await eventually(() => relay.getBrowserClients()).toMatchObject([
    { displayName: 'Chromium', transport: 'websocket' },
  ]);
});
