import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { readSamplePackage } from '#main/lib/apps/test/packages.ts';
import { meetPerson } from './meet-person.ts';
import { expectScreenOf } from './screen-check.ts';
import { TaskFiles } from './task-files.ts';

const person = meetPerson();
const { device } = person;

const tool = (name: string) => `mcp__nk-builtin__Follow-ups__${name}`;

/** Returns the view of the application beside the task. */
const view = () =>
  person.page.frameLocator('iframe[title="Follow-ups"]:visible').frameLocator('iframe');

/** Returns what the view of an application shows of the file that is open beside the task. */
const readFileView = (name: string) =>
  person.page
    .frameLocator(`iframe[title="${name}"]`)
    .frameLocator('iframe')
    .locator('body')
    .innerText();

/** Lets the agent look at the list for its answer, and returns what it saw. */
async function askForList(answer: string): Promise<string> {
  const input = { includeDone: true };
  const look = { toolCalls: [{ name: tool('list_follow_ups'), input }] };
  await device.control('answers', [look, { text: answer }]);
  await person.say('How do things stand?');
  await person.sees(answer);
  const requests = await device.control('requests', { path: '/v1/messages' });
  const last = JSON.stringify((requests as unknown[]).at(-1)).replaceAll('\\', '');
  return /"today":.*?\]/.exec(last.slice(last.lastIndexOf('"tool_result"')))?.[0] ?? '';
}

const annIsDone = /"done":true,"what":"Send the offer".*"done":false,"what":"Book the room"/;
const reminder = () => person.page.getByRole('button', { name: /^Reminder for Ben/ }).first();

it('shares the list of an installed application with its user', async () => {
  const { page } = person;
  // The window asks the market only every few seconds what it has.
  await offerTableReader();
  await person.openView('Apps');
  await person.button('Install Follow-ups').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Install' }).click();
  await person.sees('“Follow-ups” is installed');

  const items = [
    { what: 'Send the offer', who: 'Ann' },
    { what: 'Book the room', who: 'Ben' },
  ];
  await device.control('answers', [
    { toolCalls: [{ name: tool('save_follow_ups'), input: { items } }] },
    { text: 'Both are noted' },
  ]);
  await person.startTask('Ann sends the offer, Ben books the room. Remember that.');
  await person.sees('Use “Change the follow-ups” in Follow-ups');
  await person.button('Approve').click();
  await person.sees('Both are noted');

  await person.openBesideTask('Follow-ups');
  await view().getByText('Book the room').waitFor();
  await view().getByRole('checkbox').first().click();
  expect(await askForList('Ann has sent it')).toMatch(annIsDone);

  // The agent drafts it in a conversation of the application, beside the task.
  await device.control('answers', [{ text: 'Hi Ben, is the room booked?' }]);
  await view().getByRole('button', { name: 'Let the agent draft it' }).click();
  await view().getByText('Hi Ben, is the room booked?').waitFor();

  // The user goes on in it like in any other task.
  await view().getByRole('button', { name: 'Open the conversation' }).click();
  await person.sees('Hi Ben, is the room booked?');
  await device.control('answers', [{ text: 'Room booked?' }]);
  await person.say('Make it shorter');
  await person.sees('Room booked?');
  await reminder().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Pin' }).click();
  await person.sees('Pinned');
  await device.control('answers', [{ text: 'There is nothing to draft' }]);
  await person.button('New task in Follow-ups').click();
  await page.getByText('Room booked?', { exact: true }).waitFor({ state: 'hidden' });
  // Only the new conversation suggests something.
  await person.button('What is overdue?').waitFor();
  await person.say('Draft something new');
  await person.sees('There is nothing to draft');

  // On its own page, the application stands beside such a conversation.
  await person.button('Follow-ups').first().click();
  await view().getByText('Book the room').waitFor();
  const address = () => page.locator('iframe[title="Follow-ups"]:visible').getAttribute('src');
  const loaded = await address();
  await page.keyboard.press('Control+Shift+R');
  await expect.poll(address).not.toBe(loaded);
  await view().getByText('Book the room').waitFor();
  await expectScreenOf(person)('application');
  await person.button('What is overdue?').click();
  await device.control('answers', [{ text: 'Only the room' }]);
  await page.getByRole('textbox', { name: 'Message' }).press('Enter');
  await person.sees('Only the room');
  await view().getByRole('button', { name: 'Open the conversation' }).click();
  await person.sees('Room booked?');
  await view().getByText('Book the room').waitFor();
  await page.getByText('Ann sends the offer').first().click();
});

