import type { StartupTask } from '#main/lib/system/lifecycle/startup-tasks.ts';

export const startupTasks: StartupTask[] = [
  {
    name: 'voiceInput',
    phase: 'post-window',
    wokenBy: 'call: the microphone button, or an agent that reads the settings',
    start: async () => (await import('./start.ts')).startVoiceInput(),
  },
  {
    name: 'nativeVoiceCapture',
    phase: 'post-window',
    wokenBy: 'call: a page that records with the native audio host',
    skipReason: () =>
      process.platform === 'darwin' ? undefined : 'There is no native audio host for this system',
    start: async () => (await import('./native/start-native-capture.ts')).startNativeCapture(),
  },
  {
    name: 'voiceHardwareTriggers',
    phase: 'idle',
    wokenBy: 'event: the pressed button of a microphone',
    skipReason: () =>
      process.platform === 'linux' ? 'No microphone button is known on this system' : undefined,
    start: async () => (await import('./native/hardware-triggers.ts')).startHardwareTriggers(),
  },
];
