import { expect, test } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { HarmonyMicrophonePermission, type NativeBridge } from './harmony-microphone.ts';

type Answer = (value: unknown) => void;

/** Answers the check with whether the permission was given, and each question with `respond`. */
function create(respond: (answer: Answer) => void, isGranted = false, platform = 'openharmony') {
  const called: string[] = [];
  const callNative: NativeBridge = ({ name, args: [, answer] }) => {
    const [, operation = ''] = name.split('.');
    called.push(operation);
    if (operation === 'CheckPermissions') answer(isGranted);
    else respond(answer);
  };
  const deps = { platform, callNative, log, requestTimeoutMs: 5 };
  return { called, microphone: new HarmonyMicrophonePermission(deps) };
}

test.each<[string, (answer: Answer) => void, boolean]>([
  ['granted', (answer) => answer(0), true],
  ['refused', (answer) => answer(1), false],
  ['not answered', () => {}, false],
  [
    'impossible',
    () => {
      throw new Error('no bridge');
    },
    false,
  ],
])('a request for the microphone that is %s', async (_name, respond, granted) => {
  const { microphone } = create(respond);
  expect(await microphone.requestHarmonyMicrophonePermission()).toBe(granted);
});

test('asks before a recording, unless the user has agreed already or the browser asks', async () => {
  const allow = (answer: Answer): void => answer(0);
  const cases = [create(allow), create(allow, true), create(allow, false, 'linux')];
  await Promise.all(cases.map(({ microphone }) => microphone.prepareRecording()));
  expect(cases.map(({ called }) => called)).toEqual([
    ['CheckPermissions', 'RequestPermissionCode'],
    ['CheckPermissions'],
    [],
  ]);
});