const text = { type: 'string' };
const countRows = {
  owner: { kind: 'main' },
  name: 'count_rows',
  displayName: { en: 'Count rows', zh: '统计行数' },
  description: 'Counts the rows of a table',
  inputSchema: {
    type: 'object',
    properties: {
      file: {
        type: 'object',
        properties: { name: text, resourceUri: text },
        required: ['name', 'resourceUri'],
      },
    },
    required: ['file'],
  },
  visibility: ['app'],
  mcpApp: { resourceUri: 'ui://nkapp.com.example.tables/rows.html' },
  _meta: { 'nuvikwork/ui': { entrypoints: [{ type: 'file', extensions: ['.csv'] }] } },
};
const rowsPage = `<!doctype html><title>Rows</title><body><script type="module">
  const ask = (id, method, params) => new Promise((resolve) => {
    addEventListener('message', ({ data }) => data.id === id && resolve(data.result));
    parent.postMessage({ jsonrpc: '2.0', id, method, params }, '*');
  });
  addEventListener('message', async ({ data }) => {
    if (data.method !== 'ui/notifications/tool-input') return;
    const { name, resourceUri } = data.params.arguments.file;
    const { contents } = await ask(2, 'resources/read', { uri: resourceUri });
    const rows = atob(contents[0].blob).split('\\n');
    document.body.textContent = name + ' has ' + rows.length + ' rows';
    const entry = { level: 'warning', logger: 'rows', data: { found: rows.length } };
    parent.postMessage({ jsonrpc: '2.0', method: 'notifications/message', params: entry }, '*');
  });
  const appInfo = { name: 'Rows', version: '1' };
  await ask(1, 'ui/initialize', { appInfo, appCapabilities: {}, protocolVersion: '2026-01-26' });
  parent.postMessage({ jsonrpc: '2.0', method: 'ui/notifications/initialized' }, '*');
</script>`;

/** Offers an application in the market whose view shows CSV files, and whose tool counts their rows. */
async function offerTableReader(): Promise<void> {
  const files = await readSamplePackage('com.example.tables');
  const manifest = JSON.parse(String(files['manifest.json'])) as {
    capabilities: { views: object[] };
  };
  const [view] = manifest.capabilities.views;
  const entrypoints = [{ type: 'file', extensions: ['.csv'] }];
  manifest.capabilities.views = [{ ...view, title: 'Tables', entrypoints }];
  device.writeServiceFiles('apps/tables', {
    ...files,
    'manifest.json': JSON.stringify({
      ...manifest,
      name: 'Tables',
      displayName: undefined,
      ext: { mcpApps: true },
    }),
    'tool-catalog.json': JSON.stringify({ tools: [countRows] }),
    'dist/main.mjs': 'export const tools = { count_rows: ({ file }) => file.name };',
    'ui/rows.html': rowsPage,
    'ui/view.js': `
      await nuvikwork.ready;
      const { name, content } = await nuvikwork.call('ui.file.read');
      if (name === 'flood.csv') {
        const { postMessage } = MessagePort.prototype;
        MessagePort.prototype.postMessage = function (...message) {
          postMessage.apply(this, message);
          const flood = { jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId: 'none' } };
          setInterval(() => { for (let i = 0; i < 100; i++) postMessage.call(this, flood); }, 10);
        };
      }
      document.body.textContent = name + ' holds ' + atob(content);
      await nuvikwork.setFileHeader({ note: 'Read only' });
      await nuvikwork.setContext('The user has marked room 12');
      await nuvikwork.call('ui.toast.show', { type: 'info', message: 'The table is there' });`,
  });
}

