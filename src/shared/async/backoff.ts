export interface Backoff {
  firstMs: number;
  maxMs?: number;
  /** The range of a random factor, which keeps many clients from returning at the same moment. */
  spread?: readonly [least: number, most: number];
  random?: () => number;
}

/** Returns how long to wait after the given number of earlier retries. The delay doubles with each of them. */
export function backoffDelay(
  retries: number,
  { firstMs, maxMs = Infinity, spread: [least, most] = [1, 1], random = Math.random }: Backoff,
): number {
  return Math.min(firstMs * 2 ** retries, maxMs) * (least + (most - least) * random());
}
