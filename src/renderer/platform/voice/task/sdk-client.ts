import { resolveAsrSdkAssetUrls } from '#platform/audio/assets.ts';
import { loadAudioCodecs } from '#platform/audio/load-codecs.ts';
import {
  createKxaudioOggOpusProfile,
  createLocalOggOpusProfile,
  KXAUDIO_OGG_OPUS_PROFILE,
  LOCAL_OGG_OPUS_PROFILE,
  OGG_OPUS_PROFILE,
} from '#platform/audio/ogg-profiles.ts';
import { createRawOpusProfile, RAW_OPUS_PROFILE } from '#platform/audio/raw-profile.ts';
import { createSdkError, SdkException } from '#shared/voice/sdk-error.ts';
import { AsrTaskSession } from './task-session.ts';
import { AsrTelemetryQueue } from './telemetry-queue.ts';
import type {
  ChannelFactory,
  RecorderFactory,
  SdkClient,
  TaskClock,
  TaskConfig,
  TaskDependencies,
  TaskStartup,
} from './types.ts';

export const maxRecordingMs = 180_000;

export const taskConfig: TaskConfig = {
  timeouts: {
    channelOpenMs: 15_000,
    recorderStartMs: 10_000,
    stopMs: 5000,
    // The connection may just have broken.
    commitRequestMs: 30_000,
    // Recognising the last words and polishing the text.
    completedMs: 120_000,
    taskMs: maxRecordingMs + 170_000,
  },
  maxRecordingMs,
};

/** For recordings that begin before their tasks. */
export const parallelStartup: TaskStartup = {
  preparationTimeoutMs: 10_000,
  sourceBufferBudget: { maxAudioMs: 9000, maxBytes: 1_000_000, maxUnits: 250 },
};

/** Creates a client whose tasks record with the recorders of one factory, one task at a time. */
export function createSdkClient(parts: {
  dependencies: TaskDependencies;
  config: TaskConfig;
  channelFactory: ChannelFactory;
  recorderFactory: RecorderFactory;
}): SdkClient {
  let isBusy = false;
  return {
    start(options) {
      if (isBusy)
        throw new SdkException(createSdkError('SDK_BUSY', 'client', 'Another task is running'));
      isBusy = true;
      const telemetry = new AsrTelemetryQueue(parts.dependencies.clock, options.onTelemetry);
      return new AsrTaskSession({
        ...parts,
        id: crypto.randomUUID(),
        options,
        telemetry,
        onTerminal: () => (isBusy = false),
      });
    },
  };
}

/** Loads what recognition tasks need: the time of the page, and the checks of the encodings. */
export async function loadSdkDependencies(): Promise<TaskDependencies> {
  const { opus } = await loadAudioCodecs(resolveAsrSdkAssetUrls());
  const localProfile = createLocalOggOpusProfile(opus);
  return {
    clock: createPageClock(),
    opusProfiles: {
      [OGG_OPUS_PROFILE]: localProfile,
      [LOCAL_OGG_OPUS_PROFILE]: localProfile,
      [KXAUDIO_OGG_OPUS_PROFILE]: createKxaudioOggOpusProfile(opus),
      [RAW_OPUS_PROFILE]: createRawOpusProfile(opus),
    },
  };
}

function createPageClock(): TaskClock {
  const deferred: (() => void)[] = [];
  // Unlike timers, messages are not held back in hidden windows.
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = () => deferred.shift()?.();
  return {
    nowMs: () => performance.now(),
    schedule(atMs, callback) {
      const timer = setTimeout(callback, Math.max(0, atMs - performance.now()));
      return () => clearTimeout(timer);
    },
    defer(callback) {
      deferred.push(callback);
      port2.postMessage(undefined);
    },
  };
}