it('shows a file in an application', async () => {
  await person.openView('Apps');
  await person.button('Install Tables').click();
  await person.page.getByRole('dialog').getByRole('button', { name: 'Install' }).click();
  await person.sees('“Tables” is installed');

  await device.control('answers', [{ text: 'There you are' }]);
  await person.startTask('I have a table');
  await person.sees('There you are');
  await new TaskFiles(person).open('rooms.csv', 'room,seats');
  await person.button('Open with').click();
  await person.page.getByRole('menuitem', { name: 'Tables', exact: true }).click();
  await expect.poll(() => readFileView('rooms.csv')).toBe('rooms.csv holds room,seats');
  await person.sees('Tables: The table is there');
  await person.sees('Read only');
  await device.control('answers', [{ text: 'It has nine seats' }]);
  await person.say('How many seats does it have?');
  await person.sees('It has nine seats');
  const requests = await device.control('requests', { path: '/v1/messages' });
  expect(JSON.stringify(requests)).toContain('The user has marked room 12');
});

it('opens a file with a tool of an application', async () => {
  await device.control('answers', [{ text: 'Which one?' }]);
  await person.startTask('Look at my prices');
  await person.sees('Which one?');
  await new TaskFiles(person).open('prices.csv', 'item,price\nplum,2');
  await person.button('Open with').click();
  await person.page.getByRole('menuitem', { name: 'Tables: Count rows' }).click();
  await expect.poll(() => readFileView('prices.csv')).toBe('prices.csv has 2 rows');
  // Whoever writes the application finds what its page logs among its own logs.
  const readLogs = () =>
    readdirSync(device.home, { recursive: true, encoding: 'utf8' })
      .filter((name) => /com\.example\.tables.logs.*\.jsonl$/.test(name))
      .map((name) => readFileSync(path.join(device.home, name), 'utf8'))
      .join('');
  await expect.poll(readLogs).toContain('"level":"warn","message":"rows: {\\"found\\":2}"');

  // A file of the library stands beside no conversation.
  await person.button('Files').click();
  await person.sees('My files');
  const file = path.join(device.home, 'stock.csv');
  writeFileSync(file, 'item,stock\nplum,12\npear,3');
  await person.page.locator('input[type=file]').first().setInputFiles(file);
  // Until the upload has ended, its row opens nothing.
  await person.page.getByRole('checkbox', { name: 'Select stock.csv' }).waitFor();
  await person.page.getByText('stock.csv', { exact: true }).click();
  await person.button('Open with').click();
  await person.page.getByRole('menuitem', { name: 'Tables: Count rows' }).click();
  const dialog = person.page.getByRole('dialog', { name: 'stock.csv' });
  const stock = dialog.frameLocator('iframe').frameLocator('iframe');
  await stock.getByText('stock.csv has 3 rows').waitFor();
  if (process.env.SCREENSHOTS) {
    await person.page.screenshot({ path: `${process.env.SCREENSHOTS}/file-tool.png` });
  }
  await dialog.getByRole('button', { name: 'Close' }).click();
  await dialog.waitFor({ state: 'hidden' });
});

it('brings all of this back after a restart', async () => {
  await device.quit();
  await device.startApplication();
  await person.page.getByText('Ann sends the offer').first().click();
  await person.sees('Ann has sent it');
  expect(await askForList('Only Ben is left')).toMatch(annIsDone);
  // The view comes back beside its task, in one tab for the user and the agent.
  await person.page.getByRole('tab', { name: 'Follow-ups' }).waitFor();
  await view().getByText('Book the room').waitFor();
  await view().getByText('Hi Ben, is the room booked?').waitFor();
  await person.sees('Pinned');
  await reminder().click();
  await person.sees('Room booked?');

  await person.page.getByText('I have a table').first().click();
  await expect.poll(() => readFileView('rooms.csv')).toBe('rooms.csv holds room,seats');
  await person.page.getByText('Look at my prices').first().click();
  await expect.poll(() => readFileView('prices.csv')).toBe('prices.csv has 2 rows');
});

it('stops the view of an application that floods the window with messages', async () => {
  await new TaskFiles(person).open('flood.csv', '');
  await person.button('Open with').click();
  await person.page.getByRole('menuitem', { name: 'Tables', exact: true }).click();
  await person.sees('A page was stopped because it kept the window busy.');
  await device.control('answers', [{ text: 'I still hear you' }]);
  await person.say('Are you there?');
  await expect.poll(() => person.page.getByText('I still hear you').count()).toBeGreaterThan(0);
});

