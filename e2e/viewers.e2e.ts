import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { type AddressInfo, createServer } from 'node:net';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { unzipSync, zipSync } from 'fflate';
import sharp from 'sharp';
import type { Page } from 'playwright-core';
import { expect, it, onTestFinished, vi } from 'vitest';
import { ZipFile } from 'yazl';
import { waitAtMost } from '#shared/async/deadline.ts';
import { expectAccessible } from './accessibility.ts';
import { meetPerson } from './meet-person.ts';
import {
  createBudget,
  createPdf,
  createPicture,
  createReport,
  createSlides,
  createSound,
} from './sample-documents.ts';
import { expectScreenOf, wide } from './screen-check.ts';
import { TaskFiles } from './task-files.ts';

// A user who looks at a task's files beside the conversation, and asks for a change.

const person = meetPerson();
const files = new TaskFiles(person);
const expectScreen = expectScreenOf(person);
const check = (name: string) => expectScreen(name, { isPopup: true });
const says = (text: string) => files.panel.getByText(text).waitFor();

it('marks a sentence in a report, sends it, and sees the change', async () => {
  await person.page.setViewportSize(wide);
  await person.startTask('Hello');
  await person.sees('I am the practice model');
  await files.open('report.docx', await createReport(3, 'Unremarkable'));
  await says('of 3');
  await files.frame.getByText('Unremarkable').dblclick();
  await files.panel.getByLabel('Comment', { exact: true }).fill('Sound more hopeful');
  await check('viewer-marked');
  await person.button('Add to message').click();
  await person.page.getByRole('list', { name: 'Annotations' }).getByText('Page 1').waitFor();
  await expectScreen('viewer-annotation');

  await person.say('Please change this');
  const sent = person.page.getByRole('list', { name: 'Messages' }).locator('blockquote');
  await expect
    .poll(() => sent.innerText())
    .toMatch(/report\.docx · Page 1\s+Unremarkable\s+Sound more hopeful/);
  await files.write('report.docx', await createReport(4, 'Excellent'));
  await files.frame.getByText('Excellent').waitFor();
  await says('of 4');
  expect(await files.frame.locator('body').evaluate(() => 'shell' in window)).toBe(false);
  await check('viewer-docx');

  const divider = person.page.getByRole('separator', { name: 'Panel' });
  const width = Number(await divider.getAttribute('aria-valuenow'));
  await divider.hover();
  await person.page.mouse.down();
  await expect
    .poll(async () => {
      await person.page.mouse.move(wide.width - width + 100, 400, { steps: 3 });
      return Number(await divider.getAttribute('aria-valuenow'));
    })
    .toBeLessThan(width - 90);
  await person.page.mouse.up();

  await person.page.reload();
  await files.frame.getByText('Excellent').waitFor();
  await (await files.find('report.docx')).waitFor();
  await sent.getByRole('button').click();
  await person.page.getByRole('tab', { name: 'report.docx', selected: true }).waitFor();
});

it('takes neither shortcuts nor files from a user who has clicked into a document', async () => {
  const { page } = person;
  const frame = files.panel.locator('iframe');
  await frame.click();
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('IFRAME');
  await page.keyboard.press('Control+k');
  await page.getByRole('dialog', { name: 'Search' }).waitFor();
  // Under the dialog, the shortcut for a new task has no effect.
  await page.keyboard.press('Control+n');
  await page.keyboard.press('Escape');
  await frame.waitFor();

  const session = await page.context().newCDPSession(page);
  const { x, y, width, height } = (await frame.boundingBox())!;
  const place = { x: x + width / 2, y: y + height / 2 };
  const note = path.join(person.device.home, 'note.txt');
  writeFileSync(note, 'Call Ann');
  // The browser never answers an event that arrives just when the frame lets go of the files.
  const drag = (type: 'dragEnter' | 'dragOver' | 'drop') =>
    waitAtMost(
      2000,
      session.send('Input.dispatchDragEvent', {
        type,
        ...place,
        data: { items: [], files: [note], dragOperationsMask: 1 },
      }),
    );
  // The first event makes the frame let go of the files, which takes a moment.
  const isAttached = async (): Promise<boolean> => {
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) await drag(type);
    return person.button('Remove note.txt').isVisible();
  };
  await expect.poll(isAttached, { interval: 500 }).toBe(true);
  expect(page.context().pages()).toHaveLength(1);
  await person.button('Remove note.txt').click();

  await frame.click();
  // Without waiting: the frame is gone before it could answer the release of the keys.
  const keys = { modifiers: 2, key: 'w', code: 'KeyW', windowsVirtualKeyCode: 87 };
  void session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...keys });
  await frame.waitFor({ state: 'detached' });
});

