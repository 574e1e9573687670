import { type RefObject, useEffect, useEffectEvent } from 'react';
import type { Dispose } from '#shared/async/disposable.ts';
import { MCP_APP_READY_MESSAGE } from '#shared/embedded-apps/mcp-app-frames.ts';
import { isRecord } from '#shared/json.ts';

/** A document that sends no signal counts as ready this long after it has loaded. */
const fallbackMs = 1500;

/** Calls `onReady` once for each document of the frame: when it says that it is ready, or shortly after it loaded. */
export function followReadySignal(frame: HTMLIFrameElement, onReady: () => void): Dispose {
  let isArmed = true;
  let hasLoaded = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const fire = (): void => {
    clearTimeout(timer);
    if (!isArmed) return;
    isArmed = false;
    onReady();
  };
  const receive = ({ source, data }: MessageEvent<unknown>): void => {
    const isSignal = isRecord(data) && data.type === MCP_APP_READY_MESSAGE;
    if (isSignal && source === frame.contentWindow) fire();
  };
  const load = (): void => {
    // Every later load is a new document.
    if (hasLoaded) isArmed = true;
    hasLoaded = true;
    clearTimeout(timer);
    if (isArmed) timer = setTimeout(fire, fallbackMs);
  };
  window.addEventListener('message', receive);
  frame.addEventListener('load', load);
  return () => {
    isArmed = false;
    clearTimeout(timer);
    window.removeEventListener('message', receive);
    frame.removeEventListener('load', load);
  };
}

/** Follows the ready signal of the frame while the component is mounted. Another `resetKey` begins anew. */
export function useMcpAppReadySignal(
  frameRef: RefObject<HTMLIFrameElement | null>,
  onReady: () => void,
  enabled = true,
  resetKey?: unknown,
): void {
  const callReady = useEffectEvent(onReady);
  useEffect(() => {
    const frame = frameRef.current;
    if (!enabled || !frame) return undefined;
    return followReadySignal(frame, () => callReady());
  }, [frameRef, enabled, resetKey]);
}
