import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import { eventually } from '#test/eventually.ts';
import { isRunning } from '#test/processes.ts';
import type {
  Guest,
  GuestDownload,
  GuestNavigation,
  GuestSiteError,
  GuestWindowRequest,
} from './api.ts';
import { TestGuests } from './test/guest-browser-test.ts';

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

const site = 'http://site.localhost';
const at = (top: number) =>
  `style="position:absolute;left:10px;width:200px;height:20px;top:${top}px"`;
const pages: Record<string, string> = {
  '/': `<title>Home</title><link rel="icon" href="/star.png"><a href="/next" ${at(10)}>next</a>
    <a href="/moved" ${at(40)}>moved</a><a href="mailto:me@site.example" ${at(70)}>mail</a>
    <a href="/popup" target="_blank" rel="opener" ${at(100)}>popup</a>
    <a href="/file" download ${at(130)}>file</a>`,
  '/next': '<title>Next</title>',
  '/bridge': `<title>Bridge</title><iframe src="/frame"></iframe>
    <script>app.invoke('first').then((answer) => (document.title = answer))</script>`,
  '/frame': `<script>
    parent.seen = Object.getOwnPropertyNames(window).filter((name) => /app$|bridge/i.test(name));
  </script>`,
  '/broken': `<title>Broken</title><img src="/missing"><iframe srcdoc="
    <script>console.error('No plums', 3)</script>"></iframe>
    <script>setTimeout(() => { throw new Error('No pears') })</script>`,
  '/popup': '<title>Popup</title><script>opener.document.title = "Called"</script>',
  '/form': `<title>Form</title><input autofocus ${at(10)}><input type="file" ${at(40)}>
    <select ${at(70)}><option>one<option>two</select>
    <button ${at(100)} onclick="document.title = prompt('Name?', 'Ann')">ask</button>
    <div ${at(130)}>Some words to read</div><a href="#" ${at(160)}>link</a>
    <script>let frames = 0; (function count() { frames++; requestAnimationFrame(count) })()</script>`,
};

const star = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><circle r="9"/></svg>';

let test: TestGuests;

async function answer({ url }: Request): Promise<Response> {
  const { pathname } = new URL(url);
  if (pathname === '/moved')
    return new Response(null, { status: 302, headers: { location: '/next' } });
  if (pathname === '/missing') return new Response(null, { status: 404 });
  if (pathname === '/star.png')
    return new Response(star, { headers: { 'content-type': 'image/svg+xml' } });
  if (pathname === '/locked')
    return new Response('', { status: 401, headers: { 'www-authenticate': 'Basic realm="Site"' } });
  if (pathname === '/file')
    return new Response('Plums', { headers: { 'content-type': 'text/plain' } });
  const headers = { 'content-type': 'text/html', 'set-cookie': 'seen=yes; Max-Age=9999' };
  return new Response(pages[pathname] ?? '', { headers });
}

async function openSite(slot: string, address = '/'): Promise<Guest> {
  const session = await test.guests.session('persist:test');
  session.serve('site.localhost', answer);
  const guest = await test.open(slot, site + address);
  await new Promise<void>((resolve) => guest.onLoaded(resolve));
  return guest;
}

/** Returns the id of the browser's main process. Its children name their type. */
function findGuestBrowser(): number {
  const found = readdirSync('/proc').find((pid) => {
    if (!/^\d+$/.test(pid) || !isRunning(Number(pid))) return false;
    const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
    return command.includes(test.directory) && !command.includes('--type=');
  });
  return Number(found);
}

beforeAll(() => {
  test = new TestGuests();
});
afterAll(() => test.stop());

