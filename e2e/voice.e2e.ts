import { afterAll, expect, it } from 'vitest';
import { thriftyBrowserOptions } from '#test/thrifty-browser.ts';
import { expectAccessible } from './accessibility.ts';
import { meetPerson } from './meet-person.ts';
import { SpokenSentence } from './speech.ts';

const sentence = 'please open the report and send it to the office';
const speech = new SpokenSentence(sentence);
const person = meetPerson();
person.device.variables.CHROMIUM = speech.createBrowser(thriftyBrowserOptions);
afterAll(() => speech.dispose());

/** On a busy computer the test microphone loses up to 50 ms, which can change a word. */
function countHeardWords(text: string): number {
  const heard = text.split(' ');
  return sentence.split(' ').filter((word) => heard.includes(word)).length;
}

it('explains what is missing without a speech server, and opens no microphone', async () => {
  const { page } = person;
  await page.evaluate(() => {
    const { mediaDevices } = navigator;
    mediaDevices.getUserMedia = () => {
      document.title = 'The microphone was opened';
      return Promise.reject(new Error('No microphone'));
    };
  });
  await person.button('Speak instead of typing').click();
  await person.sees('Set up speech recognition first');
  await expectAccessible(page, 'dictation without a server');
  expect(await page.title()).not.toContain('microphone');
  await person.button('Open settings').click();
  await person.button('Connect').waitFor();
});

/** Presses the microphone button, lets the whole sentence be heard, and waits for its text. */
async function dictate(whileSpeaking?: () => Promise<unknown>): Promise<void> {
  await person.button('Speak instead of typing').click();
  await person.sees('Speak now');
  await expectAccessible(person.page, 'dictation');
  await person.page.waitForTimeout(1500);
  await whileSpeaking?.();
  await person.page.waitForTimeout(3000);
  await person.button('Done').click();
  await person.button('Speak instead of typing').waitFor();
}

it('writes what the user says at the cursor, also if the connection breaks meanwhile', async () => {
  const { page, device } = person;
  await page.reload();
  await person.openSettings('Voice input');
  await person.button('Connect').click();
  await page.getByLabel('Address').fill('not an address');
  await person.button('Test and save').click();
  await person.sees('Enter the address of the server');
  await page.getByLabel('Address').fill(await speech.startServer());
  await person.button('Test and save').click();
  await person.button('Disconnect').waitFor();

  await person.button('New task').first().click();
  await person.composer.fill('Anna, thank you.');
  await page.keyboard.press('Home');
  for (const _ of 'Anna,') await page.keyboard.press('ArrowRight');
  await dictate(() => device.control('cut-connections', {}));
  const text = await person.composer.inputValue();
  expect(text).toMatch(/^Anna, .+ thank you\.$/);
  expect(countHeardWords(text)).toBeGreaterThanOrEqual(8);
  expect(speech.transcriptions.at(-1)).toMatchObject({ language: 'en' });
});

it('tells the server the next time which word the user has corrected', async () => {
  const { page } = person;
  await person.composer.fill('');
  await dictate();
  const text = await person.composer.inputValue();
  await person.composer.press('End');
  for (const _ of text.split(' ').at(-1)!) await page.keyboard.press('Backspace');
  await page.keyboard.type('Offizz');
  await page.keyboard.press('Enter');
  await person.sees(/Offizz$/);
  await expect
    .poll(() => person.device.rpc.voice.listHotwords.query())
    .toMatchObject([{ text: 'Offizz' }]);
  await dictate();
  expect(speech.transcriptions.at(-1)!.prompt).toContain('Offizz');
});

it('writes later what the server has missed', async () => {
  await person.composer.fill('');
  speech.isOutOfOrder = true;
  await person.button('Speak instead of typing').click();
  await person.sees('Speak now');
  await person.page.waitForTimeout(3000);
  await person.button('Done').click();
  await person.sees('could not write down everything');
  speech.isOutOfOrder = false;
  // There is nothing to send yet.
  await person.composer.press('Enter');
  await person.composer.fill('Anna:');
  await person.composer.press('Enter');
  await person.sees('Send without what you said?');
  await person.button('Cancel').click();
  await person.button('Try again').click();
  await expect
    .poll(async () => countHeardWords(await person.composer.inputValue()))
    .toBeGreaterThanOrEqual(4);
  expect(await person.composer.inputValue()).toMatch(/^Anna: \w/);
  await person.button('Try again').waitFor({ state: 'hidden' });
});

it('releases the microphone when the page reloads, and can record again', async () => {
  await person.button('Speak instead of typing').click();
  await person.sees('Speak now');
  await person.page.reload();
  await person.composer.fill('');
  await dictate();
  expect(countHeardWords(await person.composer.inputValue())).toBeGreaterThanOrEqual(8);
});

it('keeps what was said until the user went elsewhere', async () => {
  await person.button('New task').first().click();
  await person.composer.fill('Anna:');
  await person.button('Speak instead of typing').click();
  await person.sees('Speak now');
  await person.page.waitForTimeout(4500);
  await person.openFromAccountMenu('Settings');
  await person.button('New task').first().click();
  await expect
    .poll(async () => countHeardWords(await person.composer.inputValue()))
    .toBeGreaterThanOrEqual(4);
  expect(await person.composer.inputValue()).toMatch(/^Anna: \w/);
});
