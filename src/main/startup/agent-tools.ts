import {
  askForShellSummary,
  getMediaReadService,
  hasMediaModel,
} from '#main/lib/agent-engines/auxiliary/tool-models.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { buildWebSearchResponseRulesSection } from '#main/lib/chat-sessions/prompt/fixed-sections.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { UserSkillFiles } from '#main/lib/extensions/skill-management/user-skill-files.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { getAgentServices } from '#main/lib/host-tools/agent-services/agent-services.ts';
import { PackageCache } from '#main/lib/host-tools/environment-packages/package-cache.ts';
import { createEnvironmentPackageTool } from '#main/lib/host-tools/environment-packages/package-tool.ts';
import { historyEvidenceOffered } from '#main/lib/host-tools/history/history-evidence.ts';
import { buildHistoryToolDefinitions } from '#main/lib/host-tools/history/history-read-tool.ts';
import { createHostOpenTool } from '#main/lib/host-tools/host-open/host-open-tool.ts';
import { buildMediaReadToolDefinitions } from '#main/lib/host-tools/media-read/media-read-tool.ts';
import { createShowLinkTool } from '#main/lib/host-tools/present-files/show-link-tool.ts';
import {
  type BuiltinTool,
  BuiltinToolRegistry,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { createTrash } from '#main/lib/host-tools/safe-delete/trash.ts';
import { shellOutputSummarySetting } from '#main/lib/host-tools/shell-output/prepare-summary.ts';
import { provideShellServices } from '#main/lib/host-tools/shell-output/shell-options.ts';
import { ShellSummaries } from '#main/lib/host-tools/shell-output/shell-summaries.ts';
import { createSkillManageTool } from '#main/lib/host-tools/skill-manage/skill-manage-tool.ts';
import { buildShellEnvironment } from '#main/lib/host-tools/shell/shell-environment.ts';
import { createSignedSkillTool } from '#main/lib/host-tools/skill-scripts/signed-skill-tool.ts';
import { createVmInfoTool, vmAddresses } from '#main/lib/host-tools/vm/vm-info-tool.ts';
import {
  buildWebSearchToolDefinitions,
  webSearchToolName,
} from '#main/lib/host-tools/web-search/web-search-tool.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { SEARCH_TOOLS } from '#shared/profile/manifest/feature-defaults.ts';

const log = createCategoryLogger('AgentTools');
let skillFiles: UserSkillFiles | undefined;

/** Moves the skills that the user or an agent deletes to the system's trash. */
export function startSkillTrash(): Dispose {
  return getSkillService().extensions.register({
    moveToTrash: (directory, name) => getSkillFiles().moveToTrash(directory, name, () => {}),
  });
}

/** Tells agents how to answer from the web, while they can search it. */
export function startWebSearchRules(): Dispose {
  return getChatSessions().extensions.policies.register(async (policy) => {
    if (!(await canSearchWeb())) return policy;
    const rules = buildWebSearchResponseRulesSection(webSearchToolName);
    return { ...policy, systemPromptAppend: [...policy.systemPromptAppend, rules] };
  });
}

/** Offers the tools that need a model or a service, and summarises long command output, until disposed. */
export function startAgentTools(): Dispose {
  const registry = BuiltinToolRegistry.getInstance();
  const summaries = new ShellSummaries({
    isEnabled: () => getSetting(shellOutputSummarySetting),
    ask: askForShellSummary,
    log,
  });
  const disposals = [
    ...createTools(getSkillFiles()).map((tool) => registry.registerTool(tool)),
    getAgentServices().onChanged(() => registry.announceVisibilityChange()),
    AppProfile.onRuntimeChange(() => registry.announceVisibilityChange()),
    historyEvidenceOffered.on(() => registry.announceVisibilityChange()),
    provideShellServices({
      condenseOutput: (subChatId, output) => summaries.condense(subChatId, output),
    }),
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

/** Returns whether a search server is set up and the organisation permits its use. */
async function canSearchWeb(): Promise<boolean> {
  if (AppProfile.policy.disallowedSearchTools().includes(SEARCH_TOOLS.webSearch)) return false;
  return (await getAgentServices().getOffer()).search !== null;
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
    ...buildMediaReadToolDefinitions({
      isEnabled: hasMediaModel,
      read: (question, call) => getMediaReadService().read(question, call),
    }),
    createEnvironmentPackageTool({
      isEnabled: async () => (await services.getOffer()).hasPackages,
      findPackage: (query, signal) => services.findPackage(query, signal),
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
