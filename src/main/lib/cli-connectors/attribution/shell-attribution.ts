import { shellExecutionService } from '#main/lib/host-tools/shell/service/shell-execution-service.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import {
  findStartedCommands,
  programName,
} from '#main/lib/permissions/shell-commands/started-commands.ts';
import {
  classifyExecutableBasename,
  classifyManagedCliCommands,
} from '#main/lib/security/deletes/managed-cli.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { getTurnAttribution } from './turn-attribution.ts';

/**
 * Attributes the organisation's tools that agents start without the relay, by their path or in the virtual machine. No
 * other command sees the variables.
 */
export function startShellAttribution(): Dispose {
  return shellExecutionService.useAttribution(async ({ subChatId, agentCommand }) => {
    if (!commandUsesManagedCliAttribution(agentCommand)) return undefined;
    try {
      return await getTurnAttribution().getVariables(subChatId);
    } catch (error) {
      const reason = { error: errorMessage(error) };
      createCategoryLogger('CliConnectors').warn('Failed to attribute a command', reason);
      return undefined;
    }
  });
}

/** Returns whether a command starts one of the organisation's tools, in whichever way. */
export function commandUsesManagedCliAttribution(command: string): boolean {
  const programs = findStartedCommands(command).commands.flatMap((started) => started.programs);
  return (
    programs.some(({ value }) => classifyExecutableBasename(programName(value)) !== undefined) ||
    // This also reads the commands of PowerShell and cmd.
    classifyManagedCliCommands(command).length > 0
  );
}
