import type { LocalIdentityScope } from '../identity.ts';
import type { DictationOptions } from './dictation.ts';

/** Why a page's request about a recognition task fails. */
export type AsrDevErrorCode =
  | 'ASR_DEV_BINDING_PENDING'
  | 'ASR_DEV_BUSY'
  | 'ASR_DEV_FORBIDDEN'
  | 'ASR_DEV_INVALID_REQUEST'
  | 'ASR_DEV_STALE'
  /** There is no connection to the recognition service. */
  | 'ASR_DEV_UNAVAILABLE'
  | 'SYNC_INVALID_RESPONSE'
  | 'VOICE_SYNC_GATEWAY_TERMINATED';

/** Where the text will be inserted. It helps to polish the text. */
export interface TaskTarget extends Pick<DictationOptions, 'source' | 'subChatId' | 'textBefore'> {
  /** The identity that the page shows. Nobody else may get the speech or the text. */
  identityScope: LocalIdentityScope;
}

/** What the recognition service answers, in the form of an HTTP response. */
export interface SyncResponse {
  status: number;
  payload: Uint8Array;
  headers: Record<string, string>;
}

/** Sent to the page that has opened the task. */
export type AsrDevEvent =
  /** A message of the service. The next one follows once the page has confirmed this one. */
  | { token: string; type: 'message'; receipt: number; text: string }
  /** Nothing follows. */
  | { token: string; type: 'closed' };

export const ASR_SDK_DEV_IPC = {
  enabled: 'asr-sdk-dev:enabled',
  nativeCaptureEnabled: 'asr-sdk-dev:native-capture-enabled',
  open: 'asr-sdk-dev:open',
  send: 'asr-sdk-dev:send',
  confirm: 'asr-sdk-dev:confirm',
  close: 'asr-sdk-dev:close',
  sync: 'asr-sdk-dev:sync',
  event: 'asr-sdk-dev:event',
} as const;

export interface AsrSdkDevRequests {
  /** Whether recognition tasks of the page can reach the service. */
  'asr-sdk-dev:enabled': () => boolean;
  'asr-sdk-dev:native-capture-enabled': () => boolean;
  /** Opens a task and returns its token. The id also names the text that the task leaves behind. */
  'asr-sdk-dev:open': (openId: string, target: TaskTarget) => string;
  /** Resolves once the service has the message: a text, or the bytes of an audio frame. */
  'asr-sdk-dev:send': (token: string, message: string | Uint8Array) => void;
  'asr-sdk-dev:confirm': (token: string, receipt: number) => void;
  'asr-sdk-dev:close': (token: string) => void;
  /** "drain" returns the texts that no page has accepted. "accepted" says whether a page has taken one. */
  'asr-sdk-dev:sync': (
    method: string,
    body: unknown,
    identityScope: LocalIdentityScope,
  ) => SyncResponse;
}

export interface AsrSdkDevEvents {
  'asr-sdk-dev:event': AsrDevEvent;
}
