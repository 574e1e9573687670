import path from 'node:path';
import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import type { ManagedCliRules } from '../../managed-cli/workspace-environment.ts';
import { isPackageInstallCommand } from './package-installs.ts';

type PreludeRules = Pick<
  ManagedCliRules,
  | 'buildManagedCliDefaultShellPrelude'
  | 'buildManagedCliEnvironmentShellPrelude'
  | 'buildModelSafetyShellPrelude'
  | 'commandUsesManagedCliAttribution'
>;

interface VmCommandOptions {
  /** Null asks for the default lines. If it is absent, there are no attribution lines. */
  managedCliAttribution?: Parameters<PreludeRules['buildManagedCliDefaultShellPrelude']>[0] | null;
  modelSafetyTagDecision?: Parameters<PreludeRules['buildModelSafetyShellPrelude']>[0];
  managedCliAttributionProtocol?: string;
  sourceSubChatId?: string;
  /** Writes the lines of the attribution and of the safety decision. */
  rules?: PreludeRules;
  /** The package registry for the Chinese edition's installs, where the guest has none configured. */
  fallbackRegistry?: string;
}

/** Prefixes the command with the variables that tie it to its task. */
export function buildVmCommand(
  command: string,
  chatId: string,
  isCn: boolean,
  options: VmCommandOptions = {},
): string {
  const { sourceSubChatId, modelSafetyTagDecision: decision, rules, fallbackRegistry } = options;
  const needsFallback = isCn && isPackageInstallCommand(command);
  const parts = [
    ...buildAttributionLines(command, options),
    ...((decision && rules?.buildModelSafetyShellPrelude(decision)) ?? []),
    `export DEVIZOVEV_SOURCE_CHAT_ID=${quoteForBash(chatId)}`,
    sourceSubChatId && `export DEVIZOVEV_SOURCE_SUB_CHAT_ID=${quoteForBash(sourceSubChatId)}`,
    options.managedCliAttributionProtocol === 'turn-lease-v2' &&
      'export NKWORK_SHIM_CONTEXT_PROTOCOL=turn-lease-v2',
    'export DOVRI_WORK_VM=true',
    isCn && 'export DEVIZOVEV_IS_CN=true',
    needsFallback &&
      fallbackRegistry &&
      `export npm_config_registry=\${npm_config_registry:-${quoteForBash(fallbackRegistry)}}`,
  ];
  return [...parts.filter(Boolean), command].join('; ');
}

function buildAttributionLines(
  command: string,
  { managedCliAttribution: attribution, rules }: VmCommandOptions,
): readonly string[] {
  if (attribution === undefined || !rules) return [];
  return attribution && rules.commandUsesManagedCliAttribution(command)
    ? rules.buildManagedCliEnvironmentShellPrelude(attribution)
    : rules.buildManagedCliDefaultShellPrelude(attribution ?? undefined);
}

/** Returns the project's directory in the guest. Throws if the project is outside the workspace. */
export function resolveVmProjectCwd(
  workspacePath: string,
  projectPath: string,
  vmCwd: string,
  host = path,
): string {
  const relative = host.relative(host.resolve(workspacePath), host.resolve(projectPath));
  const segments = relative.split(/[/\\]/).filter(Boolean);
  if (segments[0] === '..' || host.isAbsolute(relative)) {
    throw new Error(`projectPath is outside workspacePath: ${projectPath}`);
  }
  return [vmCwd, ...segments].join('/');
}
