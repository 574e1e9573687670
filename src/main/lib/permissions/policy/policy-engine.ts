import { isRecord } from '#shared/json.ts';
import {
  extractSegments,
  type ShellDialect,
  splitSubcommands,
  stripHeredocBodies,
} from './command-matching.ts';
import { programName } from '../shell-commands/started-commands.ts';
import { isElevated } from './executables.ts';
import { judgeRequest, readPolicyRules } from './policy-rules.ts';

/** Compiles and evaluates policy documents. Records cross it as JSON, so that a native engine can replace it. */
export interface PolicyBinding {
  load_policy(source: string, deadlineMs: number): string;
  judge_policy(handle: number, inputJson: string, shellDialect: ShellDialect): string;
  drop_policy(handle: number): void;
  split_subcommands(command: string, dialect: ShellDialect): string[][];
  extract_segments(command: string): string[];
  find_elevated_command(command: string, dialect: ShellDialect): string | undefined;
  strip_heredoc_bodies(command: string): string;
}

const operations: readonly (keyof PolicyBinding)[] = [
  'load_policy',
  'judge_policy',
  'drop_policy',
  'split_subcommands',
  'extract_segments',
  'find_elevated_command',
  'strip_heredoc_bodies',
];

export function isGlue(value: unknown): value is PolicyBinding {
  return isRecord(value) && operations.every((name) => typeof value[name] === 'function');
}

export function createPolicyEngine(): PolicyBinding {
  const policies = new Map<number, ReturnType<typeof readPolicyRules>>();
  let lastHandle = 0;
  return {
    load_policy(source, deadlineMs) {
      const rules = readPolicyRules(source, performance.now() + deadlineMs);
      policies.set(++lastHandle, rules);
      return JSON.stringify({ handle: lastHandle, rules });
    },
    judge_policy(handle, inputJson, shellDialect) {
      const rules = policies.get(handle);
      if (!rules) throw new Error('Unknown policy handle');
      return JSON.stringify(
        judgeRequest(rules, { execution: { shellDialect }, ...JSON.parse(inputJson) }),
      );
    },
    drop_policy: (handle) => void policies.delete(handle),
    split_subcommands: splitSubcommands,
    extract_segments: extractSegments,
    find_elevated_command: (command, dialect) =>
      splitSubcommands(command, dialect)
        .find(([program = '']) => isElevated([programName(program)]))
        ?.join(' '),
    strip_heredoc_bodies: stripHeredocBodies,
  };
}
