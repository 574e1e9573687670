/** The text of a dictation. */
export interface VoiceText {
  text: string;
  /** The text as it was heard. */
  rawText: string;
  /** Set if a part of the speech may be missing. */
  failure?: unknown;
  /** Recognises the missing part, and returns only that. Absent if it is lost. */
  retry?: () => Promise<VoiceText>;
}

/** Speech that is being turned into text. */
export interface VoiceRun {
  /** Resolves to undefined if the run was cancelled. Rejects if there is no text because of a failure. */
  readonly result: Promise<VoiceText | undefined>;
  /** Stops recording. The result follows. */
  finish(): void;
  /** Releases the microphone and drops what was said. */
  cancel(): void;
}

export interface VoiceRunEvents {
  /** The microphone is open. */
  onRecording(): void;
  /** Receives the loudness as root mean square, from 0 to 1. */
  onLevel(level: number): void;
  /** Receives all text that was recognised so far. */
  onText(text: string): void;
  /** The microphone is closed, and the text is on its way. */
  onFinishing(): void;
}

const failureReasons: Record<string, string> = {
  NotAllowedError: 'permission_denied',
  NotFoundError: 'not_found',
};

/** Names the reason why the browser gave no microphone, as observations have it. */
export function reasonOfMediaFailure(error: unknown): string {
  const name = error instanceof DOMException ? error.name : '';
  return failureReasons[name] ?? 'media_failure';
}

/** A reading at most this loud counts as silence. */
const loudestSilence = 0.01;

/** Returns one reading of the level meter, as observations have it. */
export function toMeterReading(volume: number) {
  return { meterSamples: 1, maxVolume: volume, silenceSamples: volume <= loudestSilence ? 1 : 0 };
}