it('navigates, and asks before each document', async () => {
  const guest = await openSite('navigation');
  const view = test.show('navigation');
  const asked: GuestNavigation[] = [];
  const failures: string[] = [];
  guest.onNavigate((navigation) => {
    asked.push(navigation);
    return navigation.url.endsWith('/next') && asked.length < 4 ? 'block' : 'allow';
  });
  guest.onLoadFailed(({ errorDescription }) => failures.push(errorDescription));
  let icon: string | null = null;
  guest.onFavicon((found) => (icon = found));
  await guest.reload();
  await eventually(() => icon).toMatch(/^data:image\/png;base64,/);
  // The icon may be that of the first load, whose request ends late.
  await eventually(() => guest.title).toBe('Home');
  expect(guest).toMatchObject({ address: `${site}/`, canGoBack: false });

  // The browser drops clicks on a document that it has not drawn yet.
  const readDrawings = 'performance.getEntriesByName("first-contentful-paint").length';
  await eventually(() => guest.evaluate(readDrawings)).toBe(1);
  view.click(20, 50);
  await eventually(() => asked.length).toBe(3);
  expect(asked.slice(1)).toEqual([
    { url: `${site}/moved`, isMainFrame: true, isRedirect: false, hasUserGesture: true },
    { url: `${site}/next`, isMainFrame: true, isRedirect: true, hasUserGesture: true },
  ]);
  await eventually(() => failures).toEqual(['ERR_ABORTED']);
  expect(guest.address).toBe(`${site}/`);

  view.click(20, 80);
  await eventually(() => asked.at(-1)?.url).toBe('mailto:me@site.example');
  view.click(20, 20);
  await eventually(() => guest.title).toBe('Next');
  await eventually(() => guest.canGoBack).toBe(true);
  await guest.back();
  await eventually(() => guest.title).toBe('Home');
  await eventually(() => guest.canGoForward).toBe(true);

  await expect(guest.load('https://nowhere.invalid/')).rejects.toMatchObject({
    trpcDetails: { reason: 'ERR_NAME_NOT_RESOLVED' },
  });
  await eventually(() => view.state?.failure).toBe('ERR_NAME_NOT_RESOLVED');
  expect(guest.address).toBe('https://nowhere.invalid/');
  await guest.close();
});

it('takes text, input methods, pastes and files, and gives copies back', async () => {
  const guest = await openSite('form', '/form');
  const view = test.show('form');
  const read = (script: string): Promise<unknown> => guest.evaluate(script);
  await eventually(() => view.pictures).toBeGreaterThan(0);
  view.click(20, 20);
  view.press('a', 'KeyA', 65);
  view.send({ type: 'compose', text: 'ni' });
  await eventually(() => read('document.activeElement.value')).toBe('ani');
  view.send({ type: 'insert', text: '你' });
  view.send({ type: 'paste', text: ' plums', html: '<b>plums</b>' });
  await eventually(() => read('document.activeElement.value')).toBe('a你 plums');
  view.press('a', 'KeyA', 65, 2);
  view.press('x', 'KeyX', 88, 2);
  await eventually(() => view.copied?.text).toBe('a你 plums');
  expect(await read('document.activeElement.value')).toBe('');
  // The user copies what was pasted. Meanwhile, something else may be on the system's clipboard.
  view.copied = undefined;
  view.send({ type: 'paste', text: 'pears' });
  await eventually(() => read('document.activeElement.value')).toBe('pears');
  expect(view.copied).toBeUndefined();
  view.press('a', 'KeyA', 65, 2);
  view.press('x', 'KeyX', 88, 2);
  await eventually(() => view.copied).toMatchObject({ text: 'pears' });

  const file = path.join(test.directory, 'picked.txt');
  writeFileSync(file, 'Picked');
  test.pickedFiles = [file];
  view.click(20, 50);
  await eventually(() => read('document.querySelector("[type=file]").files[0]?.text()')).toBe(
    'Picked',
  );

  view.click(20, 80);
  view.press('ArrowDown', 'ArrowDown', 40);
  view.press('Enter', 'Enter', 13);
  await eventually(() => read('document.querySelector("select").value')).toBe('two');

  for (const [y, cursor] of [
    [140, 'text'],
    [170, 'pointer'],
    [250, 'default'],
  ] as const) {
    // The list of the select may still be closing, and takes the pointer until then.
    await eventually(() => {
      view.click(20, y);
      return view.cursor;
    }).toBe(cursor);
  }
  view.click(20, 110);
  await eventually(() => view.state?.question).toMatchObject({ kind: 'prompt', suggestion: 'Ann' });
  const { id } = view.state!.question!;
  view.send({ type: 'answer', question: id, isAccepted: true, text: 'Bob' });
  await eventually(() => guest.title).toBe('Bob');

  expect(await guest.find('words to')).toBe(true);
  expect(await guest.find('no such words')).toBe(false);
  view.hide();
  await eventually(() => read('document.visibilityState')).toBe('hidden');
  const { pictures } = view;
  const frames = await read('frames');
  expect((await guest.capture()).length).toBeGreaterThan(1000);
  expect(view.pictures).toBe(pictures);
  expect(frames).toBeGreaterThan(0);
  await guest.close();
});

