import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf, wide } from '../screen-check.ts';
import { TaskFiles } from '../task-files.ts';

// A user who takes a task's results elsewhere: a copy, another program, an export.

const person = meetPerson();
const files = new TaskFiles(person);
const expectScreen = expectScreenOf(person);
const inHome = (name: string) => path.join(person.device.home, name);
const read = (name: string) => (existsSync(inHome(name)) ? readFileSync(inHome(name), 'utf8') : '');
const menuItem = (name: string) => person.page.getByRole('menuitem', { name });

function put(name: string, content: string): void {
  mkdirSync(path.dirname(inHome(name)), { recursive: true });
  writeFileSync(inHome(name), content);
}

it('saves a copy beside an older one', async () => {
  put('Documents/notes.txt', 'Older');
  await person.page.setViewportSize(wide);
  await person.startTask('Hello');
  await person.sees('I am the practice model');
  await files.open('notes.txt', 'Newer');
  await person.button('Save as').click();
  await person.page.getByRole('button', { name: 'Save', exact: true }).click();
  await person.sees('Saved to');
  expect([read('Documents/notes.txt'), read('Documents/notes - Copy.txt')]).toEqual([
    'Older',
    'Newer',
  ]);
});

it.skipIf(!existsSync('/usr/bin/gio'))('opens the file with an installed program', async () => {
  put(
    '.local/share/applications/writer.desktop',
    `[Desktop Entry]\nType=Application\nName=Writer\nExec=cp %f ${inHome('opened')}`,
  );
  put('.config/mimeapps.list', '[Default Applications]\ntext/plain=writer.desktop');
  await person.button('Open with').click();
  await menuItem('Writer (default)').waitFor();
  await expectScreen('file-open-with', { isPopup: true });
  await menuItem('Writer (default)').click();
  await expect.poll(() => read('opened')).toBe('Newer');
});

it('shows a scanned page', async () => {
  const scan = sharp({ create: { width: 300, height: 200, channels: 3, background: 'teal' } });
  await files.open('scan.tiff', await scan.tiff().toBuffer());
  const picture = files.panel.getByRole('img', { name: 'scan.tiff' });
  await expect
    .poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth))
    .toBe(300);
});

it('exports the task as plain text', async () => {
  await person.page.getByRole('navigation').getByText('Hello').first().click({ button: 'right' });
  await menuItem('Export as plain text').click();
  await person.page.getByRole('button', { name: 'Save', exact: true }).click();
  await expect.poll(() => read('Documents/Hello.txt')).toContain('You:\nHello\n');
});
