/** A product whose data can be imported. `method` selects the importer. */
export type MigrationSource =
  | {
      readonly id: string;
      readonly method: 'devizovev-app-data';
      readonly appDataDirectoryName: string;
      /** The agent's data directory in the home directory. */
      readonly sdkDirectoryName: string;
      /** Folders under the user's documents in which older packages kept projects. */
      readonly legacyProjectRootNames: readonly string[];
    }
  | {
      readonly id: string;
      readonly method: 'halvo-local-data';
      readonly dataDirectoryName: string;
      readonly brandName: string;
      readonly standardBrandFallbackName: string | null;
    }
  | { readonly id: string; readonly method: 'marlo-local-data' };

const DEVIZOVEV_MIGRATION_SOURCES: readonly MigrationSource[] = [
  {
    id: 'cn',
    method: 'devizovev-app-data',
    appDataDirectoryName: 'DevizOvev CN',
    sdkDirectoryName: '.dovriworkcn',
    // This edition was renamed, so its older projects may be under the international name.
    legacyProjectRootNames: ['DevizOvev CN', 'DevizOvev'],
  },
  {
    id: 'international',
    method: 'devizovev-app-data',
    appDataDirectoryName: 'DevizOvev',
    sdkDirectoryName: '.devizovev',
    legacyProjectRootNames: ['DevizOvev'],
  },
];

const HALVO_MIGRATION_SOURCE: MigrationSource = {
  id: 'halvo',
  method: 'halvo-local-data',
  dataDirectoryName: '.halvo',
  brandName: 'Halvo',
  standardBrandFallbackName: null,
};

const HALVO_AI_MIGRATION_SOURCE: MigrationSource = {
  id: 'didarAz',
  method: 'halvo-local-data',
  dataDirectoryName: '.halvo-ai',
  brandName: 'Halvo AI',
  standardBrandFallbackName: 'Halvo',
};

const MARLO_MIGRATION_SOURCE: MigrationSource = { id: 'marlo', method: 'marlo-local-data' };

/** The sources in display order. The import page offers only those that a profile lists. */
export const BUILTIN_MIGRATION_SOURCES: readonly MigrationSource[] = [
  ...DEVIZOVEV_MIGRATION_SOURCES,
  HALVO_MIGRATION_SOURCE,
  HALVO_AI_MIGRATION_SOURCE,
  MARLO_MIGRATION_SOURCE,
];
