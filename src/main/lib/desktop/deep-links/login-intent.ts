const DEFAULT_AUTO_LOGIN_INTENT_TTL_MS = 5 * 60_000;
const DEFAULT_AUTO_LOGIN_THROTTLE_MS = 5000;

/** A link's request to start the sign-in. */
export interface LoginIntent {
  source: string;
  edition: string;
  /** In milliseconds since the epoch. */
  requestedAt: number;
}

export type AutoLoginOutcome = 'already-authenticated' | 'throttled' | 'accepted';

interface Options {
  now?: () => number;
  ttlMs?: number;
  throttleMs?: number;
  /** For how long after the page took an intent a sign-in counts as its result. */
  completionTtlMs: number;
  isAuthenticated: () => boolean;
  notifyRenderers: () => void;
}

export interface LoginIntentStore {
  requestAutoLogin: (request: { source: string; edition?: string }) => AutoLoginOutcome;
  consumePendingAutoLogin: () => LoginIntent | null;
  consumeAutoLoginCompletion: () => boolean;
}

/** Keeps the latest sign-in request until the sign-in page collects it. */
export function createLoginIntentStore({
  now = Date.now,
  ttlMs = DEFAULT_AUTO_LOGIN_INTENT_TTL_MS,
  throttleMs = DEFAULT_AUTO_LOGIN_THROTTLE_MS,
  completionTtlMs,
  isAuthenticated,
  notifyRenderers,
}: Options): LoginIntentStore {
  let pending: LoginIntent | undefined;
  let acceptedAt = -Infinity;
  let takenAt: number | undefined;
  return {
    requestAutoLogin({ source, edition = 'personal' }) {
      if (isAuthenticated()) {
        pending = undefined;
        return 'already-authenticated';
      }
      const requestedAt = now();
      if (requestedAt - acceptedAt < throttleMs) return 'throttled';
      pending = { source, edition, requestedAt };
      acceptedAt = requestedAt;
      notifyRenderers();
      return 'accepted';
    },
    consumePendingAutoLogin() {
      const intent = pending;
      pending = undefined;
      if (!intent || now() - intent.requestedAt > ttlMs) return null;
      takenAt = now();
      return intent;
    },
    consumeAutoLoginCompletion() {
      const since = takenAt;
      takenAt = undefined;
      return since !== undefined && now() - since <= completionTtlMs;
    },
  };
}