it('shows workbooks, slides and PDFs with their pages and zoom', async () => {
  await files.open('budget.xlsx', await createBudget());
  await says('saved without their results');
  // A click on a frame that was laid out a moment ago can be lost.
  const markTotal = async () => {
    await files.panel.locator('iframe[aria-busy=false]').click({ position: { x: 260, y: 92 } });
    const mark = files.panel.getByText('Budget B4');
    return mark.waitFor({ timeout: 5000 }).then(
      () => true,
      () => false,
    );
  };
  await expect.poll(markTotal).toBe(true);
  expect(await files.panel.innerText()).toContain('$1,540.50 (=SUM(B2:B3))');
  await check('viewer-xlsx');

  await files.open('slides.pptx', await createSlides());
  await files.frame.getByText('Plan for spring').waitFor();
  await check('viewer-pptx');

  await files.open('terms.pdf', await createPdf({ pages: 12, script: 'app.alert("Hi")' }));
  await says('They do not run here');
  await files.panel.getByLabel('Page', { exact: true }).fill('9');
  await person.page.keyboard.press('Enter');
  await files.frame.getByText('Terms of sheet 9').waitFor();
  await check('viewer-pdf');
  await person.button(/^Zoom: /).click();
  await person.page.getByText('200%').click();
  await person.button('Zoom: 200%').waitFor();
});

it('shows pictures, Markdown, tables, changes to text, and sound', async () => {
  await files.write('charts/sales.png', await createPicture());
  await files.open('notes.md', '# Notes\n\nSales rose.\n\n![Sales](charts/sales.png)');
  const picture = files.panel.getByRole('img', { name: 'Sales' });
  await expect
    .poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth))
    .toBe(480);
  await check('viewer-markdown');
  await files.write('charts/sales.png', await createPicture(240));
  await expect
    .poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth))
    .toBe(240);
  await files.write('notes.md', '# Notes\n\nSales fell.');
  await says('Sales fell.');
  await person.button('Source').click();
  await person.button('Show changes').click();
  await says('rose');
  await check('viewer-changes');

  await files.open('prices.csv', Buffer.from('Artikel;Preis\nKäse;3,50\nSüßwaren;12,00', 'latin1'));
  await files.panel.getByRole('cell', { name: 'Süßwaren' }).waitFor();
  await check('viewer-csv');

  await files.open('silence.wav', createSound());
  const seek = (audio: HTMLAudioElement) => [
    audio.seekable.length,
    (audio.currentTime = 45),
    audio.duration,
  ];
  await expect.poll(() => files.panel.locator('audio').evaluate(seek)).toEqual([1, 45, 60]);

  await (await files.find('charts')).click();
  await expectScreen('viewer-tree');
  await files.open('sales.png');
  await files.panel.getByRole('img').click();
  await says('A point in the picture');
  await check('viewer-picture');
});

it('stops a web page that floods the window with messages', async () => {
  const script =
    "setInterval(() => { for (let i = 0; i < 2000; i++) parent.postMessage(i, '*'); })";
  await files.open('flood.html', `<script>${script}</script>`);
  await person.sees('A page was stopped because it kept the window busy.');
  await files.open('calm.txt', 'All is well');
  await expect.poll(() => files.panel.innerText()).toContain('All is well');
});

