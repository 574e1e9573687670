import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import { findExecutables, isElevated } from './executables.ts';
import { RuleReader, type RuleStage } from './rule-reader.ts';

const ruleSchema = z.strictObject({
  tool: z.literal('shell'),
  when: z.custom<RuleStage>((value) => typeof value === 'function'),
  decision: z.enum(['forbidden', 'allow', 'prompt']),
  justification: z.record(z.string(), z.string()).default({}),
  id: z.string(),
  /** An "allow" rule takes effect only if this is set. */
  fast_pattern: z.boolean().default(false),
});

type PolicyRule = z.output<typeof ruleSchema>;

export interface PolicyVerdict {
  decision: PolicyRule['decision'];
  /** The reason to show, by language. */
  justification: Record<string, string>;
}

/** Thrown when a rule needs the programs of a command that cannot be analysed. */
class Undecidable extends Error {
  override readonly name = 'Undecidable';
}

/** The functions from which a rule's condition is built. */
const stages = {
  pipe:
    (...steps: RuleStage[]): RuleStage =>
    (input) =>
      steps.reduce((value, step) => step(value), input),
  select:
    (pointer: string): RuleStage =>
    (input) =>
      pointer
        .split('/')
        .slice(1)
        .map((key) => key.replaceAll('~1', '/').replaceAll('~0', '~'))
        .reduce((value, key) => (isRecord(value) ? value[key] : undefined), input),
  executables: (): RuleStage => (command) => executablesOf(command),
  any_in:
    (list: unknown[]): RuleStage =>
    (values) =>
      Array.isArray(values) && values.some((value) => list.includes(value)),
  has_elevation: (): RuleStage => (command) => isElevated(executablesOf(command)),
};

/** Parses the rules of a policy document. Throws on unknown syntax or fields. */
export function readPolicyRules(source: string): PolicyRule[] {
  return new RuleReader(source, stages).read().map((rule) => ruleSchema.parse(rule));
}

/**
 * Returns the strictest matching verdict for a shell command, or undefined to leave it to the permission mode. A
 * command that cannot be analysed needs a prompt.
 */
export function judgeCommand(
  rules: readonly PolicyRule[],
  command: string,
): PolicyVerdict | undefined {
  const request = { phase: 'action', action: { input: { command } } };
  try {
    const matches = rules.filter(({ when }) => when(request) === true);
    return (
      matches.find(({ decision }) => decision === 'forbidden') ??
      matches.find(({ decision }) => decision === 'prompt') ??
      matches.find((rule) => rule.fast_pattern)
    );
  } catch (error) {
    if (error instanceof Undecidable) return { decision: 'prompt', justification: {} };
    throw error;
  }
}

function executablesOf(command: unknown): string[] {
  const names = typeof command === 'string' ? findExecutables(command) : undefined;
  if (!names) throw new Undecidable();
  return names;
}