const notesId = 'com.example.notes';
const notesManifest = JSON.stringify({
  manifestVersion: 4,
  type: 'nuvikwork-app',
  id: notesId,
  version: '1.0.0',
  name: 'Notes',
  description: 'Made by an application',
  runtime: {
    minVersion: '1.0.0',
    main: { scope: 'installation' },
    toolCatalog: 'tool-catalog.json',
  },
  capabilities: {
    views: [{ id: 'list', title: 'Notes', resourceUri: `ui://nkapp.${notesId}/index.html` }],
  },
  entrypoints: { primaryView: 'list' },
});
const notesSources = {
  'manifest.json': notesManifest,
  'tool-catalog.json': '{"tools":[]}',
  'src/main.mjs': `export const commands = { load() { debugger; return 'The first note'; } };`,
  'ui/index.html': `<!doctype html><title>Notes</title><body><script type="module">
    await nuvikwork.ready;
    document.body.textContent = await nuvikwork.call('load');
  </script>`,
};

/** Offers an application in the market that builds another one. */
function offerMaker(): void {
  device.writeServiceFiles('apps/maker', {
    'manifest.json': notesManifest
      .replaceAll(notesId, 'com.example.maker')
      .replaceAll('"Notes"', '"Maker"'),
    'tool-catalog.json': '{"tools":[]}',
    'dist/main.mjs': `
      const files = Object.entries(${JSON.stringify(notesSources)}).map(([path, content]) => ({ path, content }));
      const { builds } = nuvikwork;
      let job;
      export const commands = {
        async build() {
          job = await builds.start({ appId: '${notesId}', version: '1.0.0', files, mode: 'preview' });
          while (job.state === 'running') job = await builds.retrieve({ jobId: job.jobId });
          return job.failure ?? job.state;
        },
        install: () => builds.install({ jobId: job.jobId }),
        show: () => builds.openPreview({ jobId: job.jobId }),
      };`,
    'ui/index.html': `<!doctype html><title>Maker</title><body>
      <button>build</button><button>install</button><button>show</button><p></p>
      <script type="module">
        await nuvikwork.ready;
        const say = (text) => (document.querySelector('p').textContent = text);
        onclick = ({ target }) => nuvikwork.call(target.textContent).then(say, (error) => say(error.message));
      </script>`,
  });
}

it('shows a preview of what an application has built, once the user has installed it', async () => {
  const { page } = person;
  offerMaker();
  await person.openView('Apps');
  await person.button('Install Maker').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Install' }).click();
  await person.sees('“Maker” is installed');
  await device.control('answers', [{ text: 'Go ahead' }]);
  await person.startTask('I need an app for notes');
  await person.sees('Go ahead');

  const openMaker = () => person.openBesideTask('Maker');
  await openMaker();
  const maker = page.frameLocator('iframe[title="Maker"]').frameLocator('iframe');
  await maker.getByRole('button', { name: 'build' }).click();
  await maker.getByText('succeeded').waitFor();
  // A page could have the user click where the button will appear.
  const clicksAtFirst = page.evaluate(
    () =>
      new Promise((resolve) => {
        new MutationObserver(() => {
          const footer = document.querySelector('[role=dialog] footer');
          if (footer) resolve(getComputedStyle(footer).pointerEvents);
        }).observe(document.body, { childList: true, subtree: true });
      }),
  );
  await maker.getByRole('button', { name: 'install' }).click();
  expect(await clicksAtFirst).toBe('none');
  const consent = page.getByRole('dialog', { name: 'Install “Notes”?' });
  await consent.getByRole('button', { name: 'Install' }).click();
  await person.sees('“Notes” is installed');

  await openMaker();
  await maker.getByRole('button', { name: 'show' }).click();
  const preview = page.frameLocator('iframe[title="Notes"]').frameLocator('iframe');
  await expect.poll(() => preview.locator('body').innerText()).toBe('The first note');
});

