import type { AppTrustLevel } from '#shared/apps/permissions.ts';

/** Whether a package comes from whom it says. */
export interface OriginVerification {
  readonly origin: 'official' | 'unofficial';
  /** Why the origin is not official. */
  readonly reason?: 'unsigned' | 'unknown-key' | 'revoked-key';
  readonly kid?: string;
  /** The signing-key directory. */
  readonly sourceUrl?: string;
  /** "internal" marks what ships with the product. The revocation of a key does not concern it. */
  readonly authority?: string;
}

/** Where an installation comes from, and what it replaces. */
export interface InstallOrigin {
  readonly scope: string;
  readonly archiveSha256: string;
  readonly verification: OriginVerification;
  readonly previousInstallationId?: string;
  readonly previousOperationId?: string;
  readonly replacesOfficial: boolean;
}

/** The market gives ids of this form only to the maker of the product. */
const firstPartyId = /^com\.nuvikwork\./;

/** Returns what an application may ask for. Its own manifest has no say in this. */
export function resolveTrustLevel(
  appId: unknown,
  verification?: OriginVerification,
): AppTrustLevel {
  if (verification?.origin !== 'official') return 'public';
  if (verification.authority === 'internal') return 'private';
  return typeof appId === 'string' && firstPartyId.test(appId) ? 'first-party' : 'public';
}
