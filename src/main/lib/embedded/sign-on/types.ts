import type { GuestSession } from '#platform/shell/guests/api.ts';

/**
 * The storage partition in which guests show sites to the signed-in identity. While it is in use, requests to the
 * product's own sites carry the identity's credential.
 */
export interface SiteSession {
  /** Pass it to `Guests.create`. */
  readonly partition: string;
  readonly session: GuestSession;
  /** False once another identity is active. Its guests must then close. */
  readonly isCurrent: boolean;
  /** Ends this use. The credential is removed with the last one. Repeated calls do nothing. */
  release(): void;
}