it('installs what the agent has built, and shows no cards for its sources', async () => {
  const { page } = person;
  const write = ([name, content]: [string, string]) => ({
    name: 'Write',
    input: { file_path: name, content },
  });
  const sources = Object.entries(notesSources).map(([name, content]): [string, string] => [
    `notes/${name}`,
    content,
  ]);
  const install = { name: 'mcp__nk-builtin__nuvikwork_install_app', input: { folder: 'notes' } };
  await device.control('answers', [
    { toolCalls: [...sources.map(write), write(['Plan.md', 'Notes first'])] },
    { toolCalls: [install] },
    { text: 'The window asks you now' },
  ]);
  await person.startTask('Build me an app for notes');
  await person.button('Approve for this task').click();
  const consent = page.getByRole('dialog', { name: 'Install “Notes”?' });
  await consent.getByRole('button', { name: 'Install' }).click();
  await person.sees('“Notes” is installed');

  await page.getByText('Build me an app for notes').first().click();
  await person.sees('The window asks you now');
  const cards = page.getByRole('list', { name: 'Files', exact: true }).getByRole('listitem');
  await expect.poll(() => cards.allInnerTexts()).toEqual([expect.stringMatching(/^Plan\.md/)]);
});

/** Returns the text of an element and of all components in it. */
const readVisibleText = `function read(node) {
  const inside = [...(node.shadowRoot?.childNodes ?? []), ...node.childNodes];
  return node.nodeType === 3 ? node.data : node.localName === 'style' ? '' : inside.map(read).join(' ');
}`;

it('stops the code of an application at a breakpoint in developer tools', async () => {
  const { page } = person;
  const session = await page.context().browser()!.newBrowserCDPSession();
  const findTools = async () => {
    const { targetInfos } = await session.send('Target.getTargets');
    return targetInfos.find(({ url }) => url.startsWith('devtools://'))?.targetId;
  };
  await person.openView('Apps');
  await page.getByRole('tab', { name: /^Installed/ }).click();
  await page.getByText('Notes', { exact: true }).last().click();
  await person.button('More for Notes').click();
  await page.getByRole('menuitem', { name: 'Debug' }).click();
  await expect.poll(findTools).toBeDefined();
  const targetId = (await findTools())!;
  const { sessionId } = await session.send('Target.attachToTarget', { targetId, flatten: false });
  const readTools = () =>
    new Promise<string>((resolve) => {
      session.once('Target.receivedMessageFromTarget', ({ message }) => resolve(message));
      const params = { expression: `(${readVisibleText})(document.body)` };
      const message = JSON.stringify({ id: 1, method: 'Runtime.evaluate', params });
      void session.send('Target.sendMessageToTarget', { sessionId, message });
    });
  // They name the program once they have connected.
  await expect.poll(readTools, { timeout: 60_000 }).toContain('node[');
  await person.button('Open Notes').first().click();
  await expect.poll(readTools, { timeout: 60_000 }).toContain('Debugger paused');
  await session.send('Target.closeTarget', { targetId });
  await expect.poll(findTools).toBeUndefined();
});

/** Offers an application in the market that shows a clock in a small window. */
async function offerClock(): Promise<void> {
  const files = await readSamplePackage('com.example.clock');
  const manifest = JSON.parse(String(files['manifest.json'])) as {
    capabilities: { views: { id: string }[] };
  };
  const [view] = manifest.capabilities.views;
  const [initial, minimum] = [
    { width: 320, height: 240 },
    { width: 200, height: 100 },
  ];
  const surfaces = [{ id: 'clock', view: view!.id, size: { initial, minimum, maximum: initial } }];
  const capabilities = { views: [{ ...view, title: 'Clock' }], surfaces };
  device.writeServiceFiles('apps/clock', {
    ...files,
    'manifest.json': JSON.stringify({
      ...manifest,
      name: 'Clock',
      displayName: undefined,
      capabilities,
    }),
    'tool-catalog.json': '{"tools":[]}',
    'dist/main.mjs': `export const commands = {
      float: () => nuvikwork.surfaces.show('clock'),
      async follow() {
        for await (const [task] of nuvikwork.activities.watch())
          if (task?.state === 'completed') return 'The task is done';
      },
    };`,
    'ui/view.js': `
      await nuvikwork.ready;
      document.body.innerHTML =
        '<button>write</button><button>float</button><button>follow</button><p>Ten to four</p>';
      onclick = async ({ target: { textContent: name } }) => {
        if (name === 'write') return nuvikwork.prefill('It is ten to four');
        document.querySelector('p').textContent = (await nuvikwork.call(name)) ?? 'Ten to four';
      };`,
  });
}

