import { getVmMountPath } from '#main/lib/host-tools/vm/vm-paths.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { buildFileDeletionInstruction, type FileDeletionRequest } from './file-deletion.ts';
import {
  buildEvidenceAndCompletionSection,
  buildGeneralHostRulesSection,
  buildResponseLanguageSection,
  buildVzxShellApprovalPrompt,
  buildWebSearchResponseRulesSection,
  knowledgeBoundary,
  onlineArtifactDelivery,
  packageApproval,
} from './fixed-sections.ts';
import { devizOvevAwarenessTemplate, devizOvevTemplate, renderTemplate } from './templates.ts';

interface SystemPromptRequest extends FileDeletionRequest {
  /** The assistant's name in the interface language. */
  productName: string;
  /** The locale of the interface. */
  language: string;
  /** The web search tool of the profile's runtime services. */
  searchToolName: string;
  homeDirectory: string;
  /** The user's name, for letters and the like. */
  userName?: string;
  /** A registered agent's own template. It replaces the product's template and the host's fixed rules. */
  systemPromptTemplateOverride?: string;
  systemPromptAppend?: string;
  /** True if the session has long-term memory. */
  isAwarenessMode?: boolean;
}

const directoryAccessRules: Partial<Record<NodeJS.Platform, string>> = {
  darwin:
    'If macOS denies access to Desktop, Documents or Downloads, do not work around it. Ask the user to allow the folder in System Settings, Privacy & Security, Files & Folders, where this application may be called "Terminal" or "node".',
  win32:
    'Desktop and Documents may be redirected to another drive or a synchronised folder. Look up their real paths instead of assuming that they are in the home directory.',
};

/** A model knows Linux best, so it needs to hear what its commands meet elsewhere. */
const systemDescriptions: Partial<Record<NodeJS.Platform, string>> = {
  darwin:
    'macOS. Commands run in bash 3.2 with BSD tools, so there are no associative arrays, `mapfile` or `${x^^}`, and `sed -i` needs a suffix.',
  win32:
    'Windows. Commands run in Git Bash, which writes C:\\Users as /c/Users; for PowerShell, call `powershell.exe`. Without Git for Windows, only the scripts of skills run.',
};

/** Returns the fields of a system prompt request that a turn's policy decides. */
export function toSystemPromptPolicy(
  policy: TurnPolicy,
): Pick<
  SystemPromptRequest,
  | 'systemPromptTemplateOverride'
  | 'systemPromptAppend'
  | 'isAwarenessMode'
  | 'isVzxMode'
  | 'isVmMode'
> {
  return {
    systemPromptTemplateOverride: policy.systemPromptTemplateOverride,
    systemPromptAppend: joinSections(policy.systemPromptAppend),
    isAwarenessMode: policy.hasMemory,
    isVzxMode: policy.executionEnvironment === 'sandbox',
    isVmMode: policy.executionEnvironment === 'vm',
  };
}

/** Assembles the system prompt for one session of the main agent. */
export function buildMainSessionSystemPrompt(request: SystemPromptRequest): string {
  const { systemPromptTemplateOverride: override, systemPromptAppend } = request;
  const context = buildTemplateContext(request);
  const commandApproval = buildVzxShellApprovalPrompt(request);
  if (override?.trim()) {
    return joinSections([renderTemplate(override, context), commandApproval, systemPromptAppend]);
  }
  const template = request.isAwarenessMode ? devizOvevAwarenessTemplate : devizOvevTemplate;
  return joinSections([
    buildGeneralHostRulesSection(),
    buildResponseLanguageSection(request.language),
    knowledgeBoundary,
    buildWebSearchResponseRulesSection(request.searchToolName),
    applyPlatformDirectoryAccessProtocol(renderTemplate(template, context), request),
    buildRuntimeEnvironmentSection(request),
    commandApproval,
    onlineArtifactDelivery,
    systemPromptAppend,
    packageApproval,
  ]);
}

function buildTemplateContext(request: SystemPromptRequest): Map<string, string> {
  const { productName, language, cwd, homeDirectory, platform } = request;
  const variables = {
    productName,
    language,
    cwd,
    homeDirectory,
    platform,
    fileDeletionInstruction: buildFileDeletionInstruction(request, getVmMountPath(cwd)),
    evidenceAndCompletion: buildEvidenceAndCompletionSection(),
  };
  return new Map(Object.entries(variables));
}

function applyPlatformDirectoryAccessProtocol(
  template: string,
  { platform, isVmMode }: SystemPromptRequest,
): string {
  const rule = isVmMode ? undefined : directoryAccessRules[platform];
  return joinSections([template, rule && `<directory_access>\n${rule}\n</directory_access>`]);
}

function buildRuntimeEnvironmentSection(request: SystemPromptRequest): string {
  const { cwd, homeDirectory, platform, isVmMode, userName } = request;
  const system = (!isVmMode && systemDescriptions[platform]) || platform;
  return `<environment>
Working directory: ${cwd}
Home directory of the user: ${homeDirectory}
Operating system: ${system}${userName ? `\nName of the user: ${userName.replaceAll(/\s+/g, ' ')}` : ''}
</environment>`;
}

function joinSections(sections: readonly (string | undefined)[]): string {
  return sections.filter(Boolean).join('\n\n');
}
