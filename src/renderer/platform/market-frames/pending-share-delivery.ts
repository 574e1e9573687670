interface Timers {
  setTimeout: (run: () => void, delayMs: number) => unknown;
  clearTimeout: (timer: unknown) => void;
}

interface Deps {
  timers: Timers;
  /** Hands the share to the page. Returns whether the page took it. */
  deliver: (shareId: string, attempt: { index: number; total: number }) => boolean;
  /** Marks the share as used. */
  consumePendingShareId: (shareId: string) => void;
}

interface DeliveryOptions {
  /** Nothing is pending without it. */
  shareId?: string;
  /** One attempt is made after each delay. */
  retryDelaysMs?: readonly number[];
  consumePendingAfterFirstDelivery?: boolean;
}

/** A page needs a while to start and gives no sign when it is ready. */
const defaultDelaysMs: readonly number[] = [0, 500, 1500, 3000];

/** Hands a shared skill to a framed page that may still be starting, and counts it as used at most once. */
export function createPendingShareDelivery({ timers, deliver, consumePendingShareId }: Deps) {
  let armed: unknown[] = [];
  let currentShareId: string | undefined;
  let isConsumed = false;

  const cancel = (): void => {
    for (const timer of armed) timers.clearTimeout(timer);
    armed = [];
  };
  const consume = (): void => {
    if (isConsumed || currentShareId === undefined) return;
    isConsumed = true;
    consumePendingShareId(currentShareId);
  };
  return {
    start: ({
      shareId,
      retryDelaysMs = defaultDelaysMs,
      consumePendingAfterFirstDelivery = false,
    }: DeliveryOptions): void => {
      cancel();
      currentShareId = shareId?.trim() || undefined;
      isConsumed = false;
      if (currentShareId === undefined) return;
      const id = currentShareId;
      armed = retryDelaysMs.map((delay, index) =>
        timers.setTimeout(() => {
          const isTaken = deliver(id, { index, total: retryDelaysMs.length });
          if (isTaken && consumePendingAfterFirstDelivery) consume();
        }, delay),
      );
    },
    cancel,
    /** Ends the delivery because the share is no longer needed. */
    finish: (): void => {
      cancel();
      consume();
    },
  };
}
