import type { ErrorCode } from '../errors.ts';
import type { LocalIdentityScope } from '../identity.ts';

/** Sent to the page that dictates. */
export interface DictationProgress {
  sessionId: string;
  status: 'connecting' | 'listening' | 'reconnecting' | 'finalizing' | 'closed' | 'error';
  /** Everything that was recognised so far. */
  text: string;
}

/** Sent to all pages, because the one that dictates may just have been reloaded. */
export interface DictationFailure {
  sessionId: string;
  status: 'error';
  error: string;
  errorCode?: ErrorCode;
}

export interface VoiceToggle {
  /** Names what has triggered it. */
  source: string;
  identityScope?: LocalIdentityScope;
}

export interface VoiceWindowEvents {
  'asr:error': DictationFailure;
  'asr:progress': DictationProgress;
  /** Asks a window to start or to stop recording. */
  'voiceInput:toggleRecording': VoiceToggle;
}

export interface VoiceWindowMessages {
  /** Pages report when they begin and end to record. */
  'voiceInput:recording-state': [isRecording: boolean, scope: LocalIdentityScope];
}

/** Maps the listener methods of `desktopApi` to their channels. */
export const voiceWindowEventMembers = {
  onDictationFailed: 'asr:error',
  onDictationProgress: 'asr:progress',
  onToggleVoiceRecording: 'voiceInput:toggleRecording',
} as const satisfies Record<string, keyof VoiceWindowEvents>;
