import { expect, onTestFinished, test } from 'vitest';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { speechServerPath, type SpeechStatus } from '#shared/voice/speech-server.ts';
import { type AsrServiceMessage, encodeAsrAudioFrame } from '#shared/voice/task-messages.ts';
import { eventually } from '#test/eventually.ts';
import { startTestBackend } from '../test-backend.ts';
import { Recognition } from './recognition.ts';
import { transcribe } from './speech-server.ts';
import { speak, type SpeechAnswer, startSpeechServer } from './test-speech.ts';
import { VoiceTask } from './voice-task.ts';

async function recognise(samples: Int16Array, stepSamples = 1600) {
  const { server, heard } = await startSpeechServer();
  const recognition = new Recognition({
    transcribe: (piece, signal) => transcribe({ ...server, fetch }, { samples: piece }, signal),
  });
  for (let at = 0; at < samples.length; at += stepSamples)
    recognition.write(samples.slice(at, at + stepSamples));
  return { text: await recognition.finish(), heard };
}

test('cuts speech at pauses and sends no silence', async () => {
  const { text, heard } = await recognise(speak('    12345678987654    3      21 '), 777);
  expect(text).toBe('1 2 3 4 5 6 7 8 9 8 7 6 5 4 3 2 1');
  expect(heard.map((piece) => piece.text)).toEqual(['12345678987654', '3', '21']);
  const silence = heard.map((piece) => piece.seconds - piece.text.length * 0.37);
  expect(Math.max(...silence)).toBeLessThan(1);
  expect((await recognise(speak('          '))).heard).toEqual([]);
});

test('cuts a speech without pauses between words', async () => {
  const digits = '1234567890'.repeat(20);
  const { text, heard } = await recognise(speak(digits));
  expect(text.replaceAll(' ', '')).toBe(digits);
  expect(heard.length).toBeGreaterThan(2);
  expect(Math.max(...heard.map(({ seconds }) => seconds))).toBeLessThanOrEqual(28);
});

test('waits for an unreachable server until the user stops speaking', async () => {
  const answers: SpeechAnswer[] = [];
  const { server } = await startSpeechServer(() => answers.shift());
  const speakTo = (): Recognition => {
    const recognition = new Recognition({
      transcribe: (samples, signal) => transcribe({ ...server, fetch }, { samples }, signal, [1]),
    });
    recognition.write(speak('12  3'));
    return recognition;
  };
  answers.push(undefined, undefined, 502, 502, undefined, 200, 200);
  const recognition = speakTo();
  await eventually(() => recognition.text).toBe('1 2');
  expect(await recognition.finish()).toBe('1 2 3');
  await expect(speakTo().finish()).rejects.toMatchObject({ code: 'SPEECH_SERVER_UNREACHABLE' });
});

test('ends a task as soon as the server refuses it', async () => {
  const { server } = await startSpeechServer();
  const refusing = { ...server, apiKey: 'pear', fetch };
  const messages: AsrServiceMessage[] = [];
  const task = new VoiceTask({
    recognise: ({ onFailed }) =>
      new Recognition({
        transcribe: (samples, signal) => transcribe(refusing, { samples }, signal),
        onFailed,
      }),
    isBusy: () => false,
    send: (message) => messages.push(message),
    onEnded: (message) => messages.push(message),
  });
  const audio = { codec: 'pcm_s16le', sampleRate: 16_000, channels: 1 };
  task.take({ text: JSON.stringify({ version: 1, type: 'open', payload: { audio } }) });
  await eventually(() => messages.length).toBe(1);
  const transactionId = messages[0]!.transactionId!;
  const samples = speak('12  ');
  for (let at = 0; at < samples.length; at += 1600) {
    const bytes = new Uint8Array(samples.slice(at, at + 1600).buffer);
    const frame = encodeAsrAudioFrame(transactionId, at / 1600, bytes);
    task.take({ frame: Buffer.from(frame).toString('base64') });
  }
  await eventually(() => messages.length).toBe(2);
  expect(messages[1]).toMatchObject({ payload: { code: 'SPEECH_SERVER_REFUSED' } });
});

test('asks an overloaded server again, and says why a server cannot be used', async () => {
  const ask = async (answers: SpeechAnswer[]) => {
    const { server } = await startSpeechServer((count) => answers[count - 1]);
    const samples = speak('12');
    const run = transcribe({ ...server, fetch }, { samples }, AbortSignal.timeout(20_000), [1, 1]);
    return run.catch((error: { code: string }) => error.code);
  };
  expect(await ask([503, undefined, 200])).toBe('1 2');
  expect(await ask(['broken off', 200])).toBe('1 2');
  expect(await ask([undefined, 500, undefined])).toBe('SPEECH_SERVER_UNREACHABLE');
  expect(await ask([400, 200])).toBe('SPEECH_SERVER_FAILED');
});

test('saves only a speech server that works, and never shows its key', async () => {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const { accessToken } = backend.signIn();
  const call = async (method = 'GET', body?: object): Promise<SpeechStatus> => {
    const response = await backend.fetch(new URL(speechServerPath, serviceOrigins.models), {
      method,
      headers: { authorization: `Bearer ${accessToken}` },
      body: JSON.stringify(body),
    });
    return (await response.json()) as SpeechStatus;
  };
  const { server } = await startSpeechServer();
  const { server: unsuitable } = await startSpeechServer(() => 404);
  expect(await call('PUT', { server: { ...server, apiKey: 'pear' } })).toEqual({
    server: null,
    failure: 'refused',
  });
  expect(await call('PUT', { server: unsuitable })).toMatchObject({ failure: 'unsuitable' });
  expect(await call('PUT', { server })).toEqual({ server: { url: server.url } });
  // The stored key is kept for the same server only.
  expect(await call('PUT', { server: { url: server.url, model: 'large' } })).toEqual({
    server: { url: server.url, model: 'large' },
  });
  const { server: other } = await startSpeechServer();
  expect(await call('PUT', { server: { url: other.url } })).toMatchObject({ failure: 'refused' });
  expect(await call('PUT', { server: null })).toEqual({ server: null });
});
