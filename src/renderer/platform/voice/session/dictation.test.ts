import { expect, it } from 'vitest';
import { CodedError } from '#shared/errors.ts';
import type { DictationProgress } from '#shared/voice/window-events.ts';
import { eventually } from '#test/eventually.ts';
import { connectTestProcedures, type TestProcedures } from '#renderer/test/main-process.ts';
import type { PageSession } from '../../identity/page-session.ts';
import { createRpcApi } from '../../rpc/rpc-api.ts';
import { CaptureFault } from '../capture/capture-fault.ts';
import type { PcmCaptureOptions } from '../capture/types.ts';
import { Dictation } from './dictation.ts';

const sessionId = '0b3c2f2e-8f3d-4d38-9a43-0f5a5d9d3a11';
const whole = {
  status: 'completed',
  isComplete: true,
  text: 'One two.',
  rawText: 'one two',
} as const;

/** Begins a dictation with a microphone that the test speaks into. */
async function dictate(procedures: TestProcedures = {}, refusal?: Error | 'no answer') {
  const sent: Uint8Array[] = [];
  const steps: string[] = [];
  const { raw } = connectTestProcedures({
    'voice.start': () => ({ audioDeviceId: null }),
    'voice.sendAudio'({ samples }) {
      sent.push(samples);
      return true;
    },
    'voice.finish': () => whole,
    'voice.cancel': () => void steps.push('cancelled'),
    ...procedures,
  });
  const listeners: Record<string, (event: never) => void> = {};
  const session = {
    rpc: createRpcApi(raw, ''),
    onDesktopEvent(name: string, listener: (event: never) => void) {
      listeners[name] = listener;
      return () => {};
    },
  } as unknown as PageSession;
  let microphone: PcmCaptureOptions | undefined;
  const dictation = new Dictation({
    session,
    options: { sessionId, source: 'composer' },
    observer: { observe: () => {} },
    events: {
      onRecording: () => steps.push('recording'),
      onFinishing: () => steps.push('finishing'),
      onLevel: () => {},
      onText: () => {},
    },
    async startCapture(options) {
      if (refusal instanceof Error) throw refusal;
      if (refusal) {
        steps.push('asked');
        await new Promise(() => {});
      }
      microphone = options;
      const stop = async () => void steps.push('stopped');
      return { stream: {} as MediaStream, stop, cancel: () => steps.push('released') };
    },
  });
  dictation.result.catch(() => {});
  await eventually(() => refusal ?? steps.includes('recording')).toBeTruthy();
  const say = (count: number, from = 0): void => {
    for (let block = from; block < from + count; block += 1) {
      microphone!.onSamples(new Int16Array(320).fill(block));
    }
  };
  const hear = (text: string): void =>
    listeners.onDictationProgress!({ sessionId, text } as DictationProgress as never);
  const fail = (error: CaptureFault): void => microphone!.onFailure(error);
  return { dictation, sent, steps, say, hear, listeners, fail };
}

it('sends every sample once and in order, before it asks for the text', async () => {
  const { dictation, sent, say, steps } = await dictate();
  say(12);
  await eventually(() => sent.length).toBeGreaterThan(0);
  say(3, 12);
  dictation.finish();
  expect(await dictation.result).toMatchObject({ text: 'One two.', rawText: 'one two' });
  const samples = new Int16Array(Buffer.concat(sent).buffer);
  expect(samples.filter((_, index) => index % 320 === 0)).toEqual(
    Int16Array.from({ length: 15 }, (_, block) => block),
  );
  expect(steps).toEqual(['recording', 'stopped', 'released', 'finishing']);
});

const disconnected = new CaptureFault('MICROPHONE_DISCONNECTED');

it('keeps what was said until the microphone was unplugged', async () => {
  const { dictation, fail } = await dictate();
  fail(disconnected);
  expect(await dictation.result).toMatchObject({ text: 'One two.', failure: disconnected });
});

it.each([
  ['the server ends the dictation', 'SPEECH_SERVER_UNREACHABLE' as const],
  ['the server heard only a part', undefined],
])('keeps what was recognised when %s, and can recognise the rest', async (_case, errorCode) => {
  const part = { ...whole, isComplete: false, errorCode, text: 'One' } as const;
  const rest = { ...whole, text: 'two.' };
  const { dictation, listeners } = await dictate({
    'voice.finish': () => part,
    'voice.retry': () => rest,
  });
  if (errorCode) listeners.onDictationFailed!({ sessionId } as never);
  else dictation.finish();
  const failure = { code: errorCode ?? 'SPEECH_SERVER_FAILED' };
  const spoken = await dictation.result;
  expect(spoken).toMatchObject({ text: 'One', failure });
  expect(await spoken?.retry?.()).toEqual({ text: 'two.', rawText: 'one two' });
});

it('keeps what was recognised when the main process no longer answers', async () => {
  const lost = () => Promise.reject(new CodedError('RPC_CHANNEL_CLOSED'));
  const { dictation, hear } = await dictate({ 'voice.finish': lost });
  hear('One');
  dictation.finish();
  expect(await dictation.result).toMatchObject({ text: 'One' });
});

it('keeps the speech while the user has to sign in again', async () => {
  let isPaused = true;
  const { dictation, say, sent } = await dictate({
    'voice.sendAudio'({ samples }) {
      if (isPaused) throw new CodedError('IDENTITY_AUTHORIZATION_PAUSED');
      sent.push(samples);
      return true;
    },
  });
  say(5);
  const spoken = await dictation.result;
  expect(spoken).toMatchObject({ text: '' });
  isPaused = false;
  expect(await spoken!.retry!()).toMatchObject({ text: 'One two.' });
  expect(Buffer.concat(sent)).toHaveLength(5 * 640);
});

it('releases the microphone and drops the text when the user cancels', async () => {
  const { dictation, steps } = await dictate();
  dictation.cancel();
  expect(await dictation.result).toBeUndefined();
  expect(steps).toContain('released');
  await eventually(() => steps).toContain('cancelled');
});

it('ends at once when the user cancels while the system still asks for the microphone', async () => {
  const { dictation, steps } = await dictate({}, 'no answer');
  await eventually(() => steps).toEqual(['asked']);
  dictation.cancel();
  expect(await dictation.result).toBeUndefined();
  await eventually(() => steps).toEqual(['asked', 'cancelled']);
});

it('ends the session in the main process if there is no microphone', async () => {
  const refusal = new DOMException('', 'NotAllowedError');
  const { dictation, steps } = await dictate({}, refusal);
  await expect(dictation.result).rejects.toBe(refusal);
  await eventually(() => steps).toEqual(['cancelled']);
});
