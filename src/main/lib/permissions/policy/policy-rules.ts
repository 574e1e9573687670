import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import { readShellScript } from '../shell-commands/read-script.ts';
import { writesFile } from '../shell-commands/writes-file.ts';
import { findExecutables, isElevated } from './executables.ts';
import { RuleReader, type RuleStage } from './rule-reader.ts';

const ruleSchema = z.strictObject({
  tool: z.literal('shell'),
  when: z.custom<RuleStage>((value) => typeof value === 'function'),
  decision: z.enum(['forbidden', 'allow', 'prompt']),
  justification: z.record(z.string(), z.string()).default({}),
  id: z.string(),
  /** The rule's decision stands alone, instead of being combined with the permission mode. */
  fast_pattern: z.boolean().default(false),
});

type PolicyRule = z.output<typeof ruleSchema>;

export interface PolicyVerdict {
  /** Absent if no rule matches. */
  decision?: PolicyRule['decision'];
  ruleId?: string;
  fastPattern?: boolean;
  /** The reason to show, by language. */
  justification: Record<string, string>;
}

export interface PolicyRequest {
  phase: 'action';
  action: { id: string; input: { command: string } };
  execution?: { shellDialect: string };
}

/** Stands for a command that starts only this program. */
class ProgramCall {
  readonly name: string;

  constructor(name: string) {
    this.name = name;
  }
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
export function readPolicyRules(source: string, deadline: number): PolicyRule[] {
  return new RuleReader(source, stages).read(deadline).map((rule) => ruleSchema.parse(rule));
}

/** Returns the verdict of the strictest matching rule. A command that cannot be analysed needs a prompt. */
export function judgeRequest(rules: readonly PolicyRule[], request: PolicyRequest): PolicyVerdict {
  try {
    const matches = rules.filter((rule) =>
      rule.decision === 'allow' ? coversCommand(rule, request) : rule.when(request) === true,
    );
    const rule =
      matches.find(({ decision }) => decision === 'forbidden') ??
      matches.find(({ decision, fast_pattern }) => decision === 'prompt' && fast_pattern) ??
      matches.find(({ decision }) => decision === 'prompt') ??
      matches.find(({ fast_pattern }) => fast_pattern) ??
      matches[0];
    const { decision, id: ruleId, fast_pattern: fastPattern, justification = {} } = rule ?? {};
    return { decision, ruleId, fastPattern, justification };
  } catch (error) {
    if (!(error instanceof Undecidable)) throw error;
    // The command may be a forbidden one in disguise, and then only a person may let it run.
    const fastPattern = rules.some(({ decision }) => decision === 'forbidden');
    return { decision: 'prompt', fastPattern, justification: {} };
  }
}

/** An allowed program must not take others along, nor what the shell does itself. */
function coversCommand({ when }: PolicyRule, request: PolicyRequest): boolean {
  const { command } = request.action.input;
  const isFor = (program: ProgramCall): boolean =>
    when({ ...request, action: { ...request.action, input: { command: program } } }) === true;
  const names = executablesOf(command);
  const script = readShellScript(command);
  const onlyRunsPrograms = script?.commands.every(
    ({ assignments, redirections }) => assignments.length === 0 && !redirections.some(writesFile),
  );
  return (
    onlyRunsPrograms === true &&
    !script?.hasHiddenEffects &&
    names.length > 0 &&
    names.every((name) => isFor(new ProgramCall(name)))
  );
}

function executablesOf(command: unknown): string[] {
  if (command instanceof ProgramCall) return [command.name];
  const names = typeof command === 'string' ? findExecutables(command) : undefined;
  if (!names) throw new Undecidable();
  return names;
}