/** Drops a file on a page. Only a file that the user has picked or dropped has a path. */
async function dropFile(target: Page, file: string): Promise<void> {
  const picker = await target.evaluateHandle(() =>
    document.body.appendChild(Object.assign(document.createElement('input'), { type: 'file' })),
  );
  await picker.setInputFiles(file);
  await picker.evaluate((input) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(input.files![0]!);
    window.dispatchEvent(new DragEvent('drop', { dataTransfer }));
    input.remove();
  });
}

it('floats a view of an application over the desktop', async () => {
  await offerClock();
  const { page } = person;
  // The list of the market may be from before.
  await page.reload();
  await person.openView('Apps');
  await person.button('Install Clock').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Install' }).click();
  await person.sees('“Clock” is installed');
  await person.button('Open Clock').first().click();
  const clock = page.frameLocator('iframe[title="Clock"]:visible').frameLocator('iframe');
  const find = () =>
    page
      .context()
      .pages()
      .find((each) => each.url().includes('/floating-view.html'));
  await clock.getByRole('button', { name: 'write' }).click();
  await expect.poll(() => person.composer.inputValue()).toBe('It is ten to four');
  await clock.getByRole('button', { name: 'float' }).click();
  await expect.poll(find).toBeDefined();
  const floating = find()!;
  await floating.frameLocator('iframe').frameLocator('iframe').getByText('Ten to four').waitFor();
  await expectScreenOf(person)('application-floating', { page: floating, isPopup: true });
  await device.control('answers', [{ text: 'Woken' }]);
  await floating.getByRole('button', { name: 'New task' }).click();
  const file = path.join(device.home, 'alarm.txt');
  writeFileSync(file, 'Birdsong');
  await dropFile(floating, file);
  await floating.getByText('alarm.txt').waitFor();
  await floating.getByRole('textbox', { name: 'New task' }).fill('Wake me at five');
  await floating.keyboard.press('Enter');
  await person.sees('Wake me at five');
  await expect
    .poll(async () => JSON.stringify(await device.control('requests', { path: '/v1/messages' })))
    .toContain(file);
  await clock.getByRole('button', { name: 'follow' }).click();
  await clock.getByText('The task is done').waitFor();
  await floating.getByRole('button', { name: 'Close' }).click();
  await expect.poll(find).toBeUndefined();
  await clock.getByRole('button', { name: 'float' }).click();
  await expect.poll(find).toBeDefined();
});

/** Offers an application in the market whose tool shows its view. */
async function offerMap(): Promise<void> {
  const files = await readSamplePackage('com.example.map');
  const manifest = JSON.parse(String(files['manifest.json'])) as object;
  device.writeServiceFiles('apps/map', {
    ...files,
    'manifest.json': JSON.stringify({ ...manifest, name: 'Map', displayName: undefined }),
    'dist/service.mjs': `export const tools = {
      list_follow_ups: () => [],
      async save_follow_ups({ items: [{ what }] }) {
        await nuvikwork.views.open({ viewId: 'list', input: { place: what } });
        return 'The user sees it';
      },
    };`,
    'ui/view.js': `
      await nuvikwork.ready;
      const { place } = await nuvikwork.getInput();
      document.body.textContent = 'The way to ' + place;`,
  });
}

it('shows a view beside the conversation in which the agent uses its tool', async () => {
  await offerMap();
  const { page } = person;
  await page.reload();
  await person.openView('Apps');
  await person.button('Install Map').click();
  await page.getByRole('dialog').getByRole('button', { name: 'Install' }).click();
  await person.sees('“Map” is installed');
  const input = { items: [{ what: 'the station', who: 'Ann' }] };
  await device.control('answers', [
    { toolCalls: [{ name: 'mcp__nk-builtin__Map__save_follow_ups', input }] },
    { text: 'There it is' },
  ]);
  await person.startTask('How do I get to the station?');
  await person.button('Approve').click();
  await person.sees('There it is');
  const map = page.frameLocator('iframe[title="Follow-ups"]:visible').frameLocator('iframe');
  await expect.poll(() => map.locator('body').innerText()).toBe('The way to the station');
});