it('runs a web page without the bridge, the network or the hidden files beside it', async () => {
  await files.write('data.json', '"local data"');
  await files.write('.secret.json', '"secret"');
  let connections = 0;
  const outside = createServer((socket) => {
    connections += 1;
    socket.destroy();
  });
  await once(outside.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void outside.close());
  const address = `http://127.0.0.1:${(outside.address() as AddressInfo).port}/`;
  const script = `
    const read = (url) => fetch(url).then((response) => response.json()).catch(() => 'refused');
    const results = await Promise.all(['data.json', '.secret.json', '${address}'].map(read));
    document.body.append([typeof shell, ...results].join());`;
  // No content policy covers the hint, so the browser itself has to ignore it.
  const hint = `<link rel="preconnect" href="${address}">`;
  await files.open('page.html', `<!doctype html>${hint}<script type="module">${script}</script>`);
  const page = files.frame.frameLocator('iframe');
  const results = 'undefined,local data,refused,refused';
  await expect.poll(() => page.getByText('local data').innerText()).toBe(results);
  await says('Content from the internet was blocked');
  const countSteps = () => person.page.evaluate(() => history.length);
  const steps = await countSteps();
  await files.write('data.json', '"newer data"');
  // The driver gives up waiting in a frame that is replaced.
  await expect.poll(() => page.getByText('newer data').count()).toBe(1);
  expect(await countSteps()).toBe(steps);
  expect(connections).toBe(0);
});

it('shows a document with macros, and says that they do not run', async () => {
  const parts = unzipSync(await createReport(1, 'Automated'));
  await files.open('macros.docm', zipSync({ ...parts, 'word/vbaProject.bin': new Uint8Array(8) }));
  await files.frame.getByText('Automated').waitFor();
  await expect.poll(() => files.panel.innerText()).toContain('They do not run here');
});

/** Returns a file that LibreOffice saved with a password. All three formats use the same encrypted container. */
const readLockedFile = () => readFile(new URL('fixtures/locked.xlsx', import.meta.url));

function createZipBomb(): Promise<Buffer> {
  const zip = new ZipFile();
  zip.addBuffer(Buffer.from('<Types/>'), '[Content_Types].xml');
  zip.addBuffer(Buffer.alloc(200 * 1024 * 1024, ' '), 'word/document.xml');
  zip.end();
  return buffer(zip.outputStream);
}

async function createVastPicture(): Promise<Buffer> {
  const picture = await createPicture();
  picture.writeUInt32BE(32_000, 16);
  picture.writeUInt32BE(32_000, 20);
  return picture;
}

async function createReportWithVastPicture(): Promise<Uint8Array> {
  const parts = unzipSync(await createReport(1, 'Illustrated'));
  const picture = Object.keys(parts).find((name) => name.endsWith('.png'))!;
  return zipSync({ ...parts, [picture]: await createVastPicture() });
}

it.each([
  ['damaged.docx', () => 'Not a document', 'It is damaged'],
  ['locked.pdf', () => createPdf({ pages: 1, password: 'plum' }), 'protected by a password'],
  ['locked.docx', readLockedFile, 'protected by a password'],
  ['locked.xlsx', readLockedFile, 'protected by a password'],
  ['locked.pptx', readLockedFile, 'protected by a password'],
  ['bomb.docx', createZipBomb, 'more content than the viewer can handle'],
  ['huge.pptx', () => Buffer.alloc(31 * 1024 * 1024), 'larger than 30 MB'],
  ['vast.png', createVastPicture, 'too many pixels'],
  ['vast.docx', createReportWithVastPicture, 'more content than the viewer can handle'],
  ['program.bin', () => Buffer.alloc(64), 'Files of this kind cannot be shown'],
])('says why it cannot show %s', async (name, create, reason) => {
  await files.open(name, await create());
  await says(reason);
  expect(await files.panel.getByRole('button', { name: 'Open in default app' }).count()).toBe(1);
  if (name === 'locked.pdf') await check('viewer-problem');
});

