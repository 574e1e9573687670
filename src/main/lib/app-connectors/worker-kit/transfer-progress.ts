const intervalMs = 30_000;

/** Tells the host that a large request goes on, of which nothing is heard until all of it has arrived. */
export async function reportWhileWaiting<Value>(
  reportProgress: (bytes: number) => void,
  work: () => Promise<Value>,
): Promise<Value> {
  const timer = setInterval(() => reportProgress(0), intervalMs);
  try {
    return await work();
  } finally {
    clearInterval(timer);
  }
}
