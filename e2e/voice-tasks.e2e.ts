import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { thriftyBrowserOptions } from '#test/thrifty-browser.ts';
import { meetPerson } from './meet-person.ts';
import { SpokenSentence } from './speech.ts';

const sentence = 'please open the report and send it to the office';
const speech = new SpokenSentence(sentence);
const person = meetPerson();
// In this deployment, pages encode speech by themselves and send it over the device gateway.
const settings = path.join(person.device.home, '.zevudazevud');
mkdirSync(settings);
writeFileSync(path.join(settings, '.env'), 'DOVRI_ENV=staging');
person.device.variables.CHROMIUM = speech.createBrowser(thriftyBrowserOptions);
afterAll(() => speech.dispose());

it('writes what the user says although the connection breaks in between', async () => {
  const { page, device } = person;
  await device.rpc.voice.setServer.mutate({ url: await speech.startServer() });
  await person.composer.fill('Anna:');
  await page.keyboard.press('End');
  // Shortly after the start, the main process would still encode.
  const isReady = () => page.evaluate('desktopApi.asrSdkDev.enabled().catch(() => false)');
  await expect.poll(isReady).toBe(true);
  const encoder = page.waitForRequest((request) => request.url().endsWith('/opus-ogg.wasm'));
  await person.button('Speak instead of typing').click();
  await person.sees('Speak now');
  await page.waitForTimeout(2500);
  await device.control('cut-connections', {});
  await page.waitForTimeout(2000);
  await person.button('Done').click();
  await person.button('Speak instead of typing').waitFor();
  const heard = (await person.composer.inputValue()).split(' ');
  expect(heard[0]).toBe('Anna:');
  // On a busy computer the test microphone loses up to 50 ms, which can change a word.
  expect(sentence.split(' ').filter((word) => heard.includes(word)).length).toBeGreaterThan(7);
  await encoder;
});