it('keeps the chosen theme around the pages when the system has another', async () => {
  await files.open('report.docx');
  await person.openSettings('General');
  await person.page.getByRole('combobox', { name: 'Theme' }).click();
  await person.page.getByRole('option', { name: 'Dark' }).click();
  await person.button('Hello').click();
  const frame = files.panel.locator('iframe[title="report.docx"][aria-busy=false]');
  await frame.waitFor();
  const { x, y } = (await frame.boundingBox())!;
  const clip = { x: x + 2, y: y + 2, width: 4, height: 4 };
  const { channels } = await sharp(await person.page.screenshot({ clip })).stats();
  expect(channels[0]!.max).toBeLessThan(100);
});

it('leads from a comment to the message box that the panel covers in a narrow window', async () => {
  await person.page.setViewportSize(wide);
  await person.startTask('Help');
  await person.sees('I am the practice model');
  await files.open('plan.txt', 'Swim at noon');
  await person.page.setViewportSize({ width: 900, height: 800 });
  await files.panel.getByText('Swim at noon').dblclick({ position: { x: 5, y: 5 } });
  await files.panel.getByLabel('Comment', { exact: true }).fill('Rather at ten');
  await person.button('Add to message').click();
  await person.page.getByRole('list', { name: 'Annotations' }).getByText('plan.txt').waitFor();
  await person.page.keyboard.type('Please');
  await expect.poll(() => person.composer.inputValue()).toBe('Please');
});

function findWindow(name: string): Promise<Page> {
  return vi.waitUntil(
    async () => {
      const windows = person.page.context().pages().slice(1);
      const titles = await Promise.all(windows.map((each) => each.title()));
      return windows[titles.indexOf(name)];
    },
    { timeout: 60_000 },
  );
}

it('shows a file in a window of its own, from which marked text reaches the message', async () => {
  const { page } = person;
  await page.setViewportSize(wide);
  await files.open('plan.md', '# Plan\n\nSow the beans in [May](dates.md).');
  await files.write('dates.md', 'Not before the last frost');
  await person.composer.fill('Please check this: ');
  await person.button('Open in new window').click();
  const own = await findWindow('plan.md');
  await own.getByText('Sow the beans').waitFor();
  await expectAccessible(own, 'file window');
  await own.getByText('Sow the beans').dblclick({ position: { x: 8, y: 8 } });
  await own.getByLabel('Comment', { exact: true }).fill('Which year?');
  await own.getByRole('button', { name: 'Add to message' }).click();
  await own.getByText('Added to your message').waitFor();
  const annotations = page.getByRole('list', { name: 'Annotations' });
  await annotations.getByText('Sow').waitFor();
  expect(await annotations.getByRole('textbox').last().inputValue()).toBe('Which year?');
  expect(await person.composer.inputValue()).toBe('Please check this: ');

  await own.getByRole('button', { name: 'May' }).click();
  const linked = await findWindow('dates.md');
  await linked.getByText('last frost').waitFor();
  await person.workAs('Harbour Studio');
  await vi.waitUntil(() => own.isClosed() && linked.isClosed(), { timeout: 60_000 });
});

it('quits with the main window although a file has a window of its own', async () => {
  await person.startTask('Hello');
  await person.sees('I am the practice model');
  await files.open('notes.txt', 'Water the beans');
  await person.button('Open in new window').click();
  await (await findWindow('notes.txt')).getByText('Water the beans').waitFor();
  const ended = once(person.device.application, 'exit');
  await person.page.close({ runBeforeUnload: true });
  expect(await ended).toEqual([0, null]);
});