it('draws each page that is shown while another one closes', async () => {
  for (let round = 0; round < 10; round += 1) {
    const idle = await test.open(`idle-${round}`, 'about:blank');
    const guest = await openSite(`page-${round}`, '/next');
    const view = test.show(`page-${round}`);
    void idle.close();
    await expect.poll(() => view.pictures, { timeout: 30_000 }).toBeGreaterThan(0);
    view.hide();
    await guest.close();
  }
});

it('opens accepted windows with their opener and closes the others', async () => {
  const guest = await openSite('opener');
  const view = test.show('opener');
  const requests: GuestWindowRequest[] = [];
  const stop = guest.onNewWindow((request) => requests.push(request));
  view.click(20, 110);
  await eventually(() => requests.length).toBe(1);
  expect(requests[0]).toMatchObject({ url: `${site}/popup`, referrer: `${site}/` });
  // Many pages ask their server for the address first.
  await guest.evaluate(`addEventListener('click', (event) => {
    event.preventDefault();
    setTimeout(open, 1500, '/next');
  })`);
  view.click(20, 110);
  await eventually(() => requests[1]).toMatchObject({ url: `${site}/next`, hasUserGesture: true });
  stop();
  let popup: Guest | undefined;
  guest.onNewWindow((request) => {
    void request.accept({ host: test.host, slot: 'popup' }).then((accepted) => (popup = accepted));
  });
  await guest.reload();
  await new Promise<void>((resolve) => guest.onLoaded(resolve));
  view.click(20, 110);
  await eventually(() => popup?.title).toBe('Popup');
  await eventually(() => guest.title).toBe('Called');
  await popup!.evaluate('setTimeout(close)');
  await eventually(() => popup!.isClosed).toBe(true);
  await guest.close();
});

it('loads nothing for a guest that is closed before it has a page', async () => {
  const guest = await test.open('brief', 'about:blank');
  const loaded = guest.load(`${site}/next`);
  await guest.close();
  await expect(loaded).rejects.toMatchObject({ code: 'GUEST_CLOSED' });
});

it('asks for a login no longer than the user waits for that page', async () => {
  const guest = await openSite('login');
  const view = test.show('login');
  void guest.load(`${site}/locked`).catch(() => {});
  await eventually(() => view.state?.question).toMatchObject({ kind: 'login' });
  await guest.load(`${site}/next`);
  await eventually(() => view.state?.question).toBeNull();
  expect(guest.address).toBe(`${site}/next`);
  await guest.close();
});

it('stores downloads where the application says', async () => {
  const guest = await openSite('download');
  const view = test.show('download');
  const downloads: GuestDownload[] = [];
  const { onDownload } = await test.guests.session('persist:test');
  const stop = onDownload((download) => downloads.push(download));
  view.click(20, 140);
  await eventually(() => downloads.length).toBe(1);
  expect(await downloads[0]!.finished).toBe('cancelled');
  stop();
  const target = path.join(test.directory, 'kept.txt');
  onDownload((download) => {
    downloads.push(download);
    download.saveTo(target);
  });
  view.click(20, 140);
  await eventually(() => downloads.length).toBe(2);
  expect(downloads[1]).toMatchObject({ guestId: guest.id, fileName: 'file.txt' });
  expect(await downloads[1]!.finished).toBe('completed');
  expect(readFileSync(target, 'utf8')).toBe('Plums');
  await guest.close();
});

it('keeps cookies per partition and over a restart', async () => {
  await openSite('cookies');
  const session = await test.guests.session('persist:test');
  const seen = { name: 'seen', value: 'yes', domain: 'site.localhost' };
  expect(await session.cookies(`${site}/`)).toMatchObject([seen]);
  const unused = await test.guests.session('persist:unused');
  expect(await unused.cookies()).toEqual([]);
  expect(existsSync(path.join(test.directory, 'guests'))).toBe(true);
  await test.restart();
  const later = await test.guests.session('persist:test');
  expect(await later.cookies()).toMatchObject([seen]);
  await later.removeCookie(`${site}/`, 'seen');
  expect(await later.cookies()).toEqual([]);
});

