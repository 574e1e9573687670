import path from 'node:path';
import { NUVIK_VARIABLES } from '#shared/agent-engines/nuvik-code.ts';
import type { ArgumentEnvironmentBinding } from '../availability/argument-bindings.ts';

export const PROMPT_BINDINGS = {
  text: { argument: '--append-system-prompt', environmentVariable: NUVIK_VARIABLES.identityPrompt },
  file: {
    argument: '--append-system-prompt-file',
    environmentVariable: NUVIK_VARIABLES.appendPromptFile,
  },
} as const satisfies Record<string, ArgumentEnvironmentBinding>;

export function subAgentFile(nuvikHome: string, projectedName: string): string {
  return path.join(nuvikHome, 'agents', `${projectedName}.md`);
}

export function extensionsDirectory(nuvikHome: string): string {
  return path.join(nuvikHome, 'extensions');
}

/** Returns the directory in which the program stores the results that are too long for its model. */
export function temporaryDirectoryOf(nuvikHome: string): string {
  return path.join(nuvikHome, 'tmp');
}
