import { halvoMigrationGate } from '#main/lib/config/gates/catalogue.ts';
import type { WorkspaceMemorySource } from '#main/lib/memory/import/workspace-memory-import.ts';
import { isMarloMemoryImportEnabled } from '#main/lib/remote-config/gates/persisted-rollouts.ts';
import type { MigrationSource } from '#shared/profile/plugin-kinds/migration-source.ts';
import { createHalvoStrategy } from './halvo/halvo-strategy.ts';
import { findMarloMemorySource } from './marlo/marlo-memory-source.ts';
import { createMarloStrategy } from './marlo/marlo-strategy.ts';
import { findHalvoMemory, findHalvoResources } from './resources/halvo-resources.ts';
import { findMarloResources } from './resources/marlo-resources.ts';
import { findSiblingMemory, findSiblingResources } from './resources/sibling-resources.ts';
import type { SourceResources } from './resources/source-resources.ts';
import { createSiblingStrategy } from './sibling/sibling-strategy.ts';
import type { DataImportSource, DataImportStrategy } from './workflow/types.ts';

/** How the data of one product is imported. */
export interface MigrationRuntimeStrategy {
  /** The product's name, as users know it. */
  name: string;
  tasks: {
    isInstalled: () => Promise<boolean>;
    open: (signal: AbortSignal) => Promise<DataImportSource | null>;
  };
  /** False while the service hides the product from users. */
  isVisible: () => boolean;
  findResources: () => Promise<SourceResources>;
  /** Returns null if the memory cannot be imported. */
  findMemory: () => Promise<WorkspaceMemorySource | null>;
}

const always = (): boolean => true;

function readFrom<Source extends MigrationSource>(
  strategy: DataImportStrategy<Source>,
  source: Source,
): MigrationRuntimeStrategy['tasks'] {
  return {
    isInstalled: () => strategy.isInstalled(source),
    open: (signal) => strategy.open(source, signal),
  };
}

export function resolveMigrationRuntimeStrategy(source: MigrationSource): MigrationRuntimeStrategy {
  switch (source.method) {
    case 'devizovev-app-data':
      return {
        name: source.appDataDirectoryName,
        tasks: readFrom(createSiblingStrategy(), source),
        isVisible: always,
        findResources: () => findSiblingResources(source),
        findMemory: () => findSiblingMemory(source),
      };
    case 'halvo-local-data':
      return {
        name: source.brandName,
        tasks: readFrom(createHalvoStrategy(), source),
        isVisible: halvoMigrationGate.get,
        findResources: () => findHalvoResources(source),
        findMemory: () => findHalvoMemory(source),
      };
    case 'marlo-local-data':
      return {
        name: 'Marlo',
        tasks: readFrom(createMarloStrategy(), source),
        isVisible: always,
        findResources: findMarloResources,
        findMemory: async () => (isMarloMemoryImportEnabled() ? findMarloMemorySource() : null),
      };
  }
}
