import { type RefObject, useEffect, useRef, useState } from 'react';
import { createPageLogger } from '../logging/page-logger.ts';

/** The event that a guest's element dispatches when the guest's process has died. */
export const GUEST_CRASHED_EVENT = 'render-process-gone';

export const crashWindowMs = 60_000;
/** A guest is remounted this many times within the window. */
export const crashLimit = 3;

const log = createPageLogger('GuestRecovery');

interface RecoveryOptions {
  /** The guest's element, or one around it. */
  webviewRef: RefObject<EventTarget | null>;
  /** Names the host in the log. */
  tag: string;
  src: string;
  enabled: boolean;
}

/**
 * Replaces a crashed guest by a new one. Use `remountKey` as its key. After too many crashes, `beyondRetry` is true
 * until the user calls `retry`.
 */
export function useWebviewCrashRecovery({ webviewRef, tag, src, enabled }: RecoveryOptions) {
  const crashes = useRef<number[]>([]);
  const [remountKey, setRemountKey] = useState(0);
  const [beyondRetry, setBeyondRetry] = useState(false);

  useEffect(() => {
    const guest = webviewRef.current;
    if (!enabled || !guest) return undefined;
    const recover = (): void => {
      const now = Date.now();
      crashes.current = [...crashes.current.filter((at) => now - at < crashWindowMs), now];
      const count = crashes.current.length;
      const details = { tag, src: withoutSecrets(src) };
      if (count > crashLimit) {
        setBeyondRetry(true);
        log.error('Webview guest crash exceeded auto-recovery limit', {
          ...details,
          crashes: count,
        });
        return;
      }
      log.warn('Webview guest crashed, auto remount', { ...details, attempt: count });
      setRemountKey((key) => key + 1);
    };
    guest.addEventListener(GUEST_CRASHED_EVENT, recover);
    return () => guest.removeEventListener(GUEST_CRASHED_EVENT, recover);
  }, [webviewRef, tag, src, enabled, remountKey]);

  const retry = (): void => {
    crashes.current = [];
    setBeyondRetry(false);
    setRemountKey((key) => key + 1);
  };
  return { remountKey, beyondRetry, retry };
}

/** The query and fragment of an address may hold a sign-in token. */
function withoutSecrets(src: string): string | undefined {
  const url = URL.parse(src);
  return url ? url.origin + url.pathname : undefined;
}
