import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();

it('lets the page use the clipboard', async () => {
  const { page, composer } = person;
  await page.evaluate(async () => {
    await window.desktopApi!.clipboardWrite('two plums');
  });
  expect(await page.evaluate(() => window.desktopApi!.clipboardReadText())).toBe('two plums');
  await composer.click();
  await page.evaluate(() => window.desktopApi!.clipboardPaste());
  await expect.poll(() => composer.inputValue()).toBe('two plums');
  await page.evaluate(() => window.desktopApi!.clipboardWriteRichText('tea', '<b>tea</b>'));
  const formats = await page.evaluate(() => window.desktopApi!.clipboardAvailableFormats());
  expect(formats).toContain('text/html');
  expect(await page.evaluate(() => window.desktopApi!.clipboardReadImage())).toBeNull();
});

it('opens a task in the main window for another one, but nothing that it may not see', async () => {
  const { page } = person;
  await person.startTask('What can you do?');
  await person.sees('I am the practice model');
  const [, chatId = ''] = /chatId=([\w-]+)/.exec(page.url()) ?? [];
  await person.button('New task').first().click();
  await page.evaluate((id) => window.desktopApi!.openMainWindowWithChat({ chatId: id }), chatId);
  await person.sees('I am the practice model');
  const refused = page.evaluate(() => window.desktopApi!.focusMainWindow({ view: 'secrets' }));
  await expect(refused).rejects.toThrow('LOCAL_IDENTITY_PHASE_RESTRICTED');
  const screenshot = await page.evaluate(() => window.desktopApi!.captureScreenshot());
  expect(screenshot).toMatch(/^data:image\/png;base64,/);
});
