import { isToolPart } from '#shared/messages/message-accumulator.ts';
import type { ChildRunPart, ToolPart } from '#shared/messages/assistant-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

type DecisionPart = Extract<MessagePart, { type: 'permission-result' }>;

/** A tool call or similar action, with the steps of the sub-agent that it launched. */
export interface Step {
  key: string;
  part: ToolPart | ChildRunPart | DecisionPart;
  children: readonly Step[];
}

export function buildSteps(parts: readonly MessagePart[]): Step[] {
  const steps: Step[] = [];
  const childrenOfCalls = new Map<string, Step[]>();
  for (const part of parts) {
    const children: Step[] = [];
    if (isToolPart(part)) {
      const siblings = childrenOfCalls.get(part.parentToolUseId ?? '') ?? steps;
      siblings.push({ key: part.toolCallId, part, children });
      childrenOfCalls.set(part.toolCallId, children);
    } else if (part.type === 'child-run') {
      const siblings = childrenOfCalls.get(part.childRun.parentToolCallId ?? '') ?? steps;
      siblings.push({ key: part.childRun.id, part, children });
    } else if (part.type === 'permission-result') {
      steps.push({ key: part.id, part, children });
    }
  }
  return steps;
}

/** Returns the steps together with those of their sub-agents. */
export function flattenSteps(steps: readonly Step[]): Step[] {
  return steps.flatMap((step) => [step, ...flattenSteps(step.children)]);
}

/** The tool did not run if it was "denied" by the user, "blocked" by a rule, or its approval was "unanswered". */
export type StepState =
  | 'running'
  | 'done'
  | 'failed'
  | 'denied'
  | 'blocked'
  | 'unanswered'
  | 'interrupted';

const statesOfCalls = {
  'input-streaming': 'running',
  'input-available': 'running',
  'output-available': 'done',
  'output-error': 'failed',
  call: 'interrupted',
} as const;

export function stateOfStep({ part }: Step): StepState {
  if (part.type === 'permission-result') return part.approved ? 'done' : 'denied';
  if (part.type === 'child-run') {
    const { status, errorText } = part.childRun;
    if (errorText !== undefined) return 'failed';
    return /run|progress|pending/i.test(status) ? 'running' : 'done';
  }
  if (part.permission?.isUnanswered) return 'unanswered';
  if (part.permission?.approved === false) return 'denied';
  if (isBlockedDeletion(part)) return 'blocked';
  const [, source, reason] =
    /^\[(interaction|hook|connector|turn-policy)\.([\w-]+)\]/.exec(part.errorText ?? '') ?? [];
  if (!reason) return statesOfCalls[part.state];
  if (source !== 'interaction' || reason === 'policy-blocked') return 'blocked';
  return reason === 'user-rejected' ? 'denied' : 'interrupted';
}

/** Returns true for a delete command that deletion protection did not let run. */
export function isBlockedDeletion({ errorText }: ToolPart): boolean {
  return errorText?.startsWith('SAFE_DELETE_REQUIRED:') ?? false;
}
