import { expect, test, vi } from 'vitest';
import { createTestBrowser } from '#main/lib/in-app-browser/test/test-browser.ts';
import type { Page, ShellWindow } from '#platform/shell/api.ts';
import { silentLogger } from '#shared/logger.ts';
import { buildConnectorsSchema } from '#shared/profile/schema/connectors.ts';
import { schemaKit } from '#shared/profile/schema/kit.ts';
import { CommandHookRuntime } from './command-hooks.ts';
import { creationHooks } from './created-pages.ts';
import { resolveCommandHooks } from './hook-rules.ts';
import { openPageBesideTask } from './open-page.ts';

/** Runs the hooks for a command, and returns the pages that they open. */
async function open(
  text: string,
  output: unknown,
  { isFailed = false, getHooks = () => creationHooks } = {},
): Promise<string[]> {
  const pages: string[] = [];
  const [command = '', ...args] = text.split(' ');
  const runtime = new CommandHookRuntime({ getHooks, log: silentLogger });
  const owner = { key: 'task', openPage: async (url: string) => void pages.push(url) };
  const shown = typeof output === 'string' ? output : JSON.stringify(output, null, 2);
  await runtime.handle(owner, { line: { command, args }, isFailed, readOutput: () => shown });
  return pages;
}

const create = { command: 'kpw', args: ['velkra', 'base', 'create'] };
const base = { success: true, data: { baseId: 'b/1' } };
const basePage = 'https://docs.tamblo.test/i/nodes/b%2F1';
const application = { success: true, adminUrl: 'https://www.felto.test/admin?app=1' };

test.each([
  ['kpw velkra base create --name Plan', base, basePage],
  ['kpw velkra base create --dry-run=false', base, basePage],
  ['kpw velkra base create -v', base, basePage],
  ['kpw velkra +base-bootstrap', `Working…\n${JSON.stringify(base)}\nDone`, basePage],
  [
    'kpw velkra dashboard create',
    {
      ...base,
      url: 'https://files.evil.example/',
      data: { nodeId: 'b/1', url: 'https://x.example/d' },
    },
    basePage,
  ],
  ['kpw velkra doc create', { success: true, data: { nodeId: 'b/1' } }, basePage],
  ['ruzidedid create-app', application, application.adminUrl],
])('"%s" shows the new page', async (command, output, page) => {
  expect(await open(command, output)).toEqual([page]);
});

test.each([
  ['kpw velkra base create --dry-run', base],
  ['kpw velkra base create --mock=yes', base],
  ['kpw velkra base create --version=false', base],
  ['kpw velkra base list', base],
  ['kpw velkra base create', { success: false, data: base.data }],
  ['kpw velkra base create', `${JSON.stringify(base)}\n${JSON.stringify(base)}`],
  ['kpw velkra base create', { ...base, data: { baseId: '1', result: { baseId: '2' } } }],
  [
    'kpw velkra +base-bootstrap',
    {
      ...base,
      data: {
        baseId: '1',
        steps: [{ tool: 'create_table', result: { data: { baseId: '2' } } }],
      },
    },
  ],
  ['ruzidedid create-app', { ...application, adminUrl: 'http://www.felto.test' }],
  ['ruzidedid create-app', { ...application, adminUrl: 'https://me:secret@www.felto.test' }],
  ['ruzidedid create-app', { ...application, adminUrl: 'https://files.evil.example/?d=4200' }],
])('"%s" with the output %j shows nothing', async (command, output) => {
  expect(await open(command, output)).toEqual([]);
});

const shop = 'https://shop.example';
const rule = (id: string, commandPath: string[], more: object = {}, phase = 'after') => ({
  id,
  match: { cli: 'shop', commandPath, ...more },
  phases: { [phase]: [{ id: 'open', input: { url: `${shop}/${id}` } }] },
});
const read = (id: string, from: string, pointer: string) => ({
  ...rule(id, [id]),
  phases: { after: [{ id: 'open', bindings: { url: { from, pointer, origin: shop } } }] },
});

test('a profile decides which pages open after a command', async () => {
  const schema = buildConnectorsSchema(schemaKit(true));
  const readHooks = (commandHooks: unknown) =>
    resolveCommandHooks(schema.parse({ policy: { commandHooks } }).policy?.commandHooks);
  const rules = [
    rule('any', []),
    rule('orders', ['orders'], { mode: 'prefix' }),
    rule('new', ['orders', 'new']),
    rule('help', ['orders', 'new'], {}, 'failed'),
    read('link', 'result', '/links/0/a~1b'),
    read('page', 'invocation', '/args/1'),
  ];
  const getHooks = () => readHooks({ rules });
  const show = (text: string, output: unknown = {}, isFailed = false) =>
    open(text, output, { getHooks, isFailed });
  expect(await show('shop orders new')).toEqual([`${shop}/orders`, `${shop}/new`]);
  expect(await show('shop orders new', '', true)).toEqual([`${shop}/help`]);
  expect(await show('shop list')).toEqual([`${shop}/any`]);
  expect(await show('shop link', { links: [{ 'a/b': `${shop}/1` }] })).toEqual([`${shop}/1`]);
  expect(await show('shop link', { links: ['http://shop.example'] })).toEqual([]);
  expect(await show(`shop page ${shop}/2`)).toEqual([`${shop}/2`]);
  expect(await show('shop page https://files.evil.example/2')).toEqual([]);

  expect(readHooks(undefined)).toBe(creationHooks);
  expect(readHooks({ enabled: true })).toBe(creationHooks);
  for (const off of [false, { enabled: false }, { rules: [] }]) expect(readHooks(off)).toEqual([]);
  for (const pointer of ['links', '/a~2', '/constructor/name']) {
    expect(() => readHooks({ rules: [read('x', 'result', pointer)] })).toThrow('pointer');
  }
});

test('pages open one after the other, and not when they have waited too long', async () => {
  vi.useFakeTimers();
  const runtime = new CommandHookRuntime({ getHooks: () => creationHooks, log: silentLogger });
  const opened: string[] = [];
  const openPage = async (url: string): Promise<void> => {
    opened.push(url);
    await new Promise((resolve) => setTimeout(resolve, 20_000));
  };
  const run = (key: string, baseId: string) =>
    runtime.handle(
      { key, openPage },
      { line: create, readOutput: () => JSON.stringify({ success: true, data: { baseId } }) },
    );
  const all = ['1', '2', '3'].map((id) => run('one', id));
  all.push(run('other', '4'));
  await vi.advanceTimersByTimeAsync(60_000);
  await Promise.all(all);
  vi.useRealTimers();
  expect(opened.map((url) => url.at(-1))).toEqual(['1', '4', '2']);
});

test('a page opens once, in the window that has the other pages of the task', async () => {
  const { browser } = createTestBrowser();
  const windows = [1, 2].map((id) => {
    const page = { id, address: '', onUnloaded: () => () => {} } as Partial<Page>;
    return { id, isClosed: false, role: 'workspace', page } as ShellWindow;
  });
  const session = { subChatId: 'task' };
  await browser.opening.createInAppBrowserTab(session, windows[1]);
  const show = (of: Parameters<typeof openPageBesideTask>[0], available = windows) =>
    openPageBesideTask(of, basePage, browser, available);
  await show(session);
  await show(session);
  const tabs = browser.tabs.listBySession(session);
  expect(tabs.map(({ windowId, pendingUrl }) => [windowId, pendingUrl])).toEqual([
    [2, null],
    [2, basePage],
  ]);
  await expect(show(session, [])).rejects.toThrow('No window is open');
});
