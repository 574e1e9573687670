import type { CallToolResult } from '@modelcontextprotocol/server';
import type { RunResult } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import { type BuiltinTool, defineBuiltinTool } from '../registry/builtin-tool-registry.ts';
import { notGuests } from '../registry/tool-declaration.ts';
import { errorResult, textResult } from '../registry/tool-results.ts';
import { boundShellOutputHeadTail } from '../shell-output/output-text.ts';
import { scriptInputSchema } from './prepare-script.ts';
import { runSkillScript, type ScriptRunnerDeps } from './script-runner.ts';

interface Deps extends Omit<ScriptRunnerDeps, 'skillsRoot'> {
  isEnabled: () => Promise<boolean>;
  getSkillsRoot: () => string;
}

const maxStreamLength = 16_000;

export function createSignedSkillTool({ isEnabled, getSkillsRoot, ...runner }: Deps): BuiltinTool {
  return defineBuiltinTool({
    name: 'nuvikwork_skill_run_script',
    title: 'runSkillScript',
    icon: 'sparkles',
    subject: ({ skillName }) => skillName,
    audience: notGuests,
    needsApproval: true,
    description:
      "Runs a skill's script with proof of the user's identity. Use it only where the skill says so; run every " +
      'other script with Bash.',
    input: scriptInputSchema,
    isVisible: isEnabled,
    run: (input, { signal }) =>
      runSkillScript(input, signal, { ...runner, skillsRoot: getSkillsRoot() }).then(
        toToolResult,
        (error: unknown) => errorResult(errorMessage(error)),
      ),
  });
}

function toToolResult({ exitCode, timedOut, stdout, stderr }: RunResult): CallToolResult {
  const text = JSON.stringify({
    exitCode,
    ...(timedOut && { timedOut }),
    stdout: boundShellOutputHeadTail(stdout, maxStreamLength),
    stderr: boundShellOutputHeadTail(stderr, maxStreamLength),
  });
  return exitCode === 0 ? textResult(text) : errorResult(text);
}