it('keeps sites away from this machine', async () => {
  const requests: string[] = [];
  const own = createServer((request, response) => {
    requests.push(request.url!);
    response.setHeader('access-control-allow-origin', '*').end('Secret');
  }).listen(0, '127.0.0.1');
  await once(own, 'listening');
  const { port } = own.address() as AddressInfo;
  const guest = await openSite('hostile');
  const attempts = ['127.0.0.1', 'localhost', '[::1]', '0.0.0.0', '2130706433', 'app.localhost']
    .map((host) => `${host}:${port}`)
    .flatMap((host) => [
      `fetch('http://${host}/fetch', { mode: 'no-cors' }).then(() => 'reached', () => 'refused')`,
      `new Promise((resolve) => { const socket = new WebSocket('ws://${host}/socket');
        socket.onopen = () => resolve('reached'); socket.onerror = () => resolve('refused') })`,
    ]);
  const results = await guest.evaluate(`Promise.all([${attempts.join()}])`);
  expect(new Set(results as string[])).toEqual(new Set(['refused']));
  // Not even the user opens the application's own servers.
  const load = guest.load(`http://127.0.0.1:${port}/`, { mayUseLoopback: true });
  await expect(load).rejects.toMatchObject({ trpcDetails: { reason: 'ERR_BLOCKED_BY_CLIENT' } });
  expect(requests).toEqual([]);
  own.close();

  // Calls would go around the proxy.
  const udp = createSocket('udp4', () => requests.push('datagram')).bind(0, '127.0.0.1');
  await once(udp, 'listening');
  await guest.load(`${site}/`);
  await guest.evaluate(`(async () => {
    const call = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${udp.address().port}' }] });
    call.createDataChannel('');
    await call.setLocalDescription(await call.createOffer());
    while (call.iceGatheringState !== 'complete') await new Promise((resolve) => setTimeout(resolve, 20));
  })()`);
  expect(requests).toEqual([]);
  udp.close();

  await expect(guest.load('file:///etc/passwd')).rejects.toMatchObject({ code: 'ADDRESS_REFUSED' });
  await guest.evaluate(`void (location.href = 'file:///etc/passwd')`);
  const frame = `new Promise((resolve) => { const frame = document.createElement('iframe');
    frame.onload = () => resolve(frame.contentDocument?.body.textContent ?? 'closed');
    frame.src = 'file:///etc/passwd'; document.body.append(frame); setTimeout(resolve, 1000, 'none') })`;
  expect(await guest.evaluate(frame)).not.toContain('root');
  expect(guest.address).toBe(`${site}/`);
  await guest.close();
});

it('brings a crashed guest back', async () => {
  const guest = await openSite('crash', '/next');
  const view = test.show('crash');
  await guest.evaluate('1');
  let crashes = 0;
  guest.onCrashed(() => (crashes += 1));
  const { target } = guest as unknown as { target: { send(method: string): Promise<unknown> } };
  // The page dies before it can reply.
  void target.send('Page.crash').catch(() => {});
  await eventually(() => crashes).toBe(1);
  await eventually(() => view.state?.isCrashed).toBe(true);
  const { pictures } = view;
  view.send({ type: 'command', command: 'reload' });
  await eventually(() => view.pictures).toBeGreaterThan(pictures);
  await eventually(() => guest.evaluate('document.title')).toBe('Next');
  expect(guest.address).toBe(`${site}/next`);
  await guest.close();
});

it('ends although the browser hangs', async () => {
  await openSite('hanging');
  const pid = findGuestBrowser();
  process.kill(pid, 'SIGSTOP');
  await test.restart();
  expect(isRunning(pid)).toBe(false);
});

it('lets developer tools debug a site, and nobody else', async () => {
  const guest = await openSite('debugged');
  await guest.openDevTools();
  const address = `ws://${new URL(test.devToolsUrl!).searchParams.get('ws')}`;
  const connect = async (url: string, origin: string): Promise<WebSocket> => {
    const socket = new WebSocket(url, { origin });
    await once(socket, 'open');
    return socket;
  };
  await expect(connect(address, 'http://site.localhost')).rejects.toThrow('401');
  await expect(connect(`${address}x`, 'devtools://devtools')).rejects.toThrow('400');

  const tools = await connect(address, 'devtools://devtools');
  const messages: { id?: number; method?: string; result?: unknown; error?: unknown }[] = [];
  tools.on('message', (data: Buffer) => messages.push(JSON.parse(data.toString())));
  const expression = 'document.title';
  tools.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: { expression } }));
  tools.send(JSON.stringify({ id: 2, method: 'Runtime.enable' }));
  tools.send(JSON.stringify({ id: 3, method: 'No.such' }));
  await eventually(() => messages.find(({ id }) => id === 3)?.error).toMatchObject({
    message: expect.stringContaining('No.such'),
  });
  expect(messages.find(({ id }) => id === 1)?.result).toMatchObject({ result: { value: 'Home' } });
  expect(messages.map(({ method }) => method)).toContain('Runtime.executionContextCreated');
  expect(guest.isInspected).toBe(true);
  tools.close();
  await eventually(() => [guest.isInspected, test.devToolsUrl]).toEqual([false, undefined]);
  await guest.close();
});

