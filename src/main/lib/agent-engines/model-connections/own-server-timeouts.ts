const silenceMs = 30 * 60_000;

/** Lets a model on the user's own computer read for many minutes before it answers. */
export const ownServerTimeouts = {
  dovriRequestTimeoutMs: silenceMs,
  dovriBodyIdleTimeoutMs: silenceMs,
};
