import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { UserSkillFiles } from '#main/lib/extensions/skill-management/user-skill-files.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { toolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { canSearchWeb, getAgentServices } from './agent-services/agent-services.ts';
import { PackageCache } from './environment-packages/package-cache.ts';
import { createPackageSource } from './environment-packages/package-source.ts';
import { createEnvironmentPackageTool } from './environment-packages/package-tool.ts';
import { historyEvidenceOffered } from './history/history-evidence.ts';
import { buildHistoryToolDefinitions } from './history/history-read-tool.ts';
import { createHostOpenTool } from './host-open/host-open-tool.ts';
import { createShowLinkTool } from './present-files/show-link-tool.ts';
import { type BuiltinTool, BuiltinToolRegistry } from './registry/builtin-tool-registry.ts';
import { createTrash } from './safe-delete/trash.ts';
import { buildShellEnvironment } from './shell/shell-environment.ts';
import {
  createSkillConfirmation,
  createSkillManageTool,
  skillManageToolName,
} from './skill-manage/skill-manage-tool.ts';
import { createSignedSkillTool } from './skill-scripts/signed-skill-tool.ts';
import { createVmInfoTool, vmAddresses } from './vm/vm-info-tool.ts';
import { buildWebSearchToolDefinitions } from './web-search/web-search-tool.ts';
import { registerWidgetTools, unregisterWidgetTools } from './widgets/widget-tools.ts';

const log = createCategoryLogger('AgentTools');
let skillFiles: UserSkillFiles | undefined;

/** Moves the skills that the user or an agent deletes to the system's trash. */
export function startSkillTrash(): Dispose {
  return getSkillService().extensions.register({
    moveToTrash: (directory, name) => getSkillFiles().moveToTrash(directory, name, () => {}),
  });
}

/** Offers the tools of this area until disposed, each while the service that it needs is there. */
export function startAgentTools(): Dispose {
  const registry = BuiltinToolRegistry.getInstance();
  const skillConfirmation = builtinToolPrefix + skillManageToolName;
  toolConfirmationRegistry.register(
    skillConfirmation,
    createSkillConfirmation({ files: getSkillFiles() }),
    { allowsParallelCalls: true },
  );
  const disposals = [
    () => toolConfirmationRegistry.unregister(skillConfirmation),
    ...createTools(getSkillFiles()).map((tool) => registry.registerTool(tool)),
    getAgentServices().onChanged(() => registry.announceVisibilityChange()),
    AppProfile.onRuntimeChange(() => registry.announceVisibilityChange()),
    historyEvidenceOffered.on(() => registry.announceVisibilityChange()),
  ];
  return () => disposeAll(disposals);
}

function getSkillFiles(): UserSkillFiles {
  return (skillFiles ??= new UserSkillFiles({
    skills: getSkillService(),
    moveToSystemTrash: createTrash(),
    now: Date.now,
    log,
  }));
}

function createTools(files: UserSkillFiles): BuiltinTool[] {
  const services = getAgentServices();
  const skills = getSkillService();
  return [
    createSkillManageTool({ files, skills, log }),
    createSignedSkillTool({
      isEnabled: async () => (await services.getOffer()).hasSignedScripts,
      getSkillsRoot: () => skills.getUserSkillsDir(),
      host: { platform: process.platform, env: buildShellEnvironment(), runProgram },
      sign: ({ fingerprint }, signal) => services.signScript(fingerprint, signal),
    }),
    createShowLinkTool(),
    createHostOpenTool({
      openFile: (file) => getFileService().openFile(file),
      openUrl: (url) => getShell().app.openExternal(url),
    }),
    ...buildWebSearchToolDefinitions({
      isEnabled: canSearchWeb,
      search: (request, context) => services.search(request, context),
    }),
    createEnvironmentPackageTool({
      ...createPackageSource({
        services,
        getMirrorUrl: () => AppProfile.bizSource('environmentPackages', 'mirrorBaseUrl'),
        fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
      }),
      cache: new PackageCache({
        getDirectory: () => getDevizovevPath('environment-packages'),
        fetch: (input, init) => getNetworkRuntime().getFetch()(input, init),
        now: Date.now,
        log,
      }),
      machine: process,
    }),
    ...buildHistoryToolDefinitions(),
    createVmInfoTool(vmAddresses, log),
  ];
}

/** Offers the widget tools until disposed. */
export function initWidgetTools(): Dispose {
  registerWidgetTools();
  return unregisterWidgetTools;
}
