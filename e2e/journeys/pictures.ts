import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;

/** Returns the widths of the local pictures on the page; one that failed to load has none. */
function readPictureWidths(): Promise<number[]> {
  return person.page
    .locator('img[src*="local-file"]')
    .evaluateAll((images: HTMLImageElement[]) => images.map((image) => image.naturalWidth));
}

async function requestStatus(file: string): Promise<number> {
  const { page } = person;
  const address = await page.evaluate(
    (url) => window.shell.toPageAddress(url),
    `local-file://${file}`,
  );
  const response = page.waitForResponse(address);
  await page.evaluate((src) => void (new Image().src = src), address);
  return (await response).status();
}

it('shows an attached picture before and after sending, but not the one next to it', async () => {
  const folder = path.join(device.home, 'Private');
  const create = { width: 30, height: 20, channels: 3, background: 'red' } as const;
  const picture = await sharp({ create }).png().toBuffer();
  mkdirSync(folder);
  for (const name of ['attached.png', 'other.png']) writeFileSync(path.join(folder, name), picture);

  await person.button('New task').first().click();
  await person.page.locator('input[type=file]').setInputFiles(path.join(folder, 'attached.png'));
  await expect.poll(readPictureWidths).toEqual([30]);
  expect(await requestStatus(path.join(folder, 'other.png'))).toBe(403);

  // The unsent draft survives a restart with its thumbnail.
  await device.quit();
  await device.startApplication();
  await expect.poll(readPictureWidths).toEqual([30]);
  await person.say('Holiday picture');
  await person.page.getByRole('list', { name: 'Messages' }).locator('img').first().waitFor();

  await device.quit();
  await device.startApplication();
  await person.page.getByText('Holiday picture').first().click();
  await expect.poll(readPictureWidths).toEqual([30]);
  expect(await requestStatus(path.join(folder, 'other.png'))).toBe(403);
});
