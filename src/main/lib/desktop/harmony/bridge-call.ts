import type { HarmonyBridge } from '#main/lib/system/platform/arkts-bridge.ts';

export interface BridgeCall<Answer> {
  callBridge: HarmonyBridge;
  name: string;
  /** The arguments before the callback. */
  args?: readonly unknown[];
  timeoutMs: number;
  /** Converts the callback's values. */
  toAnswer: (...values: unknown[]) => Answer;
  onTimeout: () => Answer;
  onFailure: (error: unknown) => Answer;
}

/**
 * Calls a function of the HarmonyOS host and waits for its callback. It settles exactly once and never rejects; a
 * callback after the time-out is ignored.
 */
export function callWithAnswer<Answer>(call: BridgeCall<Answer>): Promise<Answer> {
  const { callBridge, name, args = [], timeoutMs, toAnswer, onTimeout, onFailure } = call;
  return new Promise((resolve) => {
    let isSettled = false;
    const settle = (getAnswer: () => Answer): void => {
      if (isSettled) return;
      isSettled = true;
      clearTimeout(timer);
      resolve(getAnswer());
    };
    const timer = setTimeout(() => settle(onTimeout), timeoutMs);
    timer.unref();
    try {
      callBridge(name, 'void', [
        ...args,
        (...values: unknown[]) => settle(() => toAnswer(...values)),
      ]);
    } catch (error) {
      settle(() => onFailure(error));
    }
  });
}
