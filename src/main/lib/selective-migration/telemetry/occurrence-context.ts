import { getApplicationVersion, getRuntimeReleaseVersion } from '#main/lib/config/release.ts';

type VersionReader = () => Record<string, string>;

let readVersions: VersionReader | undefined;

export function configureMigrationOccurrenceContext(reader: VersionReader): void {
  readVersions = reader;
}

/** Makes facts carry the versions of the running application. */
export function installMigrationOccurrenceContext(): void {
  configureMigrationOccurrenceContext(() => ({
    client_version: getRuntimeReleaseVersion(),
    app_version: getApplicationVersion(),
    ide_version: getApplicationVersion(),
    version_context: 'occurrence',
  }));
}

/** Returns the platform and version at the time of an event, because a later release may deliver its fact. */
export function migrationOccurrenceContext(): Record<string, string> {
  const { platform, arch } = process;
  const context = {
    platform,
    arch,
    os_arch: `${arch}_${platform}`,
    client_version: 'unknown',
    version_context: 'unknown',
  };
  try {
    return { ...context, ...readVersions?.() };
  } catch {
    return context;
  }
}
