interface Options {
  /** How long an id is remembered. */
  ttlMs: number;
  /** From this many ids on, expired ones are removed with each new one. */
  cleanupThreshold?: number;
  now?: () => number;
}

export interface MessageDedup {
  isProcessed(id: string): boolean;
  markProcessed(id: string): void;
  clear(): void;
}

/** Remembers the ids of messages for a while, because platforms deliver some messages twice. */
export function createMessageDedup(options: Options): MessageDedup {
  const { ttlMs, cleanupThreshold = 100, now = Date.now } = options;
  const markedAt = new Map<string, number>();
  const isExpired = (time: number): boolean => now() - time > ttlMs;
  return {
    isProcessed(id) {
      const time = id === '' ? undefined : markedAt.get(id);
      if (time === undefined) return false;
      if (!isExpired(time)) return true;
      markedAt.delete(id);
      return false;
    },
    markProcessed(id) {
      if (id === '') return;
      markedAt.set(id, now());
      if (markedAt.size < cleanupThreshold) return;
      for (const [known, time] of markedAt) if (isExpired(time)) markedAt.delete(known);
    },
    clear: () => markedAt.clear(),
  };
}
