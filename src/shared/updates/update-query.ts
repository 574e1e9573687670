// What the application and the update services say to each other.

export const UpgradeAction = {
  Upgrade: 'upgrade',
  Rollback: 'rollback',
  Reinstall: 'reinstall',
  /** There is nothing to do. */
  Idle: 'idle',
  /** There is an update, but not for this installation yet. */
  Limit: 'limit',
} as const;
export type UpgradeAction = (typeof UpgradeAction)[keyof typeof UpgradeAction];

export const UpgradeResourceType = {
  Full: 'full',
  Delta: 'delta',
  Upgrade: 'upgrade',
  Reinstall: 'reinstall',
} as const;
export type UpgradeResourceType = (typeof UpgradeResourceType)[keyof typeof UpgradeResourceType];

/** A file from which an update can be installed. */
export interface DownloadResource {
  resourceType: UpgradeResourceType;
  url: string;
  sha512: string;
  md5?: string;
  /** In bytes. */
  size: number;
  platform?: string;
  arch?: string;
  packageKind?: string;
  /** The version that a delta applies to; null for other packages. */
  targetVersion: string | null;
}

/** The service's result code when the deployment names no source of releases. */
export const NO_UPDATE_SOURCE = 'no_update_source';

/** Where the premium edition's services answer update checks. */
export const BIZ_UPDATE_PATH = '/v1/desktop/updates/check';
/** Returns the notes of a release, on the origin of the update service. */
export const RELEASE_NOTES_PATH = '/v1/release-notes';

/** What is new in a version. The pages are Markdown. */
export interface ReleaseNotes {
  version: string;
  config: Partial<Record<string, { pages: string[] }>>;
}
