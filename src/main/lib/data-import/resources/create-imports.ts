import { DataImportRecordRepository } from '#main/lib/data/imports/import-records.ts';
import { getPluginMarket } from '#main/lib/extensions/plugin-market/plugin-market.ts';
import { getPluginService } from '#main/lib/extensions/plugins/plugin-service.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import { getSkillMarket } from '#main/lib/extensions/skill-market/skill-market.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import {
  WorkspaceMemoryImport,
  type WorkspaceMemorySource,
} from '#main/lib/memory/import/workspace-memory-import.ts';
import { ResourceImport } from './resource-import.ts';

/** Creates the import of skills, plugins and connectors into the current identity. */
export function createResourceImport(): ResourceImport {
  return new ResourceImport({
    uploads: getSkillMarket().uploads,
    selections: getPluginMarket().selections,
    connectors: getMcpRuntime().service.imports,
    async listSkills() {
      const skills = getSkillService();
      // Names of shipped skills are taken, also while those are switched off.
      return (await Promise.all([skills.list(), skills.listBuiltin()])).flat();
    },
    listPlugins: () => getPluginService().listInstalled(),
    switchOffSkill: (folderName) => getSkillService().setSkillDisabled(folderName, true),
  });
}

/** Creates the import of memory into the current identity. */
export function createMemoryImport(
  findSource: () => Promise<WorkspaceMemorySource | null>,
): WorkspaceMemoryImport {
  return new WorkspaceMemoryImport({
    findSource,
    records: new DataImportRecordRepository(),
    log: createCategoryLogger('DataImport'),
  });
}