it('answers the main document of a guest with a bridge, and no frame or other document', async () => {
  const session = await test.guests.session('persist:test');
  session.serve('site.localhost', answer);
  const guest = await test.open('bridge', 'about:blank');
  const calls: unknown[][] = [];
  let answerLate = (_value: string): void => {};
  const late = new Promise<string>((resolve) => (answerLate = resolve));
  const bridge = await guest.addBridge({
    script: `(shell) => { window.app = shell }`,
    answer(channel, args, { address }) {
      calls.push([channel, args, address]);
      if (channel === 'refuse') throw new Error('Not today');
      return channel === 'late' ? late : `Answer to ${channel}`;
    },
  });
  await guest.load(`${site}/bridge`);
  await eventually(() => guest.title).toBe('Answer to first');
  expect(calls).toEqual([['first', [], `${site}/bridge`]]);
  await eventually(() => guest.evaluate('window.seen')).toEqual([]);

  // Even with the browser's own function, a frame gets no answer.
  await guest.evaluate(`(() => {
    const frame = document.body.appendChild(document.createElement('iframe'));
    for (const name of Object.getOwnPropertyNames(frame.contentWindow)) {
      if (/bridge/i.test(name)) frame.contentWindow[name]('{"channel":"raw","args":[]}');
    }
  })()`);
  const refused = `app.invoke('refuse', { of: 'plums' }).catch(({ message }) => message)`;
  expect(await guest.evaluate(refused)).toBe('Not today');
  const tooLarge = `app.invoke('x', 'x'.repeat(2 ** 23)).catch(({ message }) => message)`;
  expect(await guest.evaluate(tooLarge)).toBe('MESSAGE_TOO_LARGE');
  expect(calls.slice(1)).toEqual([['refuse', [{ of: 'plums' }], `${site}/bridge`]]);

  await guest.evaluate(`app.on('told', (value) => (window.told = value))`);
  bridge.post('told', { plums: 3 });
  await eventually(() => guest.evaluate('window.told')).toEqual({ plums: 3 });

  // The answer to a document that has gone does not reach the next one, whose calls have the same numbers.
  await guest.evaluate(`void app.invoke('late')`);
  await guest.load(`${site}/next`);
  const asked = guest.evaluate(`app.invoke('next')`);
  answerLate('Secret of the former page');
  expect(await asked).toBe('Answer to next');
  expect(calls.at(-1)).toEqual(['next', [], `${site}/next`]);

  // It also serves the page that takes the place of a lost one.
  let crashes = 0;
  guest.onCrashed(() => (crashes += 1));
  process.kill(findGuestBrowser(), 'SIGKILL');
  await eventually(() => crashes).toBe(1);
  await guest.reload();
  expect(await guest.evaluate(`app.invoke('again')`)).toBe('Answer to again');
  bridge.dispose();
  await guest.load(`${site}/`);
  await eventually(() => guest.title).toBe('Home');
  expect(await guest.evaluate('typeof app')).toBe('undefined');
  await guest.close();
});

it('tells what goes wrong in a site', async () => {
  const session = await test.guests.session('persist:test');
  session.serve('site.localhost', answer);
  const guest = await test.open('broken', 'about:blank');
  const errors: GuestSiteError[] = [];
  guest.onSiteError((error) => errors.push(error));
  await guest.load(`${site}/broken`);
  await eventually(() => errors.length).toBe(3);
  const find = (part: string) => errors.find(({ text }) => text.includes(part));
  expect(find('No plums 3')).toMatchObject({ source: 'script' });
  expect(find('Error: No pears')).toMatchObject({
    source: 'script',
    url: `${site}/broken`,
    line: 3,
  });
  expect(find('404')).toMatchObject({ source: 'request', url: `${site}/missing` });
  await guest.close();
});
