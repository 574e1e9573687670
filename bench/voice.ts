import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { cpuUsage } from 'node:process';
import { setTimeout as delay } from 'node:timers/promises';
import { OggOpusEncoder } from '#platform/audio/opus-encoders.ts';
import { PcmNormalizer } from '#platform/audio/pcm-normalizer.ts';
import { loadTestCodecs, makeTone } from '#platform/audio/test/codecs.ts';
import type { Person } from '../e2e/person.ts';
import { SpokenSentence } from '../e2e/speech.ts';
import { median, report } from './figures.ts';
import { withPerson } from './person.ts';

// Measures dictation: from the click to the recording, from the end of it to the text, and what encoding costs.

const runs = 7;

/** Returns the CPU time that one second of speech takes, in percent of a core. */
async function measureEncoding(): Promise<number> {
  const seconds = 60;
  const { opus, resample } = await loadTestCodecs();
  const normalizer = new PcmNormalizer(resample, 48_000, 1);
  const encoder = new OggOpusEncoder(opus, 1);
  const sound = makeTone(seconds, 48_000);
  const before = cpuUsage();
  for (let start = 0; start < sound.length; start += 960) {
    const samples = normalizer.push([sound.subarray(start, start + 960)]);
    for (let sent = 0; sent < samples.length;) {
      const part = samples.subarray(sent, sent + encoder.frameCapacitySamples);
      encoder.push(part);
      sent += part.length;
      while (encoder.take());
    }
  }
  return cpuUsage(before).user / 1000 / seconds / 10;
}

/** Clicks the button and returns the time until the expression is true in the page. */
async function timeClick(person: Person, name: string, isDone: string): Promise<number> {
  const time = person.page.evaluate(`new Promise((resolve) => {
    let start;
    const note = () => (start = performance.now());
    addEventListener('click', note, { capture: true, once: true });
    const look = () => {
      if (start !== undefined && ${isDone}) resolve(performance.now() - start);
      else setTimeout(look, 1);
    };
    look();
  })`);
  // The pointer arrives before the person presses, which loads what the dictation needs.
  await person.button(name).hover();
  await delay(300);
  await person.button(name).click();
  return time as Promise<number>;
}

report({
  name: 'dictation: encoding, of one core',
  value: await measureEncoding(),
  unit: '%',
  aim: 3,
});

const speech = new SpokenSentence('please open the report and send it to the office');
const server = createServer((request, response) => {
  request.resume().on('end', () => response.end(JSON.stringify({ text: 'Open the report' })));
});
await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;

await withPerson(
  async (person) => {
    const { page, composer } = person;
    await person.openSettings('Voice input');
    await person.button('Connect').click();
    await page.getByLabel('Address').fill(address);
    await person.button('Test and save').click();
    await person.button('Disconnect').waitFor();
    await person.button('New task').first().click();

    const starts: number[] = [];
    const ends: number[] = [];
    while (starts.length < runs) {
      await composer.fill('');
      const isRecording = `document.body.innerText.includes('Speak now')`;
      starts.push(await timeClick(person, 'Speak instead of typing', isRecording));
      // The user stops in the middle of a word, so that the server has yet to hear the end.
      await delay(2500);
      const hasText = `document.querySelector('textarea[aria-label="Message"]')?.value`;
      ends.push(await timeClick(person, 'Done', hasText));
    }
    // The browser starts its audio process ahead only for a real microphone, so it adds to the first figure here.
    const [first = NaN, ...later] = starts;
    const name = 'dictation: from the click to the recording';
    report({ name: `${name}, first time`, value: first, unit: 'ms' });
    report({ name: `${name}, median`, value: median(later), unit: 'ms', aim: 200 });
    report({
      name: 'dictation: from the end to the text, server’s time excluded',
      value: median(ends),
      unit: 'ms',
      aim: 300,
    });
  },
  { CHROMIUM: speech.createBrowser() },
);
speech.dispose();
process.exit();
